/*
 * Turns a recipient's value into a language code by four word lists, whose order is that of
 * `Languages`. FromText reads the lists and Text writes them in a layout that FromText reads
 * again. The constructor builds a lookup in lower case from them, on which DetectLng and
 * FindConflict rest. CalcAutoLng chooses between a fixed language, the detected one and the
 * fallbacks.
 */
#include "message/LanguageRules.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include <algorithm>

namespace {

std::string_view WithoutOuterBlanks(std::string_view text) {
  constexpr std::string_view Blanks = " \t\r\n\v\f";
  const size_t from = text.find_first_not_of(Blanks);
  return from == std::string_view::npos ? std::string_view()
                                        : text.substr(from, text.find_last_not_of(Blanks) - from + 1);
}

int SectionLanguage(std::string_view line) {
  const std::string lower = LowerText(line);
  if (lower == "[uk]") return 1;
  for (int i = 0; i < 4; ++i)
    if (lower == "[" + std::string(Languages[static_cast<size_t>(i)]) + "]") return i;
  return -1;
}

} // namespace

// emplace keeps the first entry, so a word in two lists belongs to the language with the lower
// index. FindConflict relies on that.
TLanguageRules::TLanguageRules(TWords words) : words_(std::move(words)) {
  for (int language = 0; language < 4; ++language)
    for (const auto &word : words_[static_cast<size_t>(language)]) byWord_.emplace(LowerText(word), language);
}

TLanguageRules TLanguageRules::FromText(std::string_view text) {
  // With the byte order mark in front, the first line wouldn't match a section and its words would
  // be lost.
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  TWords words;
  int language = -1;
  while (!text.empty()) {
    // Cuts at either character, so "\r\n" leaves an empty line between two words, which is dropped
    // below.
    const size_t end = std::min(text.find_first_of("\r\n"), text.size());
    const std::string_view line = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    // Words in front of the first section belong to no language and are dropped.
    if (const int section = SectionLanguage(line); section >= 0) language = section;
    else if (language >= 0 && !WithoutOuterBlanks(line).empty())
      words[static_cast<size_t>(language)].emplace_back(DecodeMixed(line));
  }
  return TLanguageRules(std::move(words));
}

std::string TLanguageRules::Text() const {
  std::string text;
  for (size_t language = 0; language < 4; ++language) {
    if (language > 0) text += "\r\n";
    text += "[" + std::string(Languages[language]) + "]\r\n";
    for (const auto &word : words_[language]) text += word + "\r\n";
  }
  return text;
}

int TLanguageRules::DetectLng(std::string_view value) const {
  const auto found = byWord_.find(LowerText(WithoutOuterBlanks(value)));
  return found == byWord_.end() ? -1 : found->second;
}

// `at` finds each word because the constructor has entered them all. A word in lists 0 and 2 is
// entered with 0, so it shows up when list 2 is compared.
TLanguageRules::TConflict TLanguageRules::FindConflict() const {
  for (int language = 0; language < 4; ++language)
    for (const auto &word : words_[static_cast<size_t>(language)])
      if (const int first = byWord_.at(LowerText(word)); first != language) return {word, first, language};
  return {};
}

std::string_view CalcAutoLng(const TAutoLanguage &settings, const TLanguageRules *rules, std::string_view value,
                             std::string_view interfaceLanguage) {
  int language = settings.Mode;
  if (language == DetectLanguage) {
    // Without rules or without a value there is nothing to look up, and `IfNotFound` decides.
    language = rules && !value.empty() ? rules->DetectLng(value) : -1;
    if (language < 0) language = settings.IfNotFound;
  }
  // An index outside 0 to 3, from either setting, gives the language of the interface.
  return language >= 0 && language < 4 ? Languages[static_cast<size_t>(language)] : interfaceLanguage;
}
