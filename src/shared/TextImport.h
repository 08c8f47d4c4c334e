// Texts and pages that a person brings from elsewhere: their charset is found out, or asked for.
#pragma once
#include "shared/Ask.h"
#include <optional>
#include <string>
#include <string_view>

/// How a text is read that names this charset: everybody takes "iso-8859-1" for Windows-1252, which has letters and
/// quotes where the other has nothing. -1 for an unknown one.
int CodePageOfMark(std::string_view charset);

/// The text as UTF-8 without byte-order mark. Its charset is told by a byte-order mark, with `html` by the page
/// itself, or by the bytes, when they are UTF-8; else the person chooses. None when they don't.
std::optional<std::string> StreamConvertCodePageToUnicode(std::string_view bytes, bool html, TAsk &ask);
/// The same for a text file. Throws EFileError.
std::optional<std::string> TextFileImport(const std::string &file, TAsk &ask);
