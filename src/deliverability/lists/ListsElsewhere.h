// Lists in two places: a folder that the person leaves for another one, or a backup that is to be restored. Whoever is
// blocked in one of them only would get messages again without anybody's noticing.
#pragma once
#include <string>
#include <vector>

/// The paths of all lists in the folder, also of bounces and complaints.
std::vector<std::string> ListsIn(const std::string &folder);
/// How many entries of these lists stand in none of the others. Throws ETovarelle when one can't be read.
int CountMissing(const std::vector<std::string> &lists, const std::vector<std::string> &others);
/// Whoever is blocked in one folder is so in the other one, too, which keeps all that it has. Throws ETovarelle; it can be
/// done again.
void TakeListsAlong(const std::string &from, const std::string &to);
