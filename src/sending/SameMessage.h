// The same message from other campaigns. Somebody copies a campaign, and two colleagues send both, perhaps at the same minute:
// one of them sends at a time, and leaves to the others whom they have reached since a person was asked about them.
#pragma once
#include "base/LockFile.h"
#include "campaign/Record.h"
#include <cstdint>
#include <functional>
#include <list>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

class TSession;

/// Reads these records, behind a window when that takes long: `read` may run on another thread.
void ReadRecords(const TSession &session, const std::vector<std::string> &records, const std::function<void()> &read);

class TSameMessage {
public:
  /// That of the open campaign, and who has it by now. Throws EFileError.
  explicit TSameMessage(const TSession &session);

  // What follows is for the thread of a send.
  /// False while another campaign is being sent with it.
  bool BeginTurn();
  void EndTurn() { turn_.reset(); }
  /// When a send of another campaign wrote last that hasn't said that it is done: seconds since 1970. Where a tool copies the
  /// folder from computer to computer no lock keeps turns. Throws EFileError.
  int64_t LastWritten();
  /// Who has got it from the others since: keys, also those of other addresses. Throws EFileError.
  std::unordered_set<std::string> ReachedSince() const;

private:
  using TLetters = std::unordered_map<std::string, int>; // by keys: how many have left for the person
  TLetters Letters() const;

  const std::string folder_, campaigns_, blacklists_, id_, message_; // the first is the open campaign's
  TLetters then_;
  std::list<TRecord> others_; // whose sends are awaited
  std::optional<TLockFile> turn_;
};
