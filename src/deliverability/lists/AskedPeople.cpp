/*
 * Keeps two text files in the blacklists folder, one of addresses and one of who said no to which
 * place, and answers questions from both. KeepAsked and KeepSaidNoTo read, merge and write back
 * within WhileNoListChanges, so that a change between reading and writing isn't lost. TAskedPeople
 * reads both files once, when it is made, and doesn't see what is kept later.
 */
#include "deliverability/lists/AskedPeople.h"
#include "base/Files.h"
#include "data/TabFields.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <ctime>

std::vector<std::string> AskedPeople(const std::string &blacklistsFolder) {
  return ParseTokens(ReadFileIfExists(blacklistsFolder + BesideLists::Asked).value_or(""), "\n");
}

void KeepAsked(const std::string &blacklistsFolder, const std::vector<std::string> &addresses) {
  if (addresses.empty()) return;
  WhileNoListChanges(blacklistsFolder, [&] {
    TEntrySet known;
    // `text` is built anew from the addresses read, so a last line without its line break can't
    // run together with the first new one.
    std::string text, added;
    for (const std::string &address : AskedPeople(blacklistsFolder)) {
      known.Add(address);
      text += address + "\n";
    }
    for (const std::string &address : addresses)
      if (known.Add(address)) added += Trim(address) + "\n";
    if (!added.empty()) WriteFile(blacklistsFolder + BesideLists::Asked, text + added);
  });
}

constexpr std::string_view companyMark = "to:"; // the service's ids have none

std::string PlaceOfCompany(std::string_view address) {
  return std::string(companyMark) + CompanyOf(LowerText(TrimView(address)));
}

bool IsPlaceOfCompany(std::string_view place) { return place.starts_with(companyMark); }

void KeepSaidNoTo(const std::string &blacklistsFolder, const std::string &place, const std::set<std::string> &people) {
  if (people.empty()) return;
  WhileNoListChanges(blacklistsFolder, [&] {
    const std::string path = blacklistsFolder + BesideLists::SaidNo, before = ReadFileIfExists(path).value_or("");
    std::string added;
    for (const std::string &person : people) {
      // The time isn't part of what is looked for: who already stands in the file with this place
      // keeps his first time and gets no second line.
      const std::string line = KeyOfPerson(person) + "\t" + place + "\r\n";
      if (before.find(line) == before.npos) added += std::to_string(std::time(nullptr)) + "\t" + line;
    }
    if (!added.empty()) WriteFile(path, before + added);
  });
}

TAskedPeople::TAskedPeople(const std::string &blacklistsFolder) {
  for (const std::string &address : AskedPeople(blacklistsFolder)) addresses_.Add(address);
  const std::string saidNo = ReadFileIfExists(blacklistsFolder + BesideLists::SaidNo).value_or("");
  // Fields count from 0, as KeepSaidNoTo writes them: the time, the key, the place.
  for (const std::string &line : ParseTokens(saidNo, "\r\n"))
    told_[std::string(FieldOfLine(line, 1))].emplace_back(FieldOfLine(line, 2));
}

bool TAskedPeople::Has(std::string_view address) const { return addresses_.Has(address) || !ToldTo(address).empty(); }

const std::vector<std::string> &TAskedPeople::ToldTo(std::string_view address) const {
  // Static, because a reference to it is returned.
  static const std::vector<std::string> nobody;
  const auto told = told_.find(KeyOfPerson(address));
  return told == told_.end() ? nobody : told->second;
}
