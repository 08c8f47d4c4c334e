// Programs of mail servers click all links of a message, also that to unsubscribe. Unless the person at the screen has said that
// such clicks were meant, nobody has unsubscribed by them, and they count nowhere: neither in lists nor in exports or reports.
#pragma once
#include "message/UnsubscribeClicks.h"
#include "reports/Hits.h"
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class TCampaign;
class TSession;

struct TUnsubscribeJudge {
  TUnsubscribeClicks Clicks{{}, {}, false};
  std::function<std::vector<TRecipientKey>()> Unconfirmed = {}; // in their order; asked once at most
};
/// For the open campaign.
TUnsubscribeJudge UnsubscribeJudgeOf(const TSession &session);

/// The results, ordered as in their file, without those clicks. None where there are none.
std::optional<std::string> WithoutProgramClicks(std::string_view results, const TUnsubscribeJudge &judge);

/// The marks of who has unsubscribed, and the hits of links that do it, follow these results: the person at the screen may have
/// answered in the meantime.
void MarkUnsubscribed(TCampaign &campaign, std::string_view results);
