#include "recipients/SameValues.h"
#include "data/Folding.h"
#include "shared/Charsets.h"
#include "shared/Folders.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_set>

namespace {

/// Folded, and without dots.
std::unordered_set<std::string> ReadTitles() {
  std::unordered_set<std::string> titles;
  for (const auto &[code, spellings] : TIni::FromFile(AssetsFolder() + "Loc/Greetings.dat").Values("Greeting"))
    for (std::string &word : ParseTokens(FoldText(Replace(DecodeMixed(spellings), "¤", " ")), " -./,&"))
      titles.insert(std::move(word));
  return titles;
}

} // namespace

std::string_view PlainNumber(std::string_view value) {
  std::string_view digits = value;
  if (digits.ends_with(".0") || digits.ends_with(",0")) digits.remove_suffix(2);
  const size_t other = digits.find_first_not_of("0123456789");
  if (digits.empty() || other != digits.npos) return value;
  return digits.substr(std::min(digits.find_first_not_of('0'), digits.size() - 1));
}

void AppendCompared(std::string &out, std::string_view value) { AppendFolded(out, PlainNumber(value)); }

std::vector<std::string_view> WordsOf(std::string_view value) {
  std::vector<std::string_view> words;
  while (!value.empty()) {
    const std::string_view word = value.substr(0, value.find_first_of(" ,-"));
    value.remove_prefix(std::min(word.size() + 1, value.size()));
    if (!word.empty() && !(word[0] >= '0' && word[0] <= '9')) words.push_back(word);
  }
  return words;
}

bool IsTitle(std::string_view word) {
  static const std::unordered_set<std::string> titles = ReadTitles();
  const std::vector<std::string> parts = ParseTokens(FoldText(word), "."); // "Dr.med."
  return std::ranges::all_of(parts, [](const std::string &part) { return titles.contains(part); });
}
