#include "deliverability/lists/UnsettledPeople.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "deliverability/lists/ListChange.h"
#include "engine/hashing/HashFile.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <map>
#include <mutex>
#include <set>

namespace {

constexpr const char *fileName = BesideLists::Unsettled, *workstationFile = "hfeml1.dat";
constexpr std::ptrdiff_t mostDismissed = 100'000; // the latest; reports would count others as unsubscribed
constexpr size_t keyLength = 22;
constexpr char orderMark = ',';

std::mutex changing;

TClaim ClaimOf(const std::string &field) {
  constexpr char byOthers = '@'; // of earlier versions
  if (field.empty()) return TClaim::Certain;
  return field[0] == byOthers ? TClaim::Perhaps : TClaim{field[0]};
}

bool IsSettled(const TUnsettledPerson &person) { return person.Claim == TClaim::Certain && !IsKeyOfPerson(person.Who); }

/// Into their lists first: whatever happens then, nobody is lost.
void MoveIntoLists(const std::string &folder, TUnsettledPeople &people) {
  std::map<std::string, std::vector<std::string>> lists;
  for (const TUnsettledPerson &person : people)
    if (IsSettled(person)) lists[person.List].push_back(person.Who);
  for (const auto &[name, addresses] : lists) AddToBlacklist(folder + name, addresses);
  std::erase_if(people, IsSettled);
}

} // namespace

static std::string ReadMark(std::string_view sender) { return " -" + LowerText(TrimView(sender)); }

std::string ToWhom(const TUnsettledPerson &mail) { return mail.To.substr(0, mail.To.find(' ')); }

void NoteReadFor(TUnsettledPerson &mail, std::string_view sender) {
  if (!WasReadFor(mail.To, sender)) mail.To += ReadMark(sender);
}

bool WasReadFor(std::string_view to, std::string_view sender) {
  return (std::string(to) + " ").find(ReadMark(sender) + " ") != std::string::npos;
}

void NoteWordsOfList(const std::string &blacklistsFolder, const TUnsettledPeople &people) {
  if (people.empty()) return;
  std::set<std::string> noted;
  for (const TUnsettledPerson &person : people) noted.insert(LowerText(person.Who));
  ChangeUnsettled(blacklistsFolder, [&](TUnsettledPeople &unsettled) {
    std::erase_if(unsettled, [&](const TUnsettledPerson &person) {
      return IsOfList(person) && noted.contains(LowerText(person.Who));
    });
    for (const TUnsettledPerson &person : people) {
      unsettled.push_back(person);
      unsettled.back().Claim = TClaim::Answered;
      unsettled.back().Message = " " + person.Message;
      for (char &sign : unsettled.back().Words)
        if (static_cast<unsigned char>(sign) < ' ') sign = ' ';
    }
  });
}

bool IsKeyOfPerson(std::string_view who) { return who.size() == keyLength && who.find('@') == who.npos; }

std::string KeyOfPerson(std::string_view who) {
  return IsKeyOfPerson(who) ? std::string(who) : lowercaseStringToMd5(TrimView(who));
}

TUnsettledPeople LoadUnsettled(const std::string &blacklistsFolder) {
  TUnsettledPeople people;
  const auto text = ReadFileIfExists(blacklistsFolder + fileName);
  for (const std::string &line : StringToList(Replace(text.value_or(""), "\r", ""), '\n')) {
    const std::vector<std::string> fields = StringToList(line, '\t');
    if (fields.size() < 2 || fields[0].empty() || !IsBlacklistName(fields[1])) continue;
    people.push_back({.Who = fields[0],
                      .List = fields[1],
                      .Claim = ClaimOf(fields.size() > 2 ? fields[2] : ""),
                      .Message = fields.size() > 3 ? fields[3] : "",
                      .Words = fields.size() > 4 ? fields[4] : "",
                      .Reader = fields.size() > 5 ? fields[5] : "",
                      .To = fields.size() > 6 ? fields[6] : "",
                      .IsOrder = fields.size() > 2 && fields[2].ends_with(orderMark)});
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
  for (const auto &[who, list, claim, message, words, reader, to, isOrder] : people) {
    text += who + "\t" + list;
    if (claim != TClaim::Certain) {
      (text += "\t") += static_cast<char>(claim);
      if (isOrder) text += orderMark;
      text += "\t" + message;
    }
    if (!(words + reader + to).empty()) text += "\t" + words;
    if (!(reader + to).empty()) text += "\t" + reader;
    if (!to.empty()) text += "\t" + to;
    text += "\r\n";
  }
  if (text.empty()) DeleteFile(blacklistsFolder + fileName);
  else WriteFile(blacklistsFolder + fileName, text);
}

void NoteTold(const std::string &blacklistsFolder, const std::set<std::string> &keys,
              const std::vector<std::string> &lists, const std::string &sender, const std::string &archive) {
  constexpr size_t most = 100'000; // others may have made the archive
  if (keys.empty() || keys.size() > most) return;
  ChangeUnsettled(blacklistsFolder, [&](TUnsettledPeople &people) {
    std::set<std::string> told = keys;
    const std::string name = ShownName(archive);
    const auto isOfOther = [&](const TUnsettledPerson &person) { // a stranger's file may have named him first
      return person.Claim == TClaim::Dismissed && !person.Words.empty() && person.Words != name;
    };
    for (const TUnsettledPerson &person : people)
      if (person.Message == sender && !isOfOther(person)) told.erase(KeyOfPerson(person.Who));
    for (const std::string &key : told)
      for (const std::string &list : lists) people.push_back({key, FileNameOf(list), TClaim::Told, sender, name});
  });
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
    MoveIntoLists(blacklistsFolder, people);
  });
}

TEachAddress AddressesOf(const TDataList &list) {
  return [&list](const std::function<void(std::string_view)> &take) {
    const int email = list.GetFieldByContent(ContentKind::Email);
    for (const TRow row : list.Rows()) take(TrimView(row.GetField(email)));
  };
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

std::vector<std::string> DoubtfulPeople(const TUnsettledPeople &unsettled, TClaim claim) {
  std::map<std::string, std::string> people; // with one of the former addresses that they may have had
  for (const TUnsettledPerson &person : unsettled) {
    if (person.Claim != claim) continue;
    const std::string beside = claim == TClaim::Told                                      ? person.Words
                               : claim == TClaim::Moved && !IsKeyOfPerson(person.Message) ? person.Message
                                                                                          : "";
    people.insert_or_assign(person.Who, beside.empty() ? person.Who : person.Who + " (" + beside + ")");
  }
  std::vector<std::string> names;
  for (const auto &[who, name] : people) names.push_back(name);
  return names;
}

void SettleDoubts(const std::string &blacklistsFolder, const TAnswerAbout &isBlocked) {
  ChangeUnsettled(blacklistsFolder, [&](TUnsettledPeople &people) {
    for (TUnsettledPerson &person : people)
      if (const std::optional<bool> answer = isBlocked(person)) {
        if (*answer || person.Claim != TClaim::Told) person.Words.clear();
        person.Claim = *answer ? TClaim::Certain : TClaim::Dismissed;
        person.Reader.clear();
        person.IsOrder = false;
      }
    auto dismissed = std::ranges::count(people, TClaim::Dismissed, &TUnsettledPerson::Claim);
    std::erase_if(people, [&](const TUnsettledPerson &person) {
      return person.Claim == TClaim::Dismissed && (person.Message.empty() || dismissed-- > mostDismissed);
    });
    MoveIntoLists(blacklistsFolder, people);
  });
}
