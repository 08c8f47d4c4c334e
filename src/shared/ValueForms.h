// How lists show values that come from other programs, whatever language this program speaks at the time: a colleague who
// fetches a list again changes none of them.
#pragma once
#include "shared/Dates.h"
#include <optional>
#include <string>
#include <string_view>

/// "Yes" and "no" have one form in all lists.
constexpr std::string_view TrueWord = "TRUE", FalseWord = "FALSE";
inline std::string_view TruthWord(bool value) { return value ? TrueWord : FalseWord; }
/// The words of spreadsheets in all languages; none for other texts.
std::optional<bool> ReadTruth(std::string_view text);

/// English as it is written outside the United States: "31/12/2026", and "1.5". Elsewhere a language is one of the program's.
constexpr std::string_view BritishForms = "gb";
/// "1,5": French, German and Spanish.
bool HasDecimalComma(std::string_view language);
/// Those, and British.
bool IsDayFirst(std::string_view language);
/// "M/dd/yyyy", for FormatDateTime and for the toolkit.
std::string_view ShortDateForm(std::string_view language);
std::string ShortDate(TDateTime date, std::string_view language);
