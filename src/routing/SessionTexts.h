// What people are told of a session at the routing platform, and of what it costs.
#pragma once
#include "routing/RoutingSessions.h"
#include "session/AccountAnswer.h"

struct TSessionText {
  std::string State;
  std::optional<int> Percent;           // of a gauge beside it
  std::string Link = {}, LinkText = {}; // a page for the browser: to say whether it leaves, or why it was refused
  bool IsFault = false;
  bool MayCancel = false; // LinkText names that act, and there is no page
};
/// `causes` are the platform's own names for its refusals, in "ModerationRejectCauses.dat": a section for each language,
/// with texts by number. `allCauses` prefers them to the program's.
TSessionText SessionText(const TRoutingSession &session, const TIni &causes, bool allCauses);

/// When a scheduled session leaves, or left.
std::string GetScheduledSendDateTime(TDateTime time, TDateTime now = TDateTime::Now());

/// HTML. `recipients` is how many a send would reach.
std::string RoutingCostText(const TAccountAnswer &account, int recipients);
std::string RoutingCreditsDetails(const TAccountAnswer &account);
