// Lines as mail knows them.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>

/// Servers cut or refuse longer lines.
constexpr size_t LongestMailLine = 998;

/// CR LF for every line end; without NUL.
std::string WithLineEnds(std::string_view bytes);
/// A line, without its end, is longer than that.
bool HasLineOver(size_t length, std::string_view text);
