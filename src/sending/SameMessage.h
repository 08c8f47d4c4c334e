// The same message from other campaigns. Somebody copies a campaign, and two colleagues send both, perhaps at the same minute:
// one of them sends at a time, and leaves to the others whom they have reached since a person was asked about them.
#pragma once
#include "base/LockFile.h"
#include "campaign/Record.h"
#include "campaign/RecordFile.h"
#include "sending/ReturnedMails.h"
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

class TSession;

/// Reads these records, behind a window when that takes long: `read` may run on another thread.
void ReadRecords(const TSession &session, const std::vector<std::string> &records, const std::function<void()> &read);

class TSameMessage {
public:
  /// That of the open campaign, and who has it by now. Throws EFileError.
  explicit TSameMessage(const TSession &session);
  /// That of another campaign (its id), which nobody has. `message`: the digests of its wordings, that of the original last.
  TSameMessage(std::vector<std::string> campaignsFolders, std::string blacklistsFolder, std::string campaign,
               std::vector<std::string> message);
  /// A person wants that those get it again who had it then. He was asked about `people`, when `asked` was known, and `moved`:
  /// the record of the send tells it the next one (TSendRecord::TRepeated).
  void Repeat(std::string asked, std::vector<std::string> people, std::vector<std::string> moved) {
    repeated_ = {known_, std::move(asked), std::move(people), std::move(moved)};
  }
  /// None when nobody wants that.
  const std::optional<TSendRecord::TRepeated> &Repeated() const { return repeated_; }

  // What follows is for the thread of a send.
  /// False while another campaign is being sent with it.
  bool BeginTurn();
  void EndTurn();

  /// What the others have sent, also since the last call. Throws EFileError.
  const TRecord &Read();

  /// To be called once nobody is waited for. Throws EFileError.
  void ReadAddresses();
  /// Others have reached the person since, perhaps at another address.
  bool HasReached(const std::string &key) const;

private:
  bool HasNewLetter(const std::string &key) const;

  const std::vector<std::string> campaigns_; // their folders
  const std::string blacklists_, id_;        // the last is the open campaign's
  const std::vector<std::string> message_;
  std::unordered_map<std::string, int> then_; // by keys: how many had left for the person
  std::string known_;
  std::optional<TSendRecord::TRepeated> repeated_;
  std::unique_ptr<TRecord> others_;
  std::unordered_multimap<std::string, std::string> addresses_; // by keys, those of the same people
  std::optional<TReturnedMails> returned_;
  std::list<TLockFile> turn_; // in each folder
};
