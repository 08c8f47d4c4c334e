// Cuts a text into words as dictionaries know them. Fields in braces, tags, addresses, file names, abbreviations and quoted
// lines are no words of the person's.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

struct TSpellRules {
  bool InternetAddresses = true; // those are left out
  bool Abbreviations = true;     // so are these
  bool RepeatedWords = true;     // "the the" is a mistake
  bool operator==(const TSpellRules &) const = default;
};

struct TTextWord {
  size_t Begin = 0, End = 0;
  bool HasDigit = false;
  bool IsForeign = false;   // in a script that no dictionary knows
  bool FollowsWord = false; // nothing but blanks since the word before
};

std::vector<TTextWord> WordsOf(std::string_view text, const TSpellRules &rules = {});
/// As people count them: what stands between blanks, with a letter or a digit in it. A field is a word.
int CountWords(std::string_view text);

/// As dictionaries write it: with simple apostrophes and hyphens, without places for hyphens.
std::string PlainWord(std::string_view word);
