// Finds the language of a recipient: the same for everybody, or read from one column of the list whose
// values ("Deutschland", "allemand", "de" ...) stand in one of four word lists.
//
// File "lngrules.dat": sections "[fr]", "[us]", "[de]", "[es]" ("[uk]" is read as "[us]"), a word a line. UTF-8;
// older files are Windows-1252.
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

/// In place of an index of `Languages`: each recipient's row tells.
constexpr int DetectLanguage = -1;

struct TAutoLanguage {
  int Mode = 0;       // DetectLanguage, or the index of the language of everybody
  std::string Column; // caption
  int IfNotFound = 1;
  bool operator==(const TAutoLanguage &) const = default;
};

class TLanguageRules {
public:
  using TWords = std::array<std::vector<std::string>, 4>;

  TLanguageRules() = default;
  explicit TLanguageRules(TWords words);
  static TLanguageRules FromText(std::string_view text);
  std::string Text() const;
  const TWords &Words() const { return words_; }

  /// Index of the language in whose list the whole value stands, -1 when it stands in none.
  int DetectLng(std::string_view value) const;
  /// The first word that stands in two lists, with their indexes; an empty word when there is none.
  struct TConflict {
    std::string Word;
    int First = -1, Second = -1;
  };
  TConflict FindConflict() const;

private:
  TWords words_;
  std::unordered_map<std::string, int> byWord_;
};

/// The language code of one recipient; `value` is his field of the language column.
std::string_view CalcAutoLng(const TAutoLanguage &settings, const TLanguageRules *rules, std::string_view value,
                             std::string_view interfaceLanguage);
