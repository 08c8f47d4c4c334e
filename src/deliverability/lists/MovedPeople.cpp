/*
 * Keeps pairs of a former address's key and a new address in three files of the blacklists folder,
 * and makes questions of them for the person at the screen. New pairs are merged into a file while
 * no list changes, and are joined with earlier moves of the same person. FindBlockedBefore then
 * compares the pairs with the blocked addresses and adds an unsettled TClaim::Moved where just one
 * side is blocked. As a pair has no written form of the former address, that is taken from the
 * lists when they hold it.
 */
#include "deliverability/lists/MovedPeople.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListEntries.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"
#include <algorithm>
#include <iterator>
#include <tuple>
#include <unordered_map>

namespace {

bool IsListOfAddresses(const std::string &path) {
  return KindOfList(path) == ListKind::Emails && !IsBlockedElsewhereFile(path);
}

/// What the lists say of these keys: the address as it is written there.
class TBlockedKeys {
public:
  explicit TBlockedKeys(const TMovedPeople &people) {
    // Both sides of each pair get an empty text first. Empty means not blocked, and Take passes
    // over everybody who has no place here.
    for (const auto &[former, address] : people) found_[former], found_[KeyOfPerson(address)];
  }
  void Take(const std::string &who) {
    if (const auto key = found_.find(KeyOfPerson(who)); key != found_.end()) key->second = who;
  }
  // Throws for a person of none of the pairs. It is also called with a former side, which is a key
  // already, so KeyOfPerson has to give a key back unchanged.
  const std::string &Of(const std::string &who) const { return found_.at(KeyOfPerson(who)); }

private:
  std::unordered_map<std::string, std::string> found_;
};

} // namespace

static TMovedPeople ReadPeople(const std::string &path) {
  TMovedPeople people;
  const std::string text = ReadFileIfExists(path).value_or("");
  // Lines without a tab, or without a key before it, are passed over, and are gone once the file
  // is written again.
  for (const std::string &line : ParseTokens(text, "\r\n"))
    if (const size_t tab = line.find('\t'); tab != line.npos && IsKeyOfPerson(line.substr(0, tab)))
      people.emplace(line.substr(0, tab), line.substr(tab + 1));
  return people;
}

static void WritePeople(const std::string &path, const TMovedPeople &people) {
  std::string text;
  for (const auto &[former, address] : people) text += former + "\t" + address + "\r\n";
  WriteFile(path, text);
}

TMovedPeople MovedPeople(const std::string &blacklistsFolder) {
  return ReadPeople(blacklistsFolder + BesideLists::Moved);
}

TMovedPeople PeopleAlike(const std::string &blacklistsFolder) {
  return ReadPeople(blacklistsFolder + BesideLists::Alike);
}

TMovedPeople MovedPerhaps(const std::string &blacklistsFolder) {
  TMovedPeople people = MovedPeople(blacklistsFolder);
  people.merge(PeopleAlike(blacklistsFolder));
  return people;
}

TMovedPeople PeopleAtBoth(const std::string &blacklistsFolder) {
  return ReadPeople(blacklistsFolder + BesideLists::AtBoth);
}

TMovedPeople PeopleAtOneAddress(const std::string &blacklistsFolder) {
  TMovedPeople people = MovedPeople(blacklistsFolder);
  // Takes out the exact pair only: whoever has moved to two addresses and wants both for one of
  // them keeps the other pair.
  for (const auto &person : PeopleAtBoth(blacklistsFolder)) people.erase(person);
  return people;
}

void KeepAtBoth(const std::string &blacklistsFolder, TMovedPeople people) {
  if (people.empty()) return;
  WhileNoListChanges(blacklistsFolder, [&] {
    // Read within the hold, so that pairs written by another program in the meantime are kept.
    people.merge(PeopleAtBoth(blacklistsFolder));
    WritePeople(blacklistsFolder + BesideLists::AtBoth, people);
  });
}

// Joins moves into chains. With A to B in `before`, a new B to C adds both B to C and A to C, so
// each former address leads straight to the latest one. A later C to D then finds A and B at once,
// without following the chain step by step.
static void AddMoves(TMovedPeople &known, const TMovedPeople &people, const TMovedPeople &before) {
  std::unordered_multimap<std::string, std::string> earlier; // who has moved several times
  for (const auto &[former, address] : before) earlier.emplace(KeyOfPerson(address), former);
  for (const auto &[former, address] : people) {
    const auto [first, end] = earlier.equal_range(former);
    // With A to B known, a new B to A is left out, and so is any pair it would lead to.
    const auto isBack = [key = KeyOfPerson(address)](const auto &person) { return person.second == key; };
    if (std::any_of(first, end, isBack)) continue; // an old list tells of his former address
    known.emplace(former, address);
    for (auto at = first; at != end; ++at) known.emplace(at->second, address);
  }
}

static void KeepMoves(const std::string &blacklistsFolder, const TMovedPeople &moved, const TMovedPeople &alike) {
  if (moved.empty() && alike.empty()) return;
  WhileNoListChanges(blacklistsFolder, [&] {
    const TMovedPeople before = MovedPeople(blacklistsFolder), alikeBefore = PeopleAlike(blacklistsFolder),
                       all = MovedPerhaps(blacklistsFolder);
    // Changed as copies, so that the comparison below tells which file has to be written at all.
    TMovedPeople known = before, perhaps = alikeBefore;
    AddMoves(known, moved, before);
    // Certain moves go in as well, since they may follow on an uncertain one: with A only alike B,
    // and B moved to C, it is just as uncertain that A is at C.
    for (const TMovedPeople *people : {&moved, &alike}) AddMoves(perhaps, *people, all);
    // Takes out B to C of that example again, which is certain. No pair stays in both files.
    std::erase_if(perhaps, [&](const auto &person) { return known.contains(person); });
    if (known != before) WritePeople(blacklistsFolder + BesideLists::Moved, known);
    if (perhaps != alikeBefore) WritePeople(blacklistsFolder + BesideLists::Alike, perhaps);
  });
}

void KeepMoved(const std::string &blacklistsFolder, const TMovedPeople &people) {
  KeepMoves(blacklistsFolder, people, {});
}

void KeepAlike(const std::string &blacklistsFolder, const TMovedPeople &people) {
  KeepMoves(blacklistsFolder, {}, people);
}

void ForgetMoved(const std::string &blacklistsFolder, const TMovedPeople &people) {
  WhileNoListChanges(blacklistsFolder, [&] {
    for (const char *file : {BesideLists::Moved, BesideLists::Alike}) {
      const TMovedPeople before = ReadPeople(blacklistsFolder + file);
      std::set<std::pair<std::string, std::string>> apart; // keys
      for (const auto &[former, address] : people) {
        const std::string other = KeyOfPerson(address);
        apart.emplace(former, other);
        // Whoever had moved to the former address is parted from the new one, too. With A to B, A
        // to C and B to C in the file, forgetting B to C also takes out A to C, and A to B stays.
        for (const auto &[earlier, next] : before)
          if (KeyOfPerson(next) == former) apart.emplace(earlier, other);
      }
      TMovedPeople known = before;
      // Compared by the key of the new address, so a pair goes also when the address is written
      // differently.
      std::erase_if(known, [&](const auto &move) { return apart.contains({move.first, KeyOfPerson(move.second)}); });
      if (known != before) WritePeople(blacklistsFolder + file, known);
    }
  });
}

std::vector<std::string> BlockedAddresses(const std::string &blacklistsFolder,
                                          const std::vector<std::string> &blacklists) {
  // Complaints are read whatever `blacklists` names. They can't come in twice, as the filter lets
  // through lists of addresses only.
  std::vector<std::string> addresses, paths{blacklistsFolder + ListName::Abuses};
  std::ranges::copy_if(blacklists, std::back_inserter(paths), IsListOfAddresses);
  for (const std::string &path : paths) {
    TDataList list;
    LoadList(list, path);
    const int column = LookUpColumn(list, KindOfList(path));
    for (const TRow row : list.Rows())
      std::ranges::move(ReadEntries(row.GetField(column), ListKind::Emails), std::back_inserter(addresses));
  }
  return addresses;
}

void FindBlockedBefore(const std::string &blacklistsFolder, const std::vector<std::string> &blacklists,
                       const TMovedPeople &others) {
  TMovedPeople moved = MovedPerhaps(blacklistsFolder);
  moved.insert(others.begin(), others.end());
  if (moved.empty()) return;
  TBlockedKeys blocked(moved);
  std::vector<std::string> names;
  for (const std::string &path : blacklists)
    if (IsListOfAddresses(path)) names.push_back(FileNameOf(path));
  for (const std::string &address : BlockedAddresses(blacklistsFolder, blacklists)) blocked.Take(address);
  ChangeUnsettled(blacklistsFolder, [&](TUnsettledPeople &unsettled) {
    // Whoever is certain but not yet settled counts as blocked already, though no list may hold
    // him.
    for (const TUnsettledPerson &person : unsettled)
      if (person.Claim == TClaim::Certain) blocked.Take(person.Who);
    // One question for each person, list and other address. Dismissed ones are in here, so an
    // answer isn't asked for again.
    std::set<std::tuple<std::string, std::string, std::string>> asked; // also when the person has answered already
    for (const TUnsettledPerson &person : unsettled)
      if (person.Claim == TClaim::Moved || person.Claim == TClaim::Dismissed)
        asked.emplace(KeyOfPerson(person.Who), person.List, KeyOfPerson(person.Message));
    for (const auto &[former, address] : moved) {
      const bool isFormer = blocked.Of(address).empty(); // some go on to read the former mailbox
      // Equal when both addresses are blocked or neither is: then there is nothing to ask. Beyond
      // this line exactly one is blocked.
      if (isFormer == blocked.Of(former).empty()) continue;
      // `who` is the side that isn't blocked, `other` the blocked one as its list writes it. When
      // the former side isn't blocked, `who` is only its key.
      const std::string &who = isFormer ? address : former, &other = blocked.Of(isFormer ? former : address);
      // Asked for each list of addresses that is minded, not just for the one where the other
      // address stands.
      for (const std::string &name : names)
        if (asked.emplace(KeyOfPerson(who), name, KeyOfPerson(other)).second)
          unsettled.push_back({who, name, TClaim::Moved, other});
    }
  });
}
