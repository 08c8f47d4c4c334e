/*
 * Keeps track of which life the service is in, and keeps its numbers rising through restarts,
 * restores and meetings with other lives. SkipNumbers lifts them at a start and notes the skipped
 * ones as a gap; BeginNewLife opens the next range after a restore and holds all sessions;
 * RiseAbove moves the present life above another one. EndHold lets sessions go once a program has
 * told what it knows. ReachedBy takes ranges and gaps out again, so that GoesOn can compare
 * services by what they have really given.
 */
#include "service/Life.h"
#include "service/Clock.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include <fmt/format.h>
#include <limits>

namespace {

constexpr int64_t range = 10'000'000'000'000; // numbers of one life; milliseconds since 1970 lie below
// 100,000 lives of 10^13 numbers end near 10^18, well within the 9.2 * 10^18 of an int64_t.
constexpr int64_t mostLives = 100'000;        // whatever a program tells, there are numbers left

constexpr int64_t week = 7 * 86'400, month = 30 * 86'400;

// {0} is the shift, {1} the first number of the present life, {2} the new mark. Hits and refusals
// of former lives lie below {1} and keep their numbers. Gaps need no such condition, as
// BeginNewLife has deleted those of former lives.
constexpr const char *rise = R"(
  DELETE FROM fetchedHits; -- with other numbers they would count twice
  UPDATE hits SET hit = hit + {0} WHERE hit >= {1};
  UPDATE deliveries SET lastHit = lastHit + {0} WHERE lastHit >= {1};
  UPDATE saidNo SET number = number + {0} WHERE number >= {1};
  UPDATE gaps SET low = low + {0}, high = high + {0};
  UPDATE life SET lastHit = lastHit + {0}, mark = '{2}';
)";

// "3-abc" gives 3; a mark without "-" is that of a first life and gives 1.
int64_t CountOf(std::string_view mark) {
  const size_t end = mark.find('-');
  return end == mark.npos ? 1 : converttoint(mark.substr(0, end));
}

std::string MarkOf(int64_t count, const std::string &secret) { return fmt::format("{}-{}", count, secret); }

// Without a "-", npos + 1 wraps to 0 and the whole mark is the secret.
std::string SecretOf(const std::string &mark) { return mark.substr(mark.find('-') + 1); }

bool HasTable(TDatabase &database, std::string_view schema, std::string_view name) {
  return database.Prepare(fmt::format("SELECT 1 FROM {}.sqlite_master WHERE name = ?", schema)).Run(name);
}

constexpr const char *noteFormer = "ON CONFLICT DO UPDATE SET lastHit = max(lastHit, excluded.lastHit), "
                                   "lastSession = max(lastSession, excluded.lastSession)";

void NoteFormerLife(TDatabase &database, const TReached &former) {
  database.Prepare(fmt::format("INSERT INTO main.formerLives VALUES(?, ?, ?) {}", noteFormer))
      .Run(former.Life, former.LastHit, former.LastSession);
}

} // namespace

TLife LifeOf(TDatabase &database) {
  TStatement life = database.Prepare("SELECT mark, began, holds FROM life");
  life.Run();
  TLife now{std::string(life.Text(0)), life.Number(1), life.Number(2) != 0};
  // Whoever is awaited too long is only left out of the answer here; the row keeps its isAwaited.
  TStatement awaited =
      database.Prepare("SELECT lists, person FROM listeners WHERE isAwaited AND unixepoch() < iif(lists = ?, ?, ?)");
  for (bool row = awaited.Run(TListener::Others, now.Began + week, now.Began + month); row; row = awaited.Next())
    now.Awaited.emplace(awaited.Text(0), awaited.Text(1));
  return now;
}

void SkipNumbers(TDatabase &database, std::chrono::system_clock::time_point now) {
  const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(now.time_since_epoch()).count();
  TTransaction transaction(database);
  // A gap reaches from the highest number given so far to the life's range plus the clock. In a
  // first life with 10,000,000,000,500 as its last number, a start at 1,700,000,000,000 ms makes a
  // gap up to 11,700,000,000,000. If the clock is behind the numbers, no gap arises and they
  // simply go on.
  database
      .Prepare(
          "INSERT INTO gaps SELECT low, high FROM (SELECT max(lastHit, ifnull((SELECT max(number) FROM saidNo), 0)) "
          "AS low, ? AS high FROM life) WHERE high > low ON CONFLICT DO UPDATE SET high = excluded.high")
      .Run(CountOf(LifeOf(database).Mark) * range + int64_t{milliseconds});
  database.Execute("UPDATE life SET lastHit = max(lastHit, ifnull((SELECT max(high) FROM gaps), 0))");
  transaction.Commit();
}

bool HasGiven(TDatabase &database, int64_t number) {
  // `low` itself was given, `high` was not: in a gap from 500 to 900, number 500 is known, 501 to
  // 900 are not.
  TStatement known = database.Prepare(
      "SELECT ?1 <= max(lastHit, ifnull((SELECT max(number) FROM saidNo), 0)) AND NOT EXISTS (SELECT 1 FROM gaps WHERE "
      "low < ?1 AND ?1 <= high) FROM life");
  return known.Run(number) && known.Number(0) != 0;
}

TReached ReachedBy(TDatabase &database, std::string_view schema) {
  const bool hasGaps = HasTable(database, schema, "gaps");
  const std::string gaps = hasGaps ? fmt::format("(SELECT ifnull(sum(high - low), 0) FROM {}.gaps)", schema) : "0",
                    session = hasGaps
                                  ? fmt::format("(SELECT ifnull(max(max(created, since)), 0) FROM {}.sessions)", schema)
                                  : "-1";
  TStatement life = database.Prepare(fmt::format("SELECT mark, lastHit - {}, {} FROM {}.life", gaps, session, schema));
  if (!life.Run()) return {};
  const std::string mark(life.Text(0));
  // Example: life 2 begins at 20,000,000,000,000, skips 1,700,000,000,000 and gives 5 hits.
  // Without the gap and one range, 10,000,000,000,005 is left. Risen to life 4, both its last hit
  // and the part taken off are larger by two ranges, so the result stays the same.
  return {mark, SecretOf(mark), life.Number(1) - (CountOf(mark) - 1) * range, life.Number(2)};
}

bool GoesOn(TDatabase &database, std::string_view schema, const TReached &former) {
  const TReached now = ReachedBy(database, schema);
  // In the same life it must be further in hits or sessions: an equal state is merely a copy. In
  // another life it is enough that the former one was noted at least as far as `former` had come.
  if (now.Life == former.Life) return now.LastHit > former.LastHit || now.LastSession > former.LastSession;
  return HasTable(database, schema, "formerLives") &&
         database
             .Prepare(fmt::format("SELECT 1 FROM {}.formerLives WHERE life = ? AND lastHit >= ? AND lastSession >= ?",
                                  schema))
             .Run(former.Life, former.LastHit, former.LastSession);
}

void TakeFormerLives(TDatabase &database, std::string_view schema) {
  NoteFormerLife(database, ReachedBy(database, schema));
  // SQLite needs the "WHERE true": without it, the ON of "ON CONFLICT" would be read as a join's
  // condition.
  if (HasTable(database, schema, "formerLives"))
    database.Execute(
        fmt::format("INSERT INTO main.formerLives SELECT * FROM {}.formerLives WHERE true {}", schema, noteFormer));
}

/// Whatever may have left before `now` waits for an answer; what was planned for later stays so, unless the clock is behind.
static void AskForOpen(TDatabase &database, int64_t now) {
  // What was only announced may have come and left since: nobody knows it any more.
  database.Execute("DELETE FROM sessions WHERE stage = 0");
  // The program may have confirmed an upload since the backup. Before its time nobody has got it all the same.
  const int64_t until = AloneSince(database) > now ? std::numeric_limits<int64_t>::max() : now;
  // Stages 1, 3 and 7 are asked for whatever their start, and marked late when it is still to
  // come; stage 2 only when its start has passed. If the clock is behind, `until` is the largest
  // number, so all of stage 2 is asked for and nothing is late.
  database
      .Prepare("UPDATE sessions SET stage = 7, isLate = start > ?1, asked = ?2 WHERE stage IN (1, 3, 7) OR (stage = 2 "
               "AND start <= ?1)")
      .Run(until, now);
}

void BeginNewLife(TDatabase &database, int64_t now) {
  TTransaction transaction(database);
  // This must come before the mark changes and the gaps are deleted, because ReachedBy reckons
  // with both.
  NoteFormerLife(database, ReachedBy(database));
  const int64_t count = CountOf(LifeOf(database).Mark) + 1;
  database.Prepare("UPDATE life SET mark = ?, began = ?, holds = 1, lastHit = ?")
      .Run(MarkOf(count, NewSecretName()), now, count * range);
  NoteRestore(database, now);
  AskForOpen(database, now);
  // Old gaps lie below the new range; left here, they would be taken off the new life's hits.
  database.Execute("DELETE FROM gaps; UPDATE sessions SET isHeld = 1, awaitsOthers = 1");
  database.Prepare("UPDATE listeners SET heard = min(heard, ?)").Run(now); // the clock may have been ahead
  TStatement heard = database.Prepare("SELECT max(heard) FROM listeners");
  heard.Run();
  const int64_t latest = heard.Number(0);
  heard.Reset();
  // The month counts back from the latest sign of anybody, not from now, so that an old backup
  // still awaits its listeners: if the latest was heard on day 100, all heard after day 70 are
  // awaited, even on day 200.
  database.Prepare("UPDATE listeners SET isAwaited = 1 WHERE heard > ?").Run(latest - month);
  // With a week or more since the latest sign, programs that these data don't know may have come,
  // so those who can't be named are awaited too.
  if (latest <= now - week)
    database.Prepare("INSERT INTO listeners VALUES(?, ?, ?, 1) ON CONFLICT DO UPDATE SET isAwaited = 1")
        .Run(TListener::Others, TListener().Person, latest);
  transaction.Commit();
}

void NoteListener(TDatabase &database, const TListener &listener, int64_t now) {
  constexpr int64_t day = 86'400; // a send asks again and again
  // A row is written only when more than a day has passed, in either direction as the clock may
  // have been set back, or when the person has changed. isAwaited stays as it is: being heard is
  // not yet having told.
  database
      .Prepare(
          "INSERT INTO listeners(lists, person, heard) VALUES(?, ?, ?) ON CONFLICT DO UPDATE SET person = "
          "excluded.person, heard = excluded.heard WHERE abs(excluded.heard - heard) > ? OR excluded.person <> person")
      .Run(listener.Lists, listener.Person, now, day);
}

std::optional<std::vector<int64_t>> ForgetListener(TDatabase &database, std::string_view person) {
  std::vector<int64_t> heard;
  std::string oldest;
  {
    // The rows come oldest first: of three heard at 10, 20 and 30, the first is deleted and 20 and
    // 30 are returned. A single one gives an empty list, which differs from none. The block ends
    // the reading before the table is changed.
    TStatement awaited =
        database.Prepare("SELECT lists, heard FROM listeners WHERE person = ? AND isAwaited ORDER BY heard");
    for (bool row = awaited.Run(person); row; row = awaited.Next())
      if (oldest.empty()) oldest = awaited.Text(0);
      else heard.push_back(awaited.Number(1));
  }
  if (oldest.empty()) return std::nullopt;
  database.Prepare("DELETE FROM listeners WHERE lists = ?").Run(oldest);
  return heard;
}

void RiseAbove(TDatabase &database, const std::string &other) {
  const std::string mark = LifeOf(database).Mark;
  const int64_t count = CountOf(mark), next = CountOf(other) + 1;
  // With our mark "2-x" and the other "4-y", next is 5, the shift is three ranges and the mark
  // becomes "5-x". Nothing happens when we already count higher than the other, or when its count
  // would use up the numbers.
  if (other.empty() || other == mark || next <= count || next > mostLives) return;
  TTransaction transaction(database);
  database.Execute(fmt::format(rise, (next - count) * range, count * range, MarkOf(next, SecretOf(mark))));
  transaction.Commit();
}

void EndHold(TDatabase &database, const std::string &mark, const std::vector<std::string> &sessions,
             const TListener &listener) {
  // What was told to another life doesn't count for this one.
  if (LifeOf(database).Mark != mark) return;
  database.Execute("UPDATE life SET holds = 0");
  // Those who can't be named stay awaited until their week is over, as one of them can't speak for
  // the rest.
  if (listener.Lists != TListener::Others)
    database.Prepare("UPDATE listeners SET isAwaited = 0 WHERE lists = ?").Run(listener.Lists);
  // The hold on the whole service is gone, but sessions that weren't named here stay held until a
  // program names them.
  TStatement free = database.Prepare("UPDATE sessions SET isHeld = 0 WHERE id = ?");
  for (const std::string &session : sessions) free.Run(session);
}
