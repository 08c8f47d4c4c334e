// What people read of their account with the online service.
#pragma once
#include "session/AccountAnswer.h"
#include "shared/Dates.h"
#include <string>
#include <string_view>

/// What a person must know before recipients get links that lead nowhere or only work on this machine; empty when all is well.
std::string LinksWarning(const TAccountAnswer &account);
/// Whose computers a restored service awaits, "*" for those that it can't name.
std::string AwaitedText(std::string_view computers);
/// When tracking ends or that it has ended; without a date, the name of the service alone.
std::string TrackingExpiryText(const TAccountAnswer &account, TDateTime now = TDateTime::Now());
/// A company's own service may count none: then nothing is said of them.
bool CountsCredits(const TAccountAnswer &account);
/// How many messages the routing platform still sends this month and year.
std::string RoutingCreditsText(const TAccountAnswer &account);
