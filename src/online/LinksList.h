// The list of links that the online service follows for a campaign, as it is posted to it:
//
//   UpdateLinksDatabase
//   <campaign at the service> TAB <link id> TAB <address>      a line each, the unsubscribe page last
//   <campaign at the service> TAB <link id>                    a link above to the sender's own page that unsubscribes: who
//                                                              clicks it gets nothing that waits at the service
//
// Braces in an address are fields whose values the sent address carries, in their order.
#pragma once
#include "message/MessageSnapshot.h"
#include <string>
#include <string_view>

/// Empty when there is nothing to follow. `analytics` is added to the query of every web page but the unsubscribe page.
std::string CalcLinksStream(const TMessageSnapshot &campaign, std::string_view analytics = "");
/// What web analytics want to know of a visitor who comes from a mail.
std::string GetGoogleAnalyticsURLSuffix(std::string_view source, std::string_view medium, std::string_view campaign);
