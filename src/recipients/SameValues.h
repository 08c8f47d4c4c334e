// One person's values in two lists: another program or a spreadsheet may have written them in another way.
#pragma once
#include "data/DataList.h"
#include <string>
#include <string_view>
#include <vector>

/// Spreadsheets take the zeros from "00159", and some write "159.0": it is "159". Anything but a number stays.
std::string_view PlainNumber(std::string_view value);
/// The same for "Köln" and "KOLN", too.
void AppendCompared(std::string &out, std::string_view value);
/// Names stand in one column or in two, and the last one may come first. Numbers are no words.
std::vector<std::string_view> WordsOf(std::string_view value);
std::vector<std::string_view> WordsWithoutTitles(std::string_view name);
/// Of a person's names, compared, in the order of the alphabet, each once and without titles: "Dr. Anne Martin" is "MARTIN, Anne".
std::vector<std::string> NameWords(const std::vector<std::string_view> &names);
/// Of two people's words, as NameWords gives them.
bool HaveWordInCommon(const std::vector<std::string> &names, const std::vector<std::string> &others);
/// They may be one person's, as two lists write them: "Jürgen Müller" is "MUELLER J.", and nobody can tell of "Иван".
bool MayBeOneName(const std::vector<std::string> &names, const std::vector<std::string> &others);
/// Relatives share the last one, and who marries keeps the first. Some lists have both in one column: "Carla Vega", "Vega, Carla",
/// "VEGA Carla". What stands between them in "Carla Maria Vega" is in neither.
struct TNameParts {
  std::string_view First, Last;
};
TNameParts NameParts(std::string_view first, std::string_view last);
TNameParts NameParts(const TRow &row, const std::vector<int> &columns);
/// The same for a list that has a column for each: nothing but titles is lost, "Carla", "Maria Vega".
TNameParts DividedName(std::string_view name);
bool IsInCapitals(std::string_view name);
/// The dictionary has it.
bool IsFirstName(std::string_view word);
/// "Mme", "Herr", "Dr.": stands before names in some lists, and in others apart or nowhere. Don is one before "Juan", and a first
/// name alone or before "Wood": `next` is the word behind it.
bool IsTitle(std::string_view word, std::string_view next = "");
/// "Jr.", "III", "MBA": stands behind names in some lists. Folded and without dots.
bool IsSuffix(std::string_view word);
/// Some lists have one column for names: "Herr Jürgen Schäfer" is Schäfer where Jürgen is known. `last` is known, too, and stays
/// unless there is another.
std::string LastNameIn(const std::string &name, std::string_view first, const std::string &last);
/// One of these addresses is the other with a slip of typing: a letter or two more, less, other or swapped, accents, or another
/// ending of the domain.
bool IsMistyped(std::string_view address, std::string_view other);
