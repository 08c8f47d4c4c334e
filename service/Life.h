// A service that was restored from a backup, or began anew, has forgotten what programs told it since. Its life has a mark, a
// random text that is another one then. Programs that know another mark tell again whatever is harmless to say twice. Until
// one has done so, no session leaves, and none of before without its own program: people in it may have said no since the
// backup.
//
// Each program may have heard of a "no" that nobody else knows. So the service notes which ones listen, by the blacklists that they
// share; those that haven't told yet are named to whoever sends, and sessions of before wait for them too. Some can't be named:
// programs that don't say who they are, those that the service didn't note yet in former versions, and whoever came after the
// backup. Nobody knows when the last of them has told.
//
// Programs remember the last hit and the last "no" that they have heard by numbers, and ask for those behind them. So numbers
// never fall back, whatever clock or backup the service has: lives are counted, and each has numbers above those of all before.
// The mark begins with the count and "-"; that of a first life has neither.
//
// A machine may be put back to a snapshot, and nobody tells the service. So each start goes on with numbers that follow the clock,
// and those between stay free: whoever has heard one of them has heard it from a service that has forgotten it since.
#pragma once
#include "shared/Database.h"
#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct TLife {
  std::string Mark;
  int64_t Began = 0;  // seconds since 1970
  bool Holds = false; // nothing leaves
  /// By their blacklists, those who haven't told yet what they have heard in a former life. Nobody is awaited for longer than a
  /// month: some computers never come back. `TListener::Others` stand for those who can't be named, for a week.
  std::map<std::string, std::string> Awaited = {};
};
TLife LifeOf(TDatabase &database);
/// At each start.
void SkipNumbers(TDatabase &database, std::chrono::system_clock::time_point now);
/// To a hit or to a "no". Else a later state of this service has given it, which is gone.
bool HasGiven(TDatabase &database, int64_t number);

/// How far a service has come. A machine that was put back to a snapshot has data that know no more than the backup.
struct TReached {
  std::string Mark;
  std::string Life;         // the end of its mark, which stays when it rises above others
  int64_t LastHit = 0;      // as if it had never risen, and without gaps
  int64_t LastSession = -1; // seconds since 1970; -1: a former version that doesn't tell
};
/// `schema`: "main", or the name of an attached database, also of a former version.
TReached ReachedBy(TDatabase &database, std::string_view schema = "main");
/// Whether the attached service is what has become of one that had come so far, whether or not it was restored since.
bool GoesOn(TDatabase &database, std::string_view schema, const TReached &former);
/// The service knows whatever this one did, and those that it had come from.
void TakeFormerLives(TDatabase &database, std::string_view schema);

/// After a restore.
void BeginNewLife(TDatabase &database, int64_t now);
/// There was another life, with this mark. This one may not know of it: both were restored from one backup, or it began without
/// any. Then all that has come in this life gets numbers above those of the other.
void RiseAbove(TDatabase &database, const std::string &other);
/// Hears now who has said no.
struct TListener {
  static constexpr const char *Others = "~"; // behind all ids
  std::string Lists = Others, Person = "*";  // an id of the blacklists
};
void NoteListener(TDatabase &database, const TListener &listener, int64_t now);
/// A computer of this name doesn't exist any more. Of several that are awaited it is the one that was heard longest ago: one that
/// was installed anew has its old name. When the others were heard, in seconds since 1970; none when nobody is awaited who is
/// called so.
std::optional<std::vector<int64_t>> ForgetListener(TDatabase &database, std::string_view person);
/// A program that knew the former life has told everything to the one with this mark, and waits for these sessions.
void EndHold(TDatabase &database, const std::string &mark, const std::vector<std::string> &sessions,
             const TListener &listener);
