// A service that was restored from a backup, or began anew, has forgotten what programs told it since. Its life has a mark, a
// random text that is another one then. Programs that know another mark tell again whatever is harmless to say twice. Until
// one has done so, no session leaves, and none of before without its own program: people in it may have said no since the
// backup.
#pragma once
#include "shared/Database.h"
#include <cstdint>
#include <string>
#include <vector>

struct TLife {
  std::string Mark;
  int64_t Began = 0;  // seconds since 1970
  bool Holds = false; // nothing leaves
};
TLife LifeOf(TDatabase &database);
/// After a restore.
void BeginNewLife(TDatabase &database, int64_t now);
/// A program that knew the former life has told everything to the one with this mark, and waits for these sessions.
void EndHold(TDatabase &database, const std::string &mark, const std::vector<std::string> &sessions);
