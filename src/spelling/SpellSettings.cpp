/*
 * Reads the spelling settings from an ini file and writes them back. Both ways use one table of
 * switches, so a switch added there is read and stored alike. Read also decides whether the
 * dictionaries were chosen by somebody or follow the given language.
 */
#include "spelling/SpellSettings.h"
#include "shared/Charsets.h"
#include "shared/Ini.h"
#include <algorithm>

namespace {

constexpr const char *Section = "LiveSpell", *DictionariesKey = "MainDictionaries", *ChosenKey = "DictionariesChosen";

/// Every switch with its key.
template <class TSettings> auto SwitchesOf(TSettings &settings) {
  // Holds pointers into `settings`, which must outlive the table. Being a template it also takes
  // the const object that Write has.
  return std::array{std::pair("LiveSpelling", &settings.LiveSpelling),
                    std::pair("LiveCorrection", &settings.LiveCorrection),
                    std::pair("TwoInitialCaps", &settings.TwoInitialCapitals),
                    std::pair("InternetAddresses", &settings.Rules.InternetAddresses),
                    std::pair("Abbreviations", &settings.Rules.Abbreviations),
                    std::pair("RepeatedWords", &settings.Rules.RepeatedWords)};
}

} // namespace

TSpellSettings TSpellSettings::Read(const TIni &options, const std::string &language) {
  TSpellSettings settings;
  const std::string names = LowerText(options.ReadString(Section, DictionariesKey));
  size_t own = 1; // who reads none of the languages is taken for an English reader
  for (size_t i = 0; i < MainDictionaries.size(); ++i) {
    // The names are sought anywhere in the stored list, which was put in lower case as they are.
    settings.Dictionaries[i] = names.find(MainDictionaries[i].Name) != std::string::npos;
    if (language == MainDictionaries[i].Language) own = i;
  }
  const auto ticked = std::ranges::count(settings.Dictionaries, true);
  const bool isOwn = ticked == 0 || (ticked == 1 && settings.Dictionaries[own]);
  // Without the key, "french.adm" alone with language "fr" counts as not chosen, but "german.adm"
  // with "fr" as chosen. With nothing ticked the key isn't even read.
  settings.HasChosen = ticked > 0 && options.ReadBool(Section, ChosenKey, !isOwn); // earlier versions don't tell
  if (!settings.HasChosen) settings.Dictionaries = {}, settings.Dictionaries[own] = true;
  // The present value is the default, so a missing key leaves the switch as the struct sets it.
  for (const auto &[key, value] : SwitchesOf(settings)) *value = options.ReadBool(Section, key, *value);
  return settings;
}

void TSpellSettings::Write(TIni &options) const {
  std::string names;
  for (size_t i = 0; i < MainDictionaries.size(); ++i)
    if (Dictionaries[i]) names += (names.empty() ? "" : ",") + std::string(MainDictionaries[i].Name);
  options.WriteString(Section, DictionariesKey, names);
  options.WriteBool(Section, ChosenKey, HasChosen);
  for (const auto &[key, value] : SwitchesOf(*this)) options.WriteBool(Section, key, *value);
}

// The index has to be below the number of main dictionaries. HasChosen isn't touched here.
bool TSpellSettings::Toggle(size_t dictionary) {
  if (Dictionaries[dictionary] && std::ranges::count(Dictionaries, true) < 2) return false;
  Dictionaries[dictionary] = !Dictionaries[dictionary];
  return true;
}
