// How a list's file is written: found in its definitions, or recognised from its first lines.
#pragma once
#include "data/DataList.h"
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Whether double quotes stand around fields.
enum class Quotes {
  None,
  /// Spreadsheets put them only around cells that hold quotes, commas or line breaks, and double the quotes inside.
  /// Any other quote belongs to the text, as in the program's own lists.
  WhereNeeded,
  Any, // any field may stand in quotes, and then holds separators and line breaks
};

struct TListFormat {
  std::vector<TFieldDef> Columns;
  char Separator = '\t';
  unsigned Flags = 0; // ffHeader ...
  Quotes Quoted = Quotes::None;
  /// Every line ends with a separator too many.
  bool EndsWithSeparator = false;
};

/// The line before rows that are compressed.
constexpr std::string_view DeflateMark = "#DEFLATE";
/// The header line. The caption "Envoyé" loses its accent where the charset has none: a list must never be without it.
std::string HeaderText(const TFieldList &fields, char separator, int codePage);

/// The definition block; `codePage` is that of its captions.
std::string WriteDefinitions(const TFieldList &fields, char separator, unsigned flags, int codePage);
/// None when the text doesn't begin with a whole definition block; `length` tells how long it is.
std::optional<TListFormat> ReadDefinitions(std::string_view text, int codePage, size_t &length);

/// The first lines of a file, for recognising it.
using TFirstLines = std::vector<std::string>;
TFirstLines FirstLines(std::string_view text, int codePage);

/// False when these definitions are those of some other list.
bool FitsLines(const TListFormat &format, const TFirstLines &lines);

/// For a file without definitions. `captions` are used for its columns, in their order, when there are any.
TListFormat RecogniseFormat(const TFirstLines &lines, char separator, HeaderLine header, std::string_view captions);
