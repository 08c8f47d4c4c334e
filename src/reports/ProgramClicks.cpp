#include "reports/ProgramClicks.h"
#include "campaign/Campaign.h"
#include "reports/RecipientMarks.h"
#include "reports/StoredResults.h"
#include "reports/Unsubscribed.h"
#include "session/Session.h"
#include <algorithm>
#include <map>
#include <set>

namespace {

/// Who has hit the link has a mark in one row at least, everybody else has none.
void MarkRows(TDataList &list, int column, std::set<TRecipientKey> people) {
  const TRowKeys keys(list);
  std::set<TRecipientKey> marked;
  std::vector<TRow> wrong;
  for (const TRow row : list.Rows()) {
    if (row.IsEmptyField(column)) continue;
    const auto key = keys.KeyOf(row);
    if (key && people.contains(*key)) marked.insert(*key);
    else wrong.push_back(row);
  }
  for (const TRecipientKey &key : marked) people.erase(key);
  if (!people.empty())
    for (const TRow row : list.Rows())
      if (const auto key = keys.KeyOf(row); key && people.erase(*key)) wrong.push_back(row);
  if (wrong.empty()) return; // windows draw the list anew after each change
  list.BeginUpdate();
  for (const TRow &row : wrong) row.SetField(column, row.IsEmptyField(column) ? "1" : "");
  list.EndUpdate();
}

} // namespace

TUnsubscribeJudge UnsubscribeJudgeOf(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  return {UnsubscribeClicksOf(campaign.Folder, campaign.Content.Links.Items()),
          [message = campaign.Preferences.Tracking.Id, blacklists = session.Folders.Blacklists] {
            return UnconfirmedPeople(message, blacklists);
          }};
}

std::optional<std::string> WithoutProgramClicks(std::string_view results, const TUnsubscribeJudge &judge) {
  if (!judge.Clicks.MayBeServer() || !judge.Unconfirmed) return {};
  const std::vector<TRecipientKey> people = judge.Unconfirmed();
  if (people.empty()) return {};
  std::string kept;
  TStoredResults stored(results);
  std::vector<std::pair<THit, std::string_view>> hits; // of one person, with their lines
  std::vector<TClick> clicks;
  for (const TRecipientKey &person : people) {
    kept += stored.Before(person);
    hits.clear(), clicks.clear();
    for (std::string_view line; const auto hit = stored.Next(person, line);) {
      hits.emplace_back(*hit, line);
      if (hit->IsClick()) clicks.push_back({hit->Minute, hit->Link});
    }
    const bool isProgram = judge.Clicks.Judge(clicks) == Unsubscription::Doubtful;
    for (const auto &[hit, line] : hits)
      if (!isProgram || !judge.Clicks.Unsubscribes(hit.Link)) kept += line;
  }
  kept += stored.Rest();
  return kept;
}

void MarkUnsubscribed(TCampaign &campaign, std::string_view results) {
  struct THits {
    int32_t Count = 0;
    std::set<TRecipientKey> People;
  };
  std::map<int32_t, THits> links;
  for (const TTrackedLink &link : campaign.Content.Links.Items())
    if (link.Unsubscribe) links[link.LinkId];
  if (links.empty() || results.empty()) return;
  while (!results.empty()) {
    const THit hit = *ReadStoredHit(TakeLine(results));
    const auto link = links.find(hit.Link);
    if (link == links.end()) continue;
    ++link->second.Count;
    link->second.People.insert(hit.Recipient);
  }
  for (const auto &[id, hits] : links) {
    if (campaign.Content.Links.FindId(id)->Hits != hits.Count)
      campaign.Content.Change(
          [&link = id, count = hits.Count](TMessageRecords &message) { message.Links.SetHits(link, count); });
    const int column = campaign.Recipients.Fields().FindByCaption(std::to_string(id));
    if (column >= 0 && campaign.Recipients.GetFieldContent(column) == ContentKind::TrackedLink)
      MarkRows(campaign.Recipients, column, hits.People);
  }
}
