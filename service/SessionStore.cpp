/*
 * Keeps sessions as rows of a database and moves them on with conditional updates: the stage that
 * a step needs stands in its WHERE clause, and the caller is told whether the step happened. A
 * session runs from Announce through Upload, Confirm and Begin to End; at stage 7 it waits until,
 * for instance, Release or GiveUp settles it. One mutex guards the connection, and methods that
 * hold it mustn't call others that take it.
 */
#include "service/SessionStore.h"
#include "service/Clock.h"
#include "service/SaidNo.h"
#include "shared/ServiceSecret.h"
#include <ctime>
#include <fmt/format.h>

namespace {

// ReadSession takes these by position, so a column added in the middle shifts the indexes after
// it.
constexpr std::string_view columns = "number, id, authId, stage, isTest, created, start, recipients, delivered, "
                                     "bounced, problem, isLate, isHeld, address, awaitsOthers, since, chosen, heldUp";

TSessionRow ReadSession(const TStatement &row) {
  return {.Number = row.Number(0),
          .Id = std::string(row.Text(1)),
          .AuthId = std::string(row.Text(2)),
          .Stage = static_cast<SessionStage>(row.Number(3)),
          .IsTest = row.Number(4) != 0,
          .Created = row.Number(5),
          .Start = row.Number(6),
          .Recipients = row.Number(7),
          .Delivered = row.Number(8),
          .Bounced = row.Number(9),
          .Problem = std::string(row.Text(10)),
          .IsLate = row.Number(11) != 0,
          .IsHeld = row.Number(12) != 0,
          .Address = std::string(row.Text(13)),
          .AwaitsOthers = row.Number(14) != 0,
          .Since = row.Number(15),
          .Chosen = row.Number(16),
          .HeldUp = row.Number(17)};
}

int64_t NumberOf(SessionStage stage) { return static_cast<int64_t>(stage); }

} // namespace

TSessionStore::TSessionStore(const std::string &folder) : database_(folder + "Service.db") {
  // The setting belongs to the connection, not to the file. With it SQLite syncs at each commit,
  // so a step that was reported as done outlasts a power cut.
  database_.Execute("PRAGMA synchronous = FULL");
}

// Takes the greater of the last number plus one and the present second: after 1700000000, a
// session announced at 1700000500 gets 1700000500, and another within that second 1700000501.
std::string TSessionStore::Announce(std::string_view address) {
  const std::lock_guard lock(mutex_);
  TTransaction transaction(database_);
  TStatement last = database_.Prepare("SELECT max(number) FROM sessions");
  last.Run();
  // Also after the service has lost its data no id comes twice: campaigns remember theirs.
  const int64_t number = std::max<int64_t>(last.Number(0) + 1, std::time(nullptr));
  last.Reset();
  const std::string id = "1-" + std::to_string(number);
  database_.Prepare("INSERT INTO sessions(number, id, authId, stage, created, address) VALUES(?, ?, ?, 0, ?, ?)")
      .Run(number, id, NewSecretName(), std::time(nullptr), address);
  transaction.Commit();
  return id;
}

std::optional<TSessionRow> TSessionStore::Find(std::string_view id) {
  const std::lock_guard lock(mutex_);
  TStatement row = database_.Prepare(fmt::format("SELECT {} FROM sessions WHERE id = ?", columns));
  if (!row.Run(id)) return std::nullopt;
  return ReadSession(row);
}

// Of two callers that want to leave the same stage just one finds it in the WHERE clause: when
// Stop and Begin race for a confirmed session, the second gets false. So does an unknown id.
bool TSessionStore::Change(std::string_view id, SessionStage from, SessionStage to) {
  const std::lock_guard lock(mutex_);
  TStatement change =
      database_.Prepare("UPDATE sessions SET stage = ?, since = ? WHERE id = ? AND stage = ? RETURNING number");
  const bool changed = change.Run(NumberOf(to), std::time(nullptr), id, NumberOf(from));
  // Steps to the end of the statement, so that the update is finished before the lock is released.
  while (changed && change.Next()) {
  }
  return changed;
}

bool TSessionStore::Upload(std::string_view id, int64_t recipients, bool isTest, int64_t start, int64_t chosen) {
  const std::lock_guard lock(mutex_);
  // Whoever sends at once has been asked about others who may know of a "no" (Life.h). For a planned session nobody was.
  TStatement change =
      database_.Prepare("UPDATE sessions SET stage = 1, recipients = ?, isTest = ?, start = ?, chosen = ?, "
                        "awaitsOthers = ? WHERE id = ? AND stage = 0 RETURNING number");
  // Only a start in the future makes the session wait for others; with one of now or earlier
  // awaitsOthers becomes 0.
  const bool isPlanned = start > std::time(nullptr);
  const bool changed =
      change.Run(recipients, static_cast<int64_t>(isTest), start, chosen, static_cast<int64_t>(isPlanned), id);
  while (changed && change.Next()) {
  }
  return changed;
}

// The stage is read back rather than taken from the update: a session that was refused before
// gives true again, while a confirmed or unknown one gives false.
bool TSessionStore::Refuse(std::string_view id) {
  const std::lock_guard lock(mutex_);
  TTransaction transaction(database_);
  database_.Prepare("UPDATE sessions SET stage = 6 WHERE id = ? AND stage < 2").Run(id);
  TStatement stage = database_.Prepare("SELECT stage FROM sessions WHERE id = ?");
  const bool refused = stage.Run(id) && stage.Number(0) == NumberOf(SessionStage::Refused);
  stage.Reset();
  transaction.Commit();
  return refused;
}

// Sessions at stage 3 are left out, as are those that are over. Delivered becomes -1, by which
// HasForgotten tells that the figures are incomplete.
bool TSessionStore::TakeEnd(std::string_view id, Ended how) {
  const std::lock_guard lock(mutex_);
  TStatement change = database_.Prepare("UPDATE sessions SET stage = ?, delivered = -1 WHERE id = ? AND "
                                        "stage IN (0, 1, 2, 7) RETURNING number");
  const SessionStage stage = how == Ended::Delivered ? SessionStage::Done
                             : how == Ended::Stopped ? SessionStage::Stopped
                                                     : SessionStage::Broken;
  const bool changed = change.Run(NumberOf(stage), id);
  while (changed && change.Next()) {
  }
  return changed;
}

TLife TSessionStore::Life() {
  const std::lock_guard lock(mutex_);
  return LifeOf(database_);
}

// The time in asked serves two readers: Unanswered finds old questions by it, and TakeNext takes
// back those that lie in the future.
bool TSessionStore::AskAsLate(std::string_view id, int64_t now) {
  const std::lock_guard lock(mutex_);
  TStatement change =
      database_.Prepare("UPDATE sessions SET stage = 7, isLate = 1, asked = ? WHERE id = ? AND stage = 2 "
                        "RETURNING number");
  const bool changed = change.Run(now, id);
  while (changed && change.Next()) {
  }
  return changed;
}

void TSessionStore::SetProblem(std::string_view id, std::string_view problem, int64_t people) {
  const std::lock_guard lock(mutex_);
  database_.Prepare("UPDATE sessions SET problem = ?, heldUp = ? WHERE id = ?").Run(problem, people, id);
}

void TSessionStore::CompareClock(int64_t theirs, std::string_view machine) {
  const std::lock_guard lock(mutex_);
  FollowClock(database_);
  ::CompareClock(database_, theirs, machine);
}

int64_t TSessionStore::AloneSince() {
  const std::lock_guard lock(mutex_);
  FollowClock(database_);
  return ::AloneSince(database_);
}

/// Whoever may have got it isn't free for another send.
bool TSessionStore::GiveUp(std::string_view id, const std::optional<TMissedPeople> &missed) {
  const std::lock_guard lock(mutex_);
  TTransaction transaction(database_);
  // A late session has reached nobody, so it ends as stopped and keeps its count. Any other ends
  // as done when the missed people are known, as broken when they aren't, and gets -1 for
  // delivered.
  TStatement end =
      database_.Prepare("UPDATE sessions SET stage = iif(isLate, 5, ?), delivered = iif(isLate, delivered, "
                        "-1) WHERE id = ? AND stage = 7 RETURNING isLate");
  if (!end.Run(NumberOf(missed ? SessionStage::Done : SessionStage::Broken), id)) return false;
  const bool isLate = end.Number(0) != 0;
  while (end.Next()) {
  }
  // Add takes no lock, as this method holds it already; the people and the new stage are committed
  // together.
  if (missed && !isLate) Add(id, *missed);
  transaction.Commit();
  return true;
}

// SQLite computes the new values from the old row. With now = 1000, a session at stage 7 with
// start 400 goes straight to stage 3, since part of it may have left; marked as late, it goes to
// stage 2 and is due at once. Both get start 1000 and chosen 0. One with start 2000 goes to stage
// 2 and keeps both times.
bool TSessionStore::Release(std::string_view id, int64_t now) {
  const std::lock_guard lock(mutex_);
  // Who is put off gets his tries from now on.
  TStatement change =
      database_.Prepare("UPDATE sessions SET stage = iif(stage = 2 OR isLate OR start > ?1, 2, 3), isLate = 0, "
                        "awaitsOthers = 0, isHeld = 0, chosen = iif(start > ?1, chosen, 0), start = max(start, ?1) "
                        "WHERE id = ?2 AND (stage = 7 OR (stage = 2 "
                        "AND (awaitsOthers OR isHeld))) RETURNING number");
  const bool changed = change.Run(now, id);
  while (changed && change.Next()) {
  }
  return changed;
}

std::vector<TSessionRow> TSessionStore::Open() {
  const std::lock_guard lock(mutex_);
  TStatement rows =
      database_.Prepare(fmt::format("SELECT {} FROM sessions WHERE stage IN (1, 2, 3, 7) ORDER BY number", columns));
  std::vector<TSessionRow> sessions;
  for (bool row = rows.Run(); row; row = rows.Next()) sessions.push_back(ReadSession(rows));
  return sessions;
}

std::vector<std::string> TSessionStore::Forgotten(int64_t since) {
  const std::lock_guard lock(mutex_);
  TStatement rows = database_.Prepare("SELECT id FROM sessions WHERE stage = 1 AND created < ?");
  std::vector<std::string> ids;
  for (bool row = rows.Run(since); row; row = rows.Next()) ids.emplace_back(rows.Text(0));
  return ids;
}

std::vector<std::string> TSessionStore::Unanswered(int64_t since) {
  const std::lock_guard lock(mutex_);
  TStatement rows = database_.Prepare("SELECT id FROM sessions WHERE stage = 7 AND asked < ?");
  std::vector<std::string> ids;
  for (bool row = rows.Run(since); row; row = rows.Next()) ids.emplace_back(rows.Text(0));
  return ids;
}

// Doesn't begin the session: one at stage 2 still needs Begin. Those at stage 3 come whatever
// their start, so an interrupted delivery goes on. Passing the number of a session as behind gives
// the one after it.
std::optional<TSessionRow> TSessionStore::TakeNext(int64_t now, int64_t behind) {
  const std::lock_guard lock(mutex_);
  FollowClock(database_);
  // The clock was ahead for a while when they were asked about.
  database_.Prepare("UPDATE sessions SET stage = 2, isLate = 0 WHERE stage = 7 AND isLate AND asked > ?").Run(now);
  TStatement next = database_.Prepare(fmt::format(
      "SELECT {} FROM sessions WHERE number > ? AND (stage = 3 OR (stage = 2 AND start <= ?)) ORDER BY number",
      columns));
  if (!next.Run(behind, now)) return std::nullopt;
  return ReadSession(next);
}

void TSessionStore::SetCounts(std::string_view id, int64_t delivered, int64_t bounced) {
  const std::lock_guard lock(mutex_);
  database_.Prepare("UPDATE sessions SET delivered = ?, bounced = ? WHERE id = ?").Run(delivered, bounced, id);
}

void TSessionStore::AddBounce(std::string_view id, std::string_view address, std::string_view cause) {
  const std::lock_guard lock(mutex_);
  database_.Prepare("INSERT OR REPLACE INTO bounces VALUES(?, ?, ?)").Run(id, address, cause);
}

void TSessionStore::AddMissed(std::string_view id, const TMissedPeople &people) {
  const std::lock_guard lock(mutex_);
  TTransaction transaction(database_);
  Add(id, people);
  transaction.Commit();
}

// The caller holds the mutex, which can't be taken twice, and an open transaction, so that either
// all people are added or none.
void TSessionStore::Add(std::string_view id, const TMissedPeople &people) {
  TStatement add = database_.Prepare("INSERT OR IGNORE INTO missed(session, address, isLeftOut) VALUES(?, ?, ?)");
  for (const std::string &address : people.Doubtful) add.Run(id, address, 0);
  for (const std::string &address : people.LeftOut) add.Run(id, address, 1);
}

TMissedPeople TSessionStore::Missed(std::string_view id) {
  const std::lock_guard lock(mutex_);
  TStatement rows = database_.Prepare("SELECT address, isLeftOut FROM missed WHERE session = ?");
  TMissedPeople people;
  for (bool row = rows.Run(id); row; row = rows.Next())
    (rows.Number(1) != 0 ? people.LeftOut : people.Doubtful).emplace_back(rows.Text(0));
  return people;
}

void TSessionStore::TakeUnsubscriptions() {
  const std::lock_guard lock(mutex_);
  JudgeOwnUnsubscriptions(database_, Judgement::Waits);
}

// The first search compares seconds, the second whole days in local time: with a since of 15:00, a
// complaint of that morning counts as well.
bool TSessionStore::HasSaidNo(std::string_view recipient, std::string_view address, int64_t since) {
  const std::lock_guard lock(mutex_);
  return database_.Prepare("SELECT 1 FROM saidNo WHERE recipient = ? AND time >= ?").Run(recipient, since) ||
         // Only their day is known.
         database_
             .Prepare("SELECT 1 FROM complaints WHERE address = ? COLLATE NOCASE AND day >= strftime('%Y%m%d', ?, "
                      "'unixepoch', 'localtime')")
             .Run(address, since);
}
