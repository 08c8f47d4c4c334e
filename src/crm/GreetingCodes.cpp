#include "crm/GreetingCodes.h"
#include "crm/CRM.h"
#include "crm/CrmTexts.h"
#include "crm/Filters.h"
#include "shared/Charsets.h"
#include "shared/Folders.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include "shared/Waiting.h"
#include <algorithm>
#include <array>

namespace {

constexpr std::array<const char *, GreetingCount> Codes = {"",     "M",      "Mme",      "MOuMme", "Mm",
                                                           "Mmes", "MEtMme", "MmOuMmes", "Mle"};

/// Older stores hold the words of the language that the program had then.
bool GiveCodes(TCRM &crm) {
  return crm.Change([&] {
    std::vector<std::string> values;
    TStatement distinct = crm.Database().Prepare("SELECT DISTINCT Civilite FROM CONTACT WHERE Civilite <> ''");
    for (bool more = distinct.Run(); more; more = distinct.Next()) values.emplace_back(distinct.Text(0));
    TStatement update = crm.Database().Prepare("UPDATE CONTACT SET Civilite = ? WHERE Civilite = ?");
    for (const std::string &value : values)
      if (const std::string code = GetNewCodeGreeting(FromCrm(value)); !EqualNoCase(code, FromCrm(value)))
        update.Run(code, value);
  });
}

void GiveCodesToFilters(TIni &options) {
  std::vector<TFilterOption> filters = ReadFilters(options);
  for (TFilterOption &filter : filters)
    if (filter.Kind == FilterKind::Greeting && !filter.Values.empty())
      filter.Values[0] = GetNewCodeGreeting(filter.Values[0]);
  WriteFilters(options, filters);
}

} // namespace

std::string GetGreetingToWriteInBase(Greeting greeting) {
  const auto index = static_cast<size_t>(greeting);
  return index < Codes.size() ? Codes[index] : "";
}

Greeting GetTCiviliteWithCodeGreeting(std::string_view value) {
  if (const Greeting greeting = GetTCiviliteWithGreetingQV(value); greeting != Greeting::None) return greeting;
  for (size_t index = 1; index < Codes.size(); ++index)
    if (EqualNoCase(value, Codes[index])) return static_cast<Greeting>(index);
  return Greeting::None;
}

bool IsTabGreetingCode(std::string_view value) {
  return std::any_of(Codes.begin(), Codes.end(), [&](const char *code) { return EqualNoCase(value, code); });
}

std::string GetNewCodeGreeting(std::string_view value) {
  if (IsTabGreetingCode(value)) return std::string(value);
  constexpr std::pair<const char *, const char *> words[] = {{"Mr", "M"},     {"Herr", "M"},   {"Mrs", "Mme"},
                                                             {"Frau", "Mme"}, {"Mlle", "Mle"}, {"Miss", "Mle"}};
  for (const auto &[word, code] : words)
    if (EqualNoCase(value, word)) return code;
  const std::string code = TGreetingSpellings().VerifyCivility(value);
  return code.empty() ? std::string(value) : code;
}

TGreetingSpellings::TGreetingSpellings() {
  const TIni file = TIni::FromFile(AssetsFolder() + "Loc/Greetings.dat");
  for (size_t index = 1; index < Codes.size(); ++index)
    for (const std::string &spelling :
         ParseTokens(Replace(DecodeMixed(file.ReadString("Greeting", Codes[index])), "¤", "\n"), "\n"))
      known_.try_emplace(LowerText(spelling), static_cast<Greeting>(index));
  for (const std::string &title :
       ParseTokens(Replace(DecodeMixed(file.ReadString("Greeting", "Titles")), "¤", "\n"), "\n"))
    titles_.insert(LowerText(title));
}

/// "Frau Prof. Dr." is "Frau".
std::string TGreetingSpellings::WithoutTitles(std::string_view value) const {
  std::string rest;
  for (const std::string &word : ParseTokens(Replace(value, "\u00A0", " "), " "))
    if (!titles_.contains(LowerText(word))) rest += (rest.empty() ? "" : " ") + word;
  return rest;
}

std::string TGreetingSpellings::VerifyCivility(std::string_view value) const {
  value = TrimView(value);
  const Greeting greeting = GetTCiviliteWithCodeGreeting(value);
  if (greeting != Greeting::None) return GetGreetingToWriteInBase(greeting);
  const auto found = known_.find(LowerText(value));
  if (found != known_.end()) return GetGreetingToWriteInBase(found->second);
  const std::string rest = WithoutTitles(value);
  return rest.empty() || rest == value ? "" : VerifyCivility(rest);
}

void LaunchOneShotUpdateGreeting(TCRM &crm, const std::string &applicationData) {
  const TOptionsFile file(applicationData);
  bool isDone = true;
  crm.Succeeds([&] { isDone = file.Read().ReadBool("CRM", "CRMUpdateGreeting"); });
  if (isDone) return;
  ShowWait(crm.Ask(), [&] {
    if (!GiveCodes(crm)) return false;
    file.Change([](TIni &options) {
      GiveCodesToFilters(options);
      options.WriteBool("CRM", "CRMUpdateGreeting", true);
    });
    return true;
  });
}
