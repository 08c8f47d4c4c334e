/*
 * Turns clicks on unsubscribing links into entries of the table of unsubscriptions. For each
 * campaign with waiting people it gathers all their clicks on links, lets TUnsubscribeClicks judge
 * each person by them, and stores those who are certain. Reading, storing and emptying the waiting
 * table are one transaction, so nobody is taken off the list without the verdict being kept.
 */
#include "service/OwnUnsubscriptions.h"
#include "message/UnsubscribeClicks.h"
#include <algorithm>
#include <map>
#include <string>
#include <vector>

namespace {

struct TPerson {
  std::vector<TClick> Clicks;
  int64_t Last = 0; // when they unsubscribed
};

TUnsubscribeClicks LinksOf(TDatabase &database, int64_t campaign) {
  std::vector<int32_t> unsubscribing, others;
  TStatement links = database.Prepare("SELECT link, unsubscribes FROM links WHERE campaign = ?");
  for (bool row = links.Run(campaign); row; row = links.Next())
    (links.Number(1) ? unsubscribing : others).push_back(static_cast<int32_t>(links.Number(0)));
  return {std::move(unsubscribing), std::move(others), true};
}

} // namespace

void JudgeOwnUnsubscriptions(TDatabase &database) {
  TTransaction transaction(database);
  std::vector<int64_t> campaigns;
  TStatement waiting = database.Prepare("SELECT DISTINCT campaign FROM ownUnsubscriptions");
  for (bool row = waiting.Run(); row; row = waiting.Next()) campaigns.push_back(waiting.Number(0));
  for (const int64_t campaign : campaigns) {
    const TUnsubscribeClicks links = LinksOf(database, campaign);
    std::map<std::string, TPerson, std::less<>> people;
    // Hits with a negative link number are no clicks on a link and don't count for the verdict.
    TStatement hits = database.Prepare("SELECT recipient, link, time FROM hits WHERE campaign = ?1 AND link >= 0 AND "
                                       "recipient IN (SELECT recipient FROM ownUnsubscriptions WHERE campaign = ?1)");
    for (bool row = hits.Run(campaign); row; row = hits.Next()) {
      TPerson &person = people[std::string(hits.Text(0))];
      const auto link = static_cast<int32_t>(hits.Number(1));
      // The judge gets the time divided by 60, so 119 becomes 1. Last keeps the undivided time,
      // which goes into the table.
      person.Clicks.push_back({static_cast<int32_t>(hits.Number(2) / 60), link});
      if (links.Unsubscribes(link)) person.Last = std::max(person.Last, hits.Number(2));
    }
    TStatement unsubscribe = database.Prepare("INSERT OR REPLACE INTO unsubscriptions VALUES(?, ?)");
    for (const auto &[recipient, person] : people)
      if (links.Judge(person.Clicks) == Unsubscription::Certain) unsubscribe.Run(recipient, person.Last);
  }
  // Those who weren't certain go as well: their clicks aren't judged again unless something puts
  // them back into this table.
  if (!campaigns.empty()) database.Execute("DELETE FROM ownUnsubscriptions");
  transaction.Commit();
}
