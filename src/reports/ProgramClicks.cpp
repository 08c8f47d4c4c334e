/*
 * Takes the clicks of programs out of stored results, and makes the marks of a list agree with
 * results. For the first, a judge brings the rules for clicks and a way to ask for the unconfirmed
 * people; the lines of everybody else are copied as they stand, and those of these people go
 * through DropProgramHits. MarkHits works on whatever results it is given: it counts hits by
 * person and link, compares them with the cells and changes those that differ.
 */
#include "reports/ProgramClicks.h"
#include "campaign/CampaignDocument.h"
#include "reports/RecipientMarks.h"
#include "reports/StoredResults.h"
#include "reports/Unsubscribed.h"
#include "session/Session.h"
#include "shared/Strings.h"
#include <unordered_map>

TUnsubscribeJudge UnsubscribeJudgeOf(const TCampaignDocument &campaign, const std::string &blacklistsFolder) {
  // The people aren't looked up here but when Unconfirmed is called, which WithoutProgramClicks
  // does only if the clicks may be a server's. The folder is captured by value, so the judge
  // doesn't depend on the caller's string.
  return {UnsubscribeClicksOf(campaign.Folder, campaign.Content.Links.Items()),
          [letter = campaign.Preferences.Letter(), blacklistsFolder] {
            return UnconfirmedPeople(letter, blacklistsFolder);
          }};
}

TUnsubscribeJudge UnsubscribeJudgeOf(const TSession &session) {
  return UnsubscribeJudgeOf(session.Campaign, session.Folders.Blacklists);
}

std::optional<std::string> WithoutProgramClicks(std::string_view results, const TUnsubscribeJudge &judge) {
  // None means that there is nothing to take out, and the caller can go on with the text he has.
  if (!judge.Clicks.MayBeServer() || !judge.Unconfirmed) return {};
  const std::vector<TRecipientKey> people = judge.Unconfirmed();
  if (people.empty()) return {};
  struct TLine : THit {
    std::string_view Text;
  };
  std::string kept;
  TStoredResults stored(results);
  std::vector<TLine> hits; // of one person
  // The results are passed once from front to back: what lies before the person, his own lines,
  // and the rest after the last one. So the people must come in the order of the file.
  for (const TRecipientKey &person : people) {
    kept += stored.Before(person);
    hits.clear();
    // Each hit keeps its line, so that those which stay are put back unchanged instead of being
    // written anew.
    for (std::string_view line; const auto hit = stored.Next(person, line);) hits.push_back({*hit, line});
    DropProgramHits(hits, judge.Clicks);
    for (const TLine &hit : hits) kept += hit.Text;
  }
  kept += stored.Rest();
  return kept;
}

std::map<int32_t, int32_t> CountByLink(std::string_view results) {
  std::map<int32_t, int32_t> counts;
  while (!results.empty()) ++counts[ReadStoredHit(TakeLine(results))->Link];
  return counts;
}

namespace {

struct THashKey {
  size_t operator()(const TRecipientKey &key) const { return key.First * 0x9E3779B97F4A7C15u; }
};

/// The number of hits of each person on each of these links.
using TCounts = std::vector<std::pair<uint16_t, int32_t>>; // place of the link
std::unordered_map<TRecipientKey, TCounts, THashKey> HitsOfPeople(std::string_view results,
                                                                  const std::vector<int32_t> &links) {
  std::unordered_map<TRecipientKey, TCounts, THashKey> people;
  TRecipientKey last;
  TCounts *counts = nullptr;
  while (!results.empty()) {
    const THit hit = *ReadStoredHit(TakeLine(results));
    const auto link = std::ranges::find(links, hit.Link);
    if (link == links.end()) continue;
    // Lines of one person follow each other, so the map is asked only when the person changes. The
    // pointer outlives later insertions, because an unordered_map doesn't move its elements when
    // it grows.
    if (!counts || hit.Recipient != last) counts = &people[last = hit.Recipient];
    const auto place = static_cast<uint16_t>(link - links.begin());
    const auto known = std::ranges::find(*counts, place, &std::pair<uint16_t, int32_t>::first);
    if (known == counts->end()) counts->emplace_back(place, 1);
    else ++known->second;
  }
  return people;
}

} // namespace

bool MarkHits(TDataList &list, std::string_view results) {
  std::vector<int32_t> links;
  std::vector<int> columns;
  for (int column = 0; column < list.GetfieldCount(); ++column)
    if (const std::string caption = list.getFieldCaption(column);
        list.GetFieldContent(column) == ContentKind::TrackedLink && IsMinusDigit(caption)) {
      // The caption of such a column is the id of its link, which may be negative.
      links.push_back(static_cast<int32_t>(converttoint(caption)));
      columns.push_back(column);
    }
  if (links.empty()) return false;
  auto people = HitsOfPeople(results, links);
  const TRowKeys keys(list);
  std::vector<std::pair<TRow, int>> wrong;
  std::vector<std::string_view> fields;
  std::vector<bool> hasHit(links.size());
  for (const TRow row : list.Rows()) {
    // With two hits on a link and three rows, the count goes 2, 1, 0: the first two rows should
    // have the mark, the third none.
    hasHit.assign(links.size(), false);
    // Who stands in several rows: each of his hits marks another one.
    if (const auto key = people.empty() ? std::nullopt : keys.KeyOf(row))
      if (const auto person = people.find(*key); person != people.end())
        for (auto &[place, count] : person->second) hasHit[place] = count-- > 0;
    row.GetFields(fields);
    for (size_t i = 0; i < columns.size(); ++i) {
      const auto column = static_cast<size_t>(columns[i]);
      // A row may have fewer fields than the list has columns; a missing one counts as empty.
      // Changes are only noted here, because writing would move the text that `fields` points to.
      if ((column < fields.size() && !fields[column].empty()) != hasHit[i]) wrong.emplace_back(row, columns[i]);
    }
  }
  if (wrong.empty()) return false; // windows draw the list anew after each change
  list.BeginUpdate();
  // Only cells that disagree are noted, so each is simply turned round: an empty one gets its
  // mark, a filled one loses it.
  for (const auto &[row, column] : wrong) row.SetField(column, row.IsEmptyField(column) ? "1" : "");
  list.EndUpdate();
  return true;
}
