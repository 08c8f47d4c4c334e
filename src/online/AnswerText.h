// What the program looks for in the text of answers.
#pragma once
#include <string>
#include <string_view>
#include <vector>

/// The value of a header line, trimmed; empty without one. Of several the last.
std::string HeaderValue(std::string_view headers, std::string_view name);

/// The language key that stands for a blocked answer.
constexpr std::string_view FilteringKey = "qsInternetFilteringDetection";
/// True for the page that a web filter shows instead of what it blocks.
bool CheckInternetFilteringSolution(std::string_view body);

/// Every one of the texts occurs, whatever its letter case; false without texts.
bool TextExistsInStream(std::string_view content, const std::vector<std::string_view> &texts);
/// Finds a text, without letter case, also where a folded line splits it. The position is such that the text's
/// length behind it the match ends. -1 when there is none, -2 when none begins up to `limit` (-1: no limit).
int64_t SeekTextInStream(std::string_view content, std::string_view text, int64_t start = 0, int64_t limit = -1);
/// The bytes from one position up to another, ended by a zero byte.
std::string CopyFromStream(std::string_view content, int64_t from, int64_t to);
