/*
 * Recognises truth words and chooses number and date forms by language code; the date functions
 * build on each other, from HasDecimalComma up to ShortDate.
 */
#include "shared/ValueForms.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>

// The whole text must be one of the words, apart from blanks around it: "1" gives none.
std::optional<bool> ReadTruth(std::string_view text) {
  constexpr std::array<std::string_view, 4> yes{"TRUE", "VRAI", "WAHR", "VERDADERO"},
      no{"FALSE", "FAUX", "FALSCH", "FALSO"};
  text = TrimView(text);
  const auto isWord = [text](std::string_view word) { return EqualNoCase(text, word); };
  if (std::ranges::any_of(yes, isWord)) return true;
  if (std::ranges::any_of(no, isWord)) return false;
  return std::nullopt;
}

bool HasDecimalComma(std::string_view language) { return language == "fr" || language == "de" || language == "es"; }

bool IsDayFirst(std::string_view language) { return HasDecimalComma(language) || language == BritishForms; }

std::string_view ShortDateForm(std::string_view language) {
  // German is asked first, because IsDayFirst holds for it too and would give slashes.
  return language == "de" ? "dd'.'MM'.'yyyy" : IsDayFirst(language) ? "dd/MM/yyyy" : "M/dd/yyyy";
}

std::string ShortDate(TDateTime date, std::string_view language) {
  return FormatDateTime(ShortDateForm(language), date);
}
