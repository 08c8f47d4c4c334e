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
#include <string>
#include <vector>

/// Bounces aren't watched: they expire, and come again.
bool IsWatchedForLosses(const std::string &listPath);
/// Notes whom `now` holds no more.
void KeepRemoved(const std::string &listPath, const TCustomDataList &before, const TCustomDataList &now);
/// These aren't to be missed any more.
void KeepRemoved(const std::string &listPath, const std::vector<std::string> &entries);

/// Who was ever taken off the list.
std::vector<std::string> RemovedEntries(const std::string &listPath);

/// Notes in the person's own data whom the list holds now, and gives who was lost. For any thread. Throws ETovarelle when the
/// list can't be read.
std::vector<std::string> LostEntries(const std::string &listPath, const std::string &ownData);
/// How much it would read.
int64_t BytesToCompare(const std::string &listPath, const std::string &ownData);
