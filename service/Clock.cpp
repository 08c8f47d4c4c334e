#include "service/Clock.h"
#include "base/Files.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <string>
#include <sys/sysinfo.h>

namespace {

constexpr int64_t day = 86'400;
constexpr int64_t leastMove = 10, leastDifference = 60, lookAgain = 30; // seconds
constexpr int64_t longestRestart = 15 * 60;

/// Another one after each start of the machine.
const std::string &Boot() {
  static const std::string boot = Trim(ReadFileIfExists("/proc/sys/kernel/random/boot_id").value_or(""));
  return boot;
}

/// When the machine was started, by its present clock.
int64_t StartOfMachine(int64_t now) {
  struct sysinfo machine = {};
  sysinfo(&machine);
  return now - machine.uptime;
}

/// Restored sessions of before this time, unless somebody has said since that they leave.
void AskForRestored(TDatabase &database, int64_t until) {
  database
      .Prepare("UPDATE sessions SET stage = 7, isLate = 0, asked = unixepoch() WHERE awaitsOthers AND start <= ? AND "
               "created <= (SELECT began FROM life) AND (stage = 2 OR (stage = 7 AND isLate)) AND "
               "NOT (SELECT isSure FROM clock)")
      .Run(until);
}

/// A clock that is days behind has lost its time: what was seen before still counts.
void NoteLook(TDatabase &database, int64_t now) {
  database
      .Prepare("UPDATE clock SET looked = ?1 WHERE abs(?1 - looked) >= ?2 AND ?1 > looked - ?3 AND "
               "EXISTS(SELECT 1 FROM sessions WHERE stage IN (1, 2) AND chosen <> 0 AND abs(chosen - start) >= ?4)")
      .Run(now, lookAgain, day, leastDifference);
}

/// Nothing tells how long a machine was off. But when its clock has moved by what it differed from the program's, and the few
/// minutes of a restart, it was put right. What a former life may have sent keeps the time by which that is judged.
void TakeChosenTimes(TDatabase &database, int64_t passed) {
  database
      .Prepare("UPDATE sessions SET start = chosen WHERE stage IN (1, 2) AND chosen <> 0 AND "
               "?1 - (chosen - start) BETWEEN -?2 AND ?3 AND abs(?1 - (chosen - start)) < abs(?1) AND "
               "(created > (SELECT began FROM life) OR (SELECT isSure FROM clock))")
      .Run(passed, leastDifference, longestRestart);
}

} // namespace

void NoteRestore(TDatabase &database, int64_t now) {
  database
      .Prepare("UPDATE clock SET isSure = 0, boot = ?, start = ?, alone = max(?, seen, ifnull((SELECT max(max(created, "
               "since)) "
               "FROM sessions), 0))")
      .Run(Boot(), StartOfMachine(now), now);
}

void FollowClock(TDatabase &database) {
  const int64_t now = std::time(nullptr), start = StartOfMachine(now);
  TStatement known = database.Prepare("SELECT boot, start, alone, isSure, looked FROM clock");
  known.Run();
  const std::string boot(known.Text(0));
  const int64_t move = start - known.Number(1), alone = known.Number(2);
  const bool isSure = known.Number(3) != 0;
  const int64_t passed = now - known.Number(4);
  known.Reset();
  const bool isSameRun = boot == Boot();
  if (isSameRun && std::abs(move) < leastMove) return NoteLook(database, now);
  TTransaction transaction(database);
  database.Prepare("UPDATE clock SET boot = ?, start = ?").Run(Boot(), start);
  int64_t since = alone;
  if (isSameRun) {
    // A machine that was halted for a while looks the same. Only a program whose clock was right all the time tells them apart.
    database.Prepare("UPDATE sessions SET start = chosen WHERE stage IN (1, 2) AND abs(chosen - start - ?) < ?")
        .Run(move, leastDifference);
    since = std::min(now, alone + move);
  } else if (!boot.empty() && now - alone < day) since = now; // it may have been put right while the machine started
  if (since > alone && !isSure) {
    database.Prepare("UPDATE clock SET alone = ?").Run(since);
    AskForRestored(database, since);
  }
  TakeChosenTimes(database, passed);
  NoteLook(database, now);
  transaction.Commit();
}

void CompareClock(TDatabase &database, int64_t theirs, std::string_view machine) {
  const int64_t ahead = theirs - std::time(nullptr);
  const bool isAnother = !machine.empty() && !Boot().empty() && machine != Boot();
  if (isAnother && std::abs(ahead) <= leastDifference) database.Execute("UPDATE clock SET isSure = 1");
  if (ahead > leastDifference) AskForRestored(database, AloneSince(database) + ahead);
}

int64_t AloneSince(TDatabase &database) {
  TStatement clock = database.Prepare("SELECT alone FROM clock");
  clock.Run();
  return clock.Number(0);
}
