/*
 * Tells a running send whom other campaigns have reached with the same message since a person was
 * last asked. The constructor for the open campaign notes how many letters had left for each key
 * of the list; that count is the measure for what comes later. The thread of the send then takes a
 * turn with BeginTurn, refreshes the counts with Read, and asks HasReached before it writes to
 * somebody. ReadAddresses adds the other addresses of the same people, and EndTurn drops the locks
 * and the counts again.
 */
#include "sending/SameMessage.h"
#include "campaign/ReachedPeople.h"
#include "campaign/Record.h"
#include "deliverability/lists/MovedPeople.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "sending/PlannedSend.h"
#include "session/Session.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include <algorithm>
#include <iterator>
#include <unordered_set>
#include <utility>
#include <vector>

namespace {

/// By its key, the keys of whoever has another address, too.
using TOtherKeys = std::unordered_multimap<std::string, std::string>;
// The first half of a pair is a key already, the second an address. Both directions are entered,
// so that a look-up with either key finds the other: the pair F, K gives F to K and K to F.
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
  // With no letters there is nothing to narrow down, and the file of addresses isn't read.
  if (letters.empty()) return letters;
  const TOtherKeys others = OtherKeys(blacklistsFolder);
  std::unordered_set<std::string> here;
  const int md5 = list.GetFieldByContent(ContentKind::Md5), email = list.GetFieldByContent(ContentKind::Email);
  for (const TRow row : list.Rows())
    for (const std::string &key : {std::string(row.GetField(md5)), KeyOfAddress(row.GetField(email), list)}) {
      // A key found through another address may have no letters itself; that does no harm, as the
      // set is used just to erase.
      if (letters.contains(key)) here.insert(key);
      for (auto [other, end] = others.equal_range(key); other != end; ++other) here.insert(other->second);
    }
  std::erase_if(letters, [&](const auto &letter) { return !here.contains(letter.first); });
  return letters;
}

/// A copy that somebody has only corrected is the message of its originals.
std::vector<std::string> MessageWithOriginals(const TSession &session) {
  // The message's own digest makes sure that the list isn't empty: BeginTurn names its lock file
  // by the last entry.
  std::vector<std::string> message{DigestOfMessage(session)};
  std::ranges::move(session.Campaign.SentByOriginals(), std::back_inserter(message));
  return message;
}

} // namespace

void ReadRecords(const TSession &session, const std::vector<std::string> &records, const std::function<void()> &read) {
  constexpr int64_t longRecords = 1'000'000; // bytes: others are read in a moment
  int64_t size = 0;
  for (const std::string &record : records) size += SizeOfRecord({record, ""});
  if (size < longRecords) read();
  else session.Ask.RunWithProgress(Loc("qsCheckingRecipients"), false, [&](TProgress &) { read(); });
}

TSameMessage::TSameMessage(std::vector<std::string> campaignsFolders, std::string blacklistsFolder,
                           std::string campaign, std::vector<std::string> message)
    : campaigns_(std::move(campaignsFolders)), blacklists_(std::move(blacklistsFolder)), id_(std::move(campaign)),
      message_(std::move(message)) {}

TSameMessage::TSameMessage(const TSession &session)
    : TSameMessage(session.CampaignPlaces(), session.Folders.Blacklists, session.Campaign.Id,
                   MessageWithOriginals(session)) {
  // The list goes along as a copy, because the reading may run on another thread.
  ReadRecords(session, RecordsWithMessage(campaigns_, message_), [this, list = session.Campaign.Recipients] {
    TRecord others(campaigns_, message_, id_);
    others.Read(TRecord::Sender::This);
    others.EachOfLetter([&](std::string_view key) { then_[std::string(key)] = others.LettersTo(key); });
    // Whoever is dropped here has no count of then, and for HasNewLetter a single letter to him is
    // new.
    then_ = OfList(std::move(then_), list, blacklists_);
    known_ = others.Clock();
  });
}

bool TSameMessage::BeginTurn() {
  turn_.clear();
  for (const std::string &campaigns : campaigns_)
    if (turn_.emplace_back(campaigns + RecordsFolder, ".sending-" + message_.back(), TLockFile::Kind::Alone)
            .IsTaken()) {
      turn_.clear(); // whoever has it there may wait for another one of them
      return false;
    }
  return true;
}

// Without others_, HasReached finds no letters and says no to everybody. It has to be asked
// between Read and EndTurn.
void TSameMessage::EndTurn() {
  turn_.clear();
  others_.reset(); // there may be a million people
}

const TRecord &TSameMessage::Read() {
  if (!others_) others_ = std::make_unique<TRecord>(campaigns_, message_, id_);
  others_->Read(TRecord::Sender::This);
  return *others_;
}

void TSameMessage::ReadAddresses() {
  const std::vector<std::string> records = RecordsWithMessage(campaigns_, message_);
  addresses_.clear();
  if (records.empty()) return;
  addresses_ = OtherKeys(blacklists_);
  // HasReached dereferences returned_ for each entry of addresses_, so it must be filled whenever
  // that isn't empty.
  if (!addresses_.empty()) returned_.emplace(campaigns_, blacklists_, records);
}

bool TSameMessage::HasNewLetter(const std::string &key) const {
  const int letters = others_ ? others_->LettersTo(key) : 0;
  if (letters == 0) return false;
  const auto then = then_.find(key);
  // One letter then and one now is nothing new; one then and two now is, and so is one now for a
  // key that had none.
  return then == then_.end() || then->second < letters;
}

bool TSameMessage::HasReached(const std::string &key) const {
  if (HasNewLetter(key)) return true;
  const auto [first, last] = addresses_.equal_range(key);
  return std::any_of(first, last, [this](const auto &other) {
    return HasNewLetter(other.second) && !returned_->HasPerhaps(other.second);
  });
}
