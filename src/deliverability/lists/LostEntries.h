// Who is blocked stays so until somebody takes him off the list. But an older file may come back, from a backup or by a sync
// tool, and would free people without a word.
//
// A file beside each list has a line for everyone who was taken off it by a program, which is only ever added: the entry and
// the moment, with a tab between. They are changed with their list (ChangeList). What the list has held stands in each
// person's own data: who is missing from the list, and wasn't taken off since, was lost. That holds also when the whole folder
// is an older one.
#pragma once
#include "data/DataList.h"
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

/// Bounces aren't watched: they expire, and come again. But what is typed among them is expected until it is saved, and whom a
/// person takes off them is noted for TRemovals.
bool IsWatchedForLosses(const std::string &listPath);
/// Notes whom `now` holds no more.
void KeepRemoved(const std::string &listPath, const TCustomDataList &before, const TCustomDataList &now);
/// These aren't to be missed any more.
void KeepRemoved(const std::string &listPath, const std::vector<std::string> &entries);
/// By entry until when, in seconds since 1970: what is learned later counts.
void KeepRemoved(const std::string &listPath, const std::map<std::string, int64_t> &entries);

/// Who was ever taken off the list.
std::vector<std::string> RemovedEntries(const std::string &listPath);

/// When each was last taken off the list. Mails stay in their mailbox and are read again: one from before that moment doesn't
/// put anybody back.
class TRemovals {
public:
  explicit TRemovals(const std::string &listPath);
  /// `moment` in seconds since 1970. False for 0: nobody knows when that was.
  bool IsFreedSince(std::string_view entry, int64_t moment) const;
  const std::unordered_map<std::string, int64_t> &Moments() const { return moments_; }

private:
  std::unordered_map<std::string, int64_t> moments_; // in seconds, by entry in small letters
};

/// Notes in the person's own data whom the list holds now, and gives who was lost. For any thread. Throws ETovarelle when the
/// list can't be read.
std::vector<std::string> LostEntries(const std::string &listPath, const std::string &ownData);
/// The list will hold these once it is saved. When the program ends before, they are lost.
void ExpectEntries(const std::string &listPath, const std::string &ownData, const std::vector<std::string> &entries);
/// How much it would read.
int64_t BytesToCompare(const std::string &listPath, const std::string &ownData);
