/*
 * Keeps the saidNo table and moves people into it from ownUnsubscriptions once their clicks are
 * judged. JudgeOwnUnsubscriptions gathers the links and hits of a waiting campaign, asks
 * TUnsubscribeClicks about each person and passes the certain cases to NoteSaidNo, which numbers
 * the entry. ReadSaidNo gives entries out by that number, so one with number 0 is kept here but
 * not handed to a caller who starts at 0.
 */
#include "service/SaidNo.h"
#include "message/UnsubscribeClicks.h"
#include <algorithm>
#include <ctime>
#include <limits>
#include <map>
#include <string>
#include <vector>

namespace {

struct TPerson {
  // Their times are minutes, while Last is in seconds: a hit at 125 s becomes a click of minute 2.
  std::vector<TClick> Clicks;
  int64_t Last = 0; // when they unsubscribed
};

TUnsubscribeClicks LinksOf(TDatabase &database, int64_t campaign, int32_t now) {
  std::vector<int32_t> unsubscribing, others;
  TStatement links = database.Prepare("SELECT link, unsubscribes FROM links WHERE campaign = ?");
  for (bool row = links.Run(campaign); row; row = links.Next())
    (links.Number(1) ? unsubscribing : others).push_back(static_cast<int32_t>(links.Number(0)));
  return {std::move(unsubscribing), std::move(others), true, now};
}

// The new number is one above both lastHit and the highest in the table: with 41 and 57 it is 58.
// A repeat with the same or an older time changes nothing, so readers don't get it twice. An entry
// with number 0 takes a real number whatever its time.
constexpr const char *note = R"(
  INSERT INTO saidNo VALUES(?1, ?2, ?3,
      (SELECT max(lastHit, ifnull((SELECT max(number) FROM saidNo), 0)) + 1 FROM life))
    ON CONFLICT DO UPDATE SET time = excluded.time, number = excluded.number
    WHERE excluded.time > time OR number = 0)";

} // namespace

int64_t NotBeforeOpenSessions(TDatabase &database, int64_t time) {
  // The aggregate gives a row even when no session matches. With time 1000 and the latest such
  // session created at 1200, the result is 1200.
  TStatement latest =
      database.Prepare("SELECT max(?, ifnull(max(created), 0)) FROM sessions WHERE stage IN (1, 2, 3, 7)");
  latest.Run(time);
  return latest.Number(0);
}

void NoteSaidNo(TDatabase &database, std::string_view campaign, std::string_view recipient, int64_t time) {
  database.Prepare(note).Run(recipient, campaign, time);
}

std::string ReadSaidNo(TDatabase &database, int64_t &last) {
  TStatement people = database.Prepare("SELECT number, time || char(9) || recipient || char(9) || campaign FROM saidNo "
                                       "WHERE number > ? ORDER BY number");
  std::string lines;
  // Ascending numbers leave `last` at the highest one given; without new entries it stays as it
  // was.
  for (bool row = people.Run(last); row; row = people.Next()) {
    last = people.Number(0);
    lines.append(people.Text(1)).append("\r\n");
  }
  return lines;
}

void JudgeOwnUnsubscriptions(TDatabase &database, Judgement judgement) {
  TTransaction transaction(database);
  std::map<int64_t, std::string> campaigns;
  TStatement waiting = database.Prepare("SELECT DISTINCT campaign, id FROM ownUnsubscriptions JOIN campaigns ON "
                                        "campaign = number");
  // Collected before the judging, which deletes from the table that this query reads.
  for (bool row = waiting.Run(); row; row = waiting.Next()) campaigns[waiting.Number(0)] = waiting.Text(1);
  const auto now = judgement == Judgement::Final ? std::numeric_limits<int32_t>::max()
                                                 : static_cast<int32_t>(std::time(nullptr) / 60);
  TStatement judged = database.Prepare("DELETE FROM ownUnsubscriptions WHERE campaign = ? AND recipient = ?");
  TStatement leaveOut = database.Prepare("INSERT OR IGNORE INTO saidNo VALUES(?, ?, ?, 0)");
  for (const auto &[campaign, id] : campaigns) {
    const TUnsubscribeClicks links = LinksOf(database, campaign, now);
    std::map<std::string, TPerson, std::less<>> people;
    TStatement hits = database.Prepare("SELECT recipient, link, time FROM hits WHERE campaign = ?1 AND link >= 0 AND "
                                       "recipient IN (SELECT recipient FROM ownUnsubscriptions WHERE campaign = ?1)");
    for (bool row = hits.Run(campaign); row; row = hits.Next()) {
      TPerson &person = people[std::string(hits.Text(0))];
      const auto link = static_cast<int32_t>(hits.Number(1));
      person.Clicks.push_back({static_cast<int32_t>(hits.Number(2) / 60), link});
      if (links.Unsubscribes(link)) person.Last = std::max(person.Last, hits.Number(2));
    }
    for (const auto &[recipient, person] : people) {
      const Unsubscription said = links.Judge(person.Clicks);
      const int64_t time = said == Unsubscription::None ? 0 : NotBeforeOpenSessions(database, person.Last);
      if (said == Unsubscription::Certain) NoteSaidNo(database, id, recipient, time);
      // Early keeps the row in ownUnsubscriptions, so a later call judges the person again. Number
      // 0 lets NoteSaidNo number the entry then.
      if (said == Unsubscription::Early) leaveOut.Run(recipient, id, time);
      else judged.Run(campaign, recipient);
    }
  }
  transaction.Commit();
}
