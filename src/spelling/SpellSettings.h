// What people choose about spelling, in the section "LiveSpell" of "Options.Ini". Dictionaries have the names that
// other versions of the program know; the words come from the system's dictionaries.
#pragma once
#include "spelling/SpellWords.h"
#include <array>
#include <string>
#include <vector>

class TIni;

struct TMainDictionary {
  const char *Name;     // in the settings: "french.adm"
  const char *Language; // of the interface that begins with it: "fr"
  const char *Words;    // the system's: "fr"
  const char *Action;   // of the command that ticks it
};
/// In the order in which they are stored.
inline constexpr std::array<TMainDictionary, 4> MainDictionaries{{
    {"french.adm", "fr", "fr", "SelectFrenchDico"},
    {"american.adm", "us", "en_US", "SelectAmericanDico"},
    {"german.adm", "de", "de_DE", "SelectGermanDico"},
    {"spanish.adm", "es", "es_ES", "SelectSpanishDico"},
}};

struct TSpellSettings {
  std::array<bool, MainDictionaries.size()> Dictionaries{}; // at least one
  bool HasChosen = false;         // somebody ticked them; else they follow the language of the interface
  bool LiveSpelling = true;       // mistakes are underlined while typing
  bool LiveCorrection = true;     // and some corrected
  bool TwoInitialCapitals = true; // such as "THis"
  TSpellRules Rules;

  /// As long as nobody has chosen: the dictionary of that language of the interface.
  static TSpellSettings Read(const TIni &options, const std::string &language);
  void Write(TIni &options) const;
  /// Ticks one or takes its tick away; false for the last one, which stays.
  bool Toggle(size_t dictionary);
  bool operator==(const TSpellSettings &) const = default;
};
