#include "deliverability/lists/UnsettledPeople.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "deliverability/lists/ListChange.h"
#include "engine/hashing/HashFile.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"
#include <algorithm>
#include <map>
#include <mutex>

namespace {

constexpr const char *fileName = UnsettledFile, *workstationFile = "hfeml1.dat";
constexpr std::string_view doubt = "?";
constexpr size_t keyLength = 22;

std::mutex changing;

/// Into their lists first: whatever happens then, nobody is lost.
void MoveIntoLists(const std::string &folder, TUnsettledPeople &people,
                   const std::function<bool(const TUnsettledPerson &)> &isSettled) {
  std::map<std::string, std::vector<std::string>> lists;
  for (const TUnsettledPerson &person : people)
    if (isSettled(person)) lists[person.List].push_back(person.Who);
  for (const auto &[name, addresses] : lists) AddToBlacklist(folder + name, addresses);
  std::erase_if(people, isSettled);
}

} // namespace

bool IsKeyOfPerson(std::string_view who) { return who.size() == keyLength && who.find('@') == who.npos; }

TUnsettledPeople LoadUnsettled(const std::string &blacklistsFolder) {
  TUnsettledPeople people;
  const auto text = ReadFileIfExists(blacklistsFolder + fileName);
  for (const std::string &line : StringToList(Replace(text.value_or(""), "\r", ""), '\n')) {
    const std::vector<std::string> fields = StringToList(line, '\t');
    if (fields.size() >= 2 && !fields[0].empty() && IsBlacklistName(fields[1]))
      people.push_back({fields[0], fields[1], fields.size() > 2 && fields[2] == doubt});
  }
  return people;
}

void ChangeUnsettled(const std::string &blacklistsFolder, const std::function<void(TUnsettledPeople &)> &change) {
  const std::lock_guard lock(changing);
  const TFolderLock otherPrograms(blacklistsFolder);
  const TUnsettledPeople before = LoadUnsettled(blacklistsFolder);
  TUnsettledPeople people = before;
  change(people);
  if (people == before) return;
  std::string text;
  for (const auto &[who, list, isDoubtful] : people)
    text += who + "\t" + list + (isDoubtful ? "\t" + std::string(doubt) : "") + "\r\n";
  if (text.empty()) DeleteFile(blacklistsFolder + fileName);
  else WriteFile(blacklistsFolder + fileName, text);
}

void NameUnsettled(const std::string &blacklistsFolder, const TEachAddress &eachAddress) {
  ChangeUnsettled(blacklistsFolder, [&](TUnsettledPeople &people) {
    std::map<std::string, std::string, std::less<>> addresses; // by key
    for (const TUnsettledPerson &person : people)
      if (IsKeyOfPerson(person.Who)) addresses[person.Who];
    if (addresses.empty()) return;
    eachAddress([&](std::string_view address) {
      const auto found = addresses.find(lowercaseStringToMd5(TrimView(address)));
      if (found != addresses.end()) found->second = TrimView(address);
    });
    for (TUnsettledPerson &person : people)
      if (const auto found = addresses.find(person.Who); found != addresses.end() && !found->second.empty())
        person.Who = found->second;
    MoveIntoLists(blacklistsFolder, people,
                  [](const TUnsettledPerson &person) { return !person.IsDoubtful && !IsKeyOfPerson(person.Who); });
  });
}

TEachAddress AddressesOfWorkstation(const std::string &applicationData) {
  return [applicationData](const std::function<void(std::string_view)> &take) {
    THashFile known;
    if (!known.LoadFromFile(applicationData + workstationFile)) return;
    std::string address;
    for (int32_t i = known.First(); i >= 0; known.Next(i)) {
      known.getStr(i, address);
      take(DecodeText(address, WindowsCodePage));
    }
  };
}

void SettleDoubts(const std::string &blacklistsFolder, bool block) {
  ChangeUnsettled(blacklistsFolder, [&](TUnsettledPeople &people) {
    if (!block) return void(std::erase_if(people, [](const TUnsettledPerson &person) { return person.IsDoubtful; }));
    for (TUnsettledPerson &person : people) person.IsDoubtful = false;
    MoveIntoLists(blacklistsFolder, people, [](const TUnsettledPerson &person) { return !IsKeyOfPerson(person.Who); });
  });
}
