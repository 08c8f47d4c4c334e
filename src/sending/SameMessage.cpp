#include "sending/SameMessage.h"
#include "campaign/Record.h"
#include "sending/PlannedSend.h"
#include "session/Session.h"

TSameMessage::TSameMessage(const TSession &session)
    : folder_(session.Campaign.Folder), campaigns_(session.Folders.Campaigns), id_(session.Campaign.Id),
      message_(DigestOfMessage(session)), then_(Letters()) {}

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
