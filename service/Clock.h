// The clock of a machine may be wrong, and be put right at any time. The seconds since the machine was started tell by how much it
// was moved. So the service knows how long ago it was restored, and what may have left before, whatever the clock said then.
#pragma once
#include "shared/Database.h"
#include <cstdint>
#include <string_view>

/// After a restore: times that the backup knows have passed, also when the clock doesn't say so yet.
void NoteRestore(TDatabase &database, int64_t now);
/// To be called before times are compared. Planned sessions keep the time that people chose, also when a restart puts the clock
/// right; those that may have left before a restore wait for an answer.
void FollowClock(TDatabase &database);
/// A program's clock, seconds since 1970. Where it is ahead nobody knows which one is right. Where that of another machine says the
/// same, the time of the restore is right, and stays so when this clock jumps. `machine`: the program's, by its start.
void CompareClock(TDatabase &database, int64_t theirs, std::string_view machine = {});

/// Whatever was planned for a time before may have been sent by a former life of the service. By the present clock; later than now
/// when that is surely behind.
int64_t AloneSince(TDatabase &database);
