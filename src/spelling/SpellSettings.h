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
  const char *Small;    // words by which a text tells its language, between blanks
};
/// In the order in which they are stored.
inline constexpr std::array<TMainDictionary, 4> MainDictionaries{{
    {"french.adm", "fr", "fr", "SelectFrenchDico",
     " le les est et une dans pour vous nous avec votre notre vos nos aux cette "},
    {"american.adm", "us", "en_US", "SelectAmericanDico",
     " the and of to for with you your our is are this we from have that "},
    {"german.adm", "de", "de_DE", "SelectGermanDico",
     " der und das ist mit für sie wir ein eine auf von nicht ihre unsere bei "},
    {"spanish.adm", "es", "es_ES", "SelectSpanishDico",
     " el los las con para una por su sus del al nuestro como más usted esta "},
}};

struct TSpellSettings {
  std::array<bool, MainDictionaries.size()> Dictionaries{}; // at least one
  bool HasChosen = false;         // somebody ticked them; else they follow the language of the message
  bool LiveSpelling = true;       // mistakes are underlined while typing
  bool LiveCorrection = true;     // and some corrected
  bool TwoInitialCapitals = true; // such as "THis"
  TSpellRules Rules;

  /// As long as nobody has chosen: the dictionary of that language.
  static TSpellSettings Read(const TIni &options, const std::string &language);
  void Write(TIni &options) const;
  /// Ticks one or takes its tick away; false for the last one, which stays.
  bool Toggle(size_t dictionary);
  bool operator==(const TSpellSettings &) const = default;
};
