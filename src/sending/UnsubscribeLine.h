// A message that is followed needs a link by which people unsubscribe. Who has none yet gets it here, with the page that
// the online service makes for it, instead of a refusal.
#pragma once
#include "message/MessageSnapshot.h"
#include "sending/SendDialogs.h"
#include "session/Session.h"

/// Settles what the program can settle itself before the campaign is checked. False when the person wants to set the link
/// by hand: the send ends, and the links are shown.
bool PrepareUnsubscribing(TSession &session, TSendDialogs &dialogs);

/// At the end of the HTML and of the text version.
void AddUnsubscribeLine(TCampaign &campaign);
/// The same in a message that only this copy of it gets.
void AddUnsubscribeLine(TMessageSnapshot &message);
