#include "sending/SameMessage.h"
#include "campaign/ReachedPeople.h"
#include "campaign/Record.h"
#include "deliverability/lists/MovedPeople.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "sending/PlannedSend.h"
#include "sending/ReturnedMails.h"
#include "session/Session.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include <algorithm>
#include <utility>

namespace {

/// By its key, the keys of whoever has another address, too.
using TOtherKeys = std::unordered_multimap<std::string, std::string>;
TOtherKeys OtherKeys(const std::string &blacklistsFolder) {
  TOtherKeys others;
  for (const auto &[former, address] : PeopleAtOneAddress(blacklistsFolder)) {
    const std::string key = KeyOfPerson(address);
    others.emplace(former, key);
    others.emplace(key, former);
  }
  return others;
}

/// Nobody was asked about people who come into the list later.
std::unordered_map<std::string, int> OfList(std::unordered_map<std::string, int> letters, const TDataList &list,
                                            const std::string &blacklistsFolder) {
  if (letters.empty()) return letters;
  const TOtherKeys others = OtherKeys(blacklistsFolder);
  std::unordered_set<std::string> here;
  const int md5 = list.GetFieldByContent(ContentKind::Md5), email = list.GetFieldByContent(ContentKind::Email);
  for (const TRow row : list.Rows())
    for (const std::string &key : {std::string(row.GetField(md5)), KeyOfAddress(row.GetField(email), list)}) {
      if (letters.contains(key)) here.insert(key);
      for (auto [other, end] = others.equal_range(key); other != end; ++other) here.insert(other->second);
    }
  std::erase_if(letters, [&](const auto &letter) { return !here.contains(letter.first); });
  return letters;
}

} // namespace

void ReadRecords(const TSession &session, const std::vector<std::string> &records, const std::function<void()> &read) {
  constexpr int64_t longRecords = 1'000'000; // bytes: others are read in a moment
  int64_t size = 0;
  for (const std::string &id : records) size += SizeOfRecord(RecordPlacesOf(session.Campaign.Folder, id));
  if (size < longRecords) read();
  else session.Ask.RunWithProgress(Loc("qsCheckingRecipients"), false, [&](TProgress &) { read(); });
}

TSameMessage::TSameMessage(const TSession &session)
    : folder_(session.Campaign.Folder), campaigns_(session.Folders.Campaigns), blacklists_(session.Folders.Blacklists),
      id_(session.Campaign.Id), message_(DigestOfMessage(session)) {
  ReadRecords(session, RecordsWithMessage(campaigns_, {message_}),
              [this, list = session.Campaign.Recipients] { then_ = OfList(Letters(), list, blacklists_); });
}

bool TSameMessage::BeginTurn() {
  turn_.emplace(campaigns_ + RecordsFolder, ".sending-" + message_, TLockFile::Kind::Alone);
  return !turn_->IsTaken();
}

int64_t TSameMessage::LastWritten() {
  if (others_.empty())
    for (const std::string &id : RecordsWithMessage(campaigns_, {message_}))
      if (id != id_) others_.emplace_back(RecordPlacesOf(folder_, id));
  int64_t last = 0;
  for (TRecord &record : others_) {
    record.Read(TRecord::Sender::This);
    last = std::max(last, record.LastWritten());
  }
  return last;
}

TSameMessage::TLetters TSameMessage::Letters() const {
  TLetters letters;
  for (const std::string &id : RecordsWithMessage(campaigns_, {message_})) {
    if (id == id_) continue;
    TRecord record(RecordPlacesOf(folder_, id));
    record.Follow({message_});
    record.Read();
    record.EachOfLetter([&](std::string_view key) { letters[std::string(key)] += record.LettersTo(key); });
  }
  return letters;
}

std::unordered_set<std::string> TSameMessage::ReachedSince() const {
  std::unordered_set<std::string> people;
  for (const auto &[key, letters] : Letters())
    if (const auto then = then_.find(key); then == then_.end() || then->second < letters) people.insert(key);
  std::vector<std::pair<std::string, std::string>> moved; // reached there, and their other addresses
  if (!people.empty())
    for (const auto &others : OtherKeys(blacklists_))
      if (people.contains(others.first)) moved.push_back(others);
  if (moved.empty()) return people;
  const TReturnedMails returned(campaigns_, blacklists_, RecordsWithMessage(campaigns_, {message_}));
  for (const auto &[reached, other] : moved)
    if (!returned.HasPerhaps(reached)) people.insert(other);
  return people;
}
