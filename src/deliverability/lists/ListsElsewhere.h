// Lists in two places: a folder that the person leaves for another one, or a backup that is to be restored. Whoever is
// blocked in one of them only would get messages again without anybody's noticing.
//
// A third place is a copy beside the list. Sync tools make one when two computers have changed it at once, and name it
// "DefaultEmails (conflicted copy).dbe" or alike, each in its language. Nobody would look there for who is blocked.
#pragma once
#include <string>
#include <vector>

/// The list of which this is such a copy, by the names in its folder; empty for a list of its own.
std::string OriginalOfCopy(const std::string &path);
bool HasCopies(const std::string &folder);
struct TTakenCopy {
  std::string List; // its path
  int Entries = 0;  // that only the copy had
};
/// Whoever stands in such copies is blocked by the list itself from now on, and the copies go. Throws ETovarelle; it can be
/// done again.
std::vector<TTakenCopy> TakeCopies(const std::string &folder);

/// The paths of all lists in the folder, also of bounces and complaints.
std::vector<std::string> ListsIn(const std::string &folder);
/// How many entries of these lists stand in none of the others. Throws ETovarelle when one can't be read.
int CountMissing(const std::vector<std::string> &lists, const std::vector<std::string> &others);
/// Whoever is blocked in one folder is so in the other one, too, which keeps all that it has. Throws ETovarelle; it can be
/// done again.
void TakeListsAlong(const std::string &from, const std::string &to);
