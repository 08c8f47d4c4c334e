// Texts and pages that a person brings from elsewhere: their charset is found out, or asked for.
#pragma once
#include "shared/Ask.h"
#include <optional>
#include <string>
#include <string_view>

/// The text as UTF-8 without byte-order mark. Its charset is told by a byte-order mark, with `html` by the page
/// itself, or by the bytes, when they are UTF-8; else the person chooses. None when they don't.
std::optional<std::string> StreamConvertCodePageToUnicode(std::string_view bytes, bool html, TAsk &ask);
/// The same for a text file. Throws EFileError.
std::optional<std::string> TextFileImport(const std::string &file, TAsk &ask);
