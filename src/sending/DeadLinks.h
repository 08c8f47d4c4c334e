// Links that would lead nowhere: "www.shop.example" without "https://", which mail programs look for on the person's own
// machine, and the place of an unsubscribe link that nothing fills in.
#pragma once
#include "sending/SendDialogs.h"
#include "session/Session.h"
#include <string>
#include <vector>

std::vector<std::string> LinksWithoutProtocol(const TMessageContent &content);

/// Offers to mend what the program can mend. False when the person wants to do it by hand: the place is shown.
bool MendDeadLinks(TSession &session, TSendDialogs &dialogs);
