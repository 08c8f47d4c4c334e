// The list of links that the online service follows for a campaign, as it is posted to it:
//
//   UpdateLinksDatabase
//   <campaign at the service> TAB <link id> TAB <address>      a line each, the unsubscribe page last
//
// Braces in an address are fields whose values the sent address carries, in their order.
#pragma once
#include "message/Snapshot.h"
#include <string>

/// Empty when there is nothing to follow.
std::string CalcLinksStream(const TMessageSnapshot &campaign);
