/*
 * Notes visits to the unsubscribe question and deletes hits that came close to an unanswered one.
 * NoteQuestion and NoteAnswer fill the questions table; DropClicksOfScanners compares the hits
 * with it and then clears its old rows, in one transaction. With those two steps swapped, older
 * hits would find no question to be compared with.
 */
#include "service/Scanners.h"

namespace {

// Counts in both directions: an unanswered question at 100 takes hits from 90 to 110 with it.
constexpr int64_t atOnce = 10; // seconds

constexpr const char *answer = R"(
  UPDATE questions SET isAnswered = 1 WHERE campaign = ?1 AND recipient = ?2 AND link = ?3 AND
    time = (SELECT max(time) FROM questions WHERE campaign = ?1 AND recipient = ?2 AND link = ?3))";

// Hits of links that lead to the question are answers.
constexpr const char *drop = R"(
  DELETE FROM hits WHERE campaign = ?1 AND link >= 0 AND
    EXISTS (SELECT 1 FROM questions WHERE campaign = ?1 AND recipient = hits.recipient AND NOT isAnswered AND
      abs(time - hits.time) <= ?2) AND
    link NOT IN (SELECT link FROM questions WHERE campaign = ?1 AND recipient = hits.recipient))";

} // namespace

void NoteQuestion(TDatabase &database, int64_t campaign, std::string_view recipient, int64_t link, int64_t time) {
  database.Prepare("INSERT OR IGNORE INTO questions VALUES(?, ?, ?, ?, 0)").Run(campaign, recipient, link, time);
}

void NoteAnswer(TDatabase &database, int64_t campaign, std::string_view recipient, int64_t link, int64_t time) {
  // Must come before the insert: afterwards the latest row would be the answer itself, and the
  // visit that led to it would stay unanswered.
  database.Prepare(answer).Run(campaign, recipient, link);
  database.Prepare("INSERT OR REPLACE INTO questions VALUES(?, ?, ?, ?, 1)").Run(campaign, recipient, link, time);
}

void DropClicksOfScanners(TDatabase &database, int64_t campaign, int64_t now) {
  TTransaction transaction(database);
  database.Prepare(drop).Run(campaign, atOnce);
  // The rest of the latest clicks may still be on its way.
  database.Prepare("DELETE FROM questions WHERE campaign = ? AND time < ?").Run(campaign, now - 6 * atOnce);
  transaction.Commit();
}
