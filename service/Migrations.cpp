#include "service/Migrations.h"
#include "base/Errors.h"
#include <fmt/format.h>

namespace {

constexpr const char *migrations[] = {
    // 1: campaigns, their links and hits. Hits lie beside those of their campaign, in the order of their coming.
    // Files older than the numbers have these tables already.
    R"(
  CREATE TABLE IF NOT EXISTS campaigns(number INTEGER PRIMARY KEY, id TEXT UNIQUE NOT NULL, created INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS links(campaign INTEGER, link INTEGER, address TEXT NOT NULL,
    PRIMARY KEY(campaign, link)) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS hits(campaign INTEGER, hit INTEGER, time INTEGER NOT NULL, link INTEGER NOT NULL,
    recipient TEXT NOT NULL, PRIMARY KEY(campaign, hit)) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS deliveries(campaign INTEGER PRIMARY KEY, name TEXT UNIQUE NOT NULL,
    lastHit INTEGER NOT NULL, count INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS statistics(campaign INTEGER, time INTEGER NOT NULL, figures TEXT NOT NULL);
)",
    // 2: what the relay learns of messages it sent. A session is one run of a campaign, known by its routing id.
    R"(
  CREATE TABLE bounces(session TEXT NOT NULL, address TEXT NOT NULL, cause TEXT NOT NULL,
    PRIMARY KEY(session, address)) WITHOUT ROWID;
  CREATE TABLE complaints(number INTEGER PRIMARY KEY AUTOINCREMENT, session TEXT NOT NULL, address TEXT NOT NULL,
    day TEXT NOT NULL, type TEXT NOT NULL);
  CREATE TABLE sessionNumbers(session TEXT PRIMARY KEY, numbers TEXT NOT NULL) WITHOUT ROWID;
)",
    // 3: sessions of the routing platform, with what "sessionNumbers" was meant for; see SessionStore.h.
    R"(
  DROP TABLE sessionNumbers;
  CREATE TABLE sessions(number INTEGER PRIMARY KEY, id TEXT UNIQUE NOT NULL, authId TEXT NOT NULL,
    stage INTEGER NOT NULL, isTest INTEGER NOT NULL DEFAULT 0, created INTEGER NOT NULL,
    start INTEGER NOT NULL DEFAULT 0, recipients INTEGER NOT NULL DEFAULT 0, delivered INTEGER NOT NULL DEFAULT 0,
    bounced INTEGER NOT NULL DEFAULT 0);
)",
    // 4: who has unsubscribed, and when last, for sessions that wait. Hits go when a program has fetched them.
    R"(
  CREATE TABLE unsubscriptions(recipient TEXT PRIMARY KEY, time INTEGER NOT NULL) WITHOUT ROWID;
)",
    // 5: where hits came from. Those that are here already don't know.
    R"(
  ALTER TABLE hits ADD COLUMN place TEXT NOT NULL DEFAULT '';
)",
    // 6: who may not have got the message of a session: the mail server never confirmed it.
    R"(
  CREATE TABLE doubts(session TEXT NOT NULL, address TEXT NOT NULL, PRIMARY KEY(session, address)) WITHOUT ROWID;
)",
    // 7: links to pages of the senders themselves that unsubscribe, and who has clicked them; see SaidNo.h.
    R"(
  ALTER TABLE links ADD COLUMN unsubscribes INTEGER NOT NULL DEFAULT 0;
  CREATE TABLE ownUnsubscriptions(campaign INTEGER, recipient TEXT, PRIMARY KEY(campaign, recipient)) WITHOUT ROWID;
)",
    // 8: complaints are looked up before each message of the platform.
    R"(
  CREATE INDEX complaintsByAddress ON complaints(address COLLATE NOCASE);
)",
    // 9: since when a restored session waits for its owner's answer.
    R"(
  ALTER TABLE sessions ADD COLUMN asked INTEGER NOT NULL DEFAULT 0;
  UPDATE sessions SET asked = unixepoch() WHERE stage = 7;
)",
    // 10: who has unsubscribed, and by which campaign, see SaidNo.h. Those of before may have done so by any.
    R"(
  CREATE TABLE saidNo(recipient TEXT, campaign TEXT, time INTEGER NOT NULL, number INTEGER NOT NULL,
    PRIMARY KEY(recipient, campaign)) WITHOUT ROWID;
  CREATE INDEX saidNoByNumber ON saidNo(number);
  INSERT INTO saidNo SELECT recipient, '', time, row_number() OVER () FROM unsubscriptions;
  DROP TABLE unsubscriptions;
)",
    // 11: the mark of the service's own life, see Life.h; why a session waits.
    R"(
  CREATE TABLE life(mark TEXT NOT NULL, began INTEGER NOT NULL, holds INTEGER NOT NULL);
  INSERT INTO life VALUES(lower(hex(randomblob(16))), unixepoch(), 0);
  ALTER TABLE sessions ADD COLUMN problem TEXT NOT NULL DEFAULT '';
  ALTER TABLE sessions ADD COLUMN isLate INTEGER NOT NULL DEFAULT 0;
)",
    // 12: by which the service knows its own campaigns and their recipients again; backups keep it.
    R"(
  CREATE TABLE ownKey(key TEXT NOT NULL);
  INSERT INTO ownKey VALUES(lower(hex(randomblob(16))));
)",
    // 13: sessions whose program hasn't told yet who said no before a restore.
    R"(
  ALTER TABLE sessions ADD COLUMN isHeld INTEGER NOT NULL DEFAULT 0;
)",
    // 14: beside the people in doubt those whom a session has left out.
    R"(
  ALTER TABLE doubts RENAME TO missed;
  ALTER TABLE missed ADD COLUMN isLeftOut INTEGER NOT NULL DEFAULT 0;
)",
    // 15: the number of the latest hit, see Life.h. Former numbers followed the clock and are all lower.
    R"(
  ALTER TABLE life ADD COLUMN lastHit INTEGER NOT NULL DEFAULT 10000000000000;
)",
    // 16: where the links of a session's message lead, should the service move before it leaves. Former ones don't know.
    R"(
  ALTER TABLE sessions ADD COLUMN address TEXT NOT NULL DEFAULT '';
)",
    // 17: who has heard of people that said no, and may know more of them than a restored service; see Life.h.
    R"(
  CREATE TABLE listeners(lists TEXT PRIMARY KEY, person TEXT NOT NULL, heard INTEGER NOT NULL,
    isAwaited INTEGER NOT NULL DEFAULT 0) WITHOUT ROWID;
  ALTER TABLE sessions ADD COLUMN awaitsOthers INTEGER NOT NULL DEFAULT 0;
)",
    // 18: whoever worked with the service before it noted that, and hasn't come back since: TListener::Others.
    R"(
  INSERT INTO listeners SELECT '~', '*', ifnull((SELECT max(heard) FROM listeners), unixepoch()), 0 FROM campaigns LIMIT 1;
)",
    // 19: how long the programs' own records of their campaigns were after the latest send, and whom they had by then.
    R"(
  CREATE TABLE records(id TEXT PRIMARY KEY, size INTEGER NOT NULL, people INTEGER NOT NULL, time INTEGER NOT NULL)
    WITHOUT ROWID;
)",
    // 20: visits of the question whether to unsubscribe; see Scanners.h.
    R"(
  CREATE TABLE questions(campaign INTEGER, recipient TEXT, link INTEGER, time INTEGER, isAnswered INTEGER NOT NULL,
    PRIMARY KEY(campaign, recipient, link, time)) WITHOUT ROWID;
)",
    // 21: the records of all campaigns by the messages that they were sent with. Only programs know what those names mean.
    R"(
  CREATE TABLE sentMessages(message TEXT, record TEXT, size INTEGER NOT NULL, people INTEGER NOT NULL,
    time INTEGER NOT NULL, PRIMARY KEY(message, record)) WITHOUT ROWID;
)",
    // 22: hits that a program has fetched, for others that have the same campaign; see Store.h.
    R"(
  CREATE TABLE fetchedHits(campaign INTEGER, hit INTEGER, time INTEGER NOT NULL, link INTEGER NOT NULL,
    recipient TEXT NOT NULL, place TEXT NOT NULL, PRIMARY KEY(campaign, hit)) WITHOUT ROWID;
)",
    // 23: since when a session is in its stage, as far as it went there by itself. Former ones don't know.
    R"(
  ALTER TABLE sessions ADD COLUMN since INTEGER NOT NULL DEFAULT 0;
)",
    // 24: numbers that were never given, see Life.h.
    R"(
  CREATE TABLE gaps(low INTEGER PRIMARY KEY, high INTEGER NOT NULL);
)",
    // 25: from which lives this one has come, see TReached. Services that were restored before don't know.
    R"(
  CREATE TABLE formerLives(life TEXT PRIMARY KEY, lastHit INTEGER NOT NULL, lastSession INTEGER NOT NULL) WITHOUT ROWID;
)",
    // 26: how the machine's clock was set, see Clock.h. "seen" is when the backup was made that this service comes from.
    R"(
  CREATE TABLE clock(boot TEXT NOT NULL, start INTEGER NOT NULL, alone INTEGER NOT NULL, seen INTEGER NOT NULL);
  INSERT INTO clock SELECT '', 0, began, 0 FROM life;
  ALTER TABLE sessions ADD COLUMN chosen INTEGER NOT NULL DEFAULT 0;
)",
    // 27: whether "alone" is right whatever the clock says later: nobody sent before, or a program's clock has shown it.
    R"(
  ALTER TABLE clock ADD COLUMN isSure INTEGER NOT NULL DEFAULT 0;
  UPDATE clock SET isSure = (SELECT instr(mark, '-') = 0 FROM life);
)",
    // 28: when the service last looked at the clock while a session waited for which a program's said something else.
    R"(
  ALTER TABLE clock ADD COLUMN looked INTEGER NOT NULL DEFAULT 0;
)",
    // 29: how many people wait for the reason that a session names.
    R"(
  ALTER TABLE sessions ADD COLUMN heldUp INTEGER NOT NULL DEFAULT 0;
)",
};

} // namespace

std::span<const char *const> Migrations() { return migrations; }

void Migrate(TDatabase &database, std::span<const char *const> steps) {
  TTransaction transaction(database);
  TStatement version = database.Prepare("PRAGMA user_version");
  version.Run();
  const auto done = static_cast<size_t>(version.Number(0));
  version.Reset();
  if (done > steps.size())
    throw ETovarelle(
        fmt::format("The database was made by a newer version of the service (step {} of {})", done, steps.size()));
  for (const char *step : steps.subspan(done)) database.Execute(step);
  database.Execute(fmt::format("PRAGMA user_version = {}", steps.size()).c_str());
  transaction.Commit();
}
