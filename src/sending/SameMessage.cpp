#include "sending/SameMessage.h"
#include "campaign/ReachedPeople.h"
#include "campaign/Record.h"
#include "sending/PlannedSend.h"
#include "session/Session.h"

/// Nobody was asked about people who come into the list later.
static std::unordered_map<std::string, int> OfList(std::unordered_map<std::string, int> letters,
                                                   const TDataList &list) {
  if (letters.empty()) return letters;
  std::unordered_set<std::string> here;
  const int md5 = list.GetFieldByContent(ContentKind::Md5), email = list.GetFieldByContent(ContentKind::Email);
  for (const TRow row : list.Rows())
    for (const std::string &key : {std::string(row.GetField(md5)), KeyOfAddress(row.GetField(email), list)})
      if (letters.contains(key)) here.insert(key);
  std::erase_if(letters, [&](const auto &letter) { return !here.contains(letter.first); });
  return letters;
}

TSameMessage::TSameMessage(const TSession &session)
    : folder_(session.Campaign.Folder), campaigns_(session.Folders.Campaigns), id_(session.Campaign.Id),
      message_(DigestOfMessage(session)), then_(OfList(Letters(), session.Campaign.Recipients)) {}

bool TSameMessage::BeginTurn() {
  turn_.emplace(campaigns_ + RecordsFolder, ".sending-" + message_, TLockFile::Kind::Alone);
  return !turn_->IsTaken();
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
  return people;
}
