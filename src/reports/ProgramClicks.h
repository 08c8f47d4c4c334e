// Programs of mail servers click all links of a message, also that to unsubscribe. Unless the person at the screen has said that
// such clicks were meant, nobody did anything by them, and they count nowhere: neither in lists nor in exports, reports or the
// contact manager. Those that also opened the online service's own page to unsubscribe never come here: it leaves them out.
#pragma once
#include "message/UnsubscribeClicks.h"
#include "reports/Hits.h"
#include <algorithm>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class TCampaignDocument;
class TDataList;
class TSession;

struct TUnsubscribeJudge {
  TUnsubscribeClicks Clicks{{}, {}, false};
  std::function<std::vector<TRecipientKey>()> Unconfirmed = {}; // in their order; asked once at most
};
TUnsubscribeJudge UnsubscribeJudgeOf(const TCampaignDocument &campaign, const std::string &blacklistsFolder);
/// For the open campaign.
TUnsubscribeJudge UnsubscribeJudgeOf(const TSession &session);

/// Takes those clicks out of all hits of one unconfirmed person, and the openings that were concluded from them. `THits` is a
/// vector of hits.
template <class THits> void DropProgramHits(THits &hits, const TUnsubscribeClicks &judge) {
  constexpr int32_t before = 2; // minutes: there earlier versions put the opening that a click had proved
  std::vector<TClick> clicks;
  for (const auto &hit : hits)
    if (hit.Link >= 0) clicks.push_back({hit.Minute, hit.Link});
  clicks = DifferentClicks(std::move(clicks));
  if (judge.Judge(clicks) != Unsubscription::Doubtful) return;
  const auto isProgram = [&](const TClick &click) { return judge.IsOfServer(click, clicks); };
  std::erase_if(hits, [&](const auto &hit) {
    if (hit.Link >= 0) return isProgram({hit.Minute, hit.Link});
    const bool isAtClick = std::ranges::find(clicks, hit.Minute, &TClick::Minute) != clicks.end();
    const int32_t clicked = hit.Minute + (isAtClick ? 0 : before);
    return hit.Virtual && std::ranges::any_of(
                              clicks, [&](const TClick &click) { return click.Minute == clicked && isProgram(click); });
  });
}

/// The results, ordered as in their file, without those clicks. None where there are none.
std::optional<std::string> WithoutProgramClicks(std::string_view results, const TUnsubscribeJudge &judge);

/// The marks in the list's columns of links say what these results do, whichever list it is. False when they did already.
bool MarkHits(TDataList &list, std::string_view results);
/// How many there are on each link.
std::map<int32_t, int32_t> CountByLink(std::string_view results);
