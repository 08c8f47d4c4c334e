// A message that is followed needs a link by which people unsubscribe. Who has none yet gets it here, with the page that
// the online service makes for it, instead of a refusal.
//
// What is checked has it already. The campaign gets it last, when nothing else keeps it from being sent: a refused send
// leaves the message as it was written.
#pragma once
#include "message/MessageSnapshot.h"
#include "sending/SendDialogs.h"
#include "session/Session.h"

/// The message as it will leave, with the link that it may lack.
TMessageSnapshot MessageToSend(const TSession &session);

/// What people read, the same whether or not the line was added, and in whatever language.
std::string WordsWithoutLine(const TMessageSnapshot &message);

/// Puts into the campaign what it lacks, and asks about a link that somebody else has chosen. False when the person wants to
/// set the link by hand: the send ends, and the links are shown.
bool PrepareUnsubscribing(TSession &session, TSendDialogs &dialogs);

/// Whoever reads these words of a link believes that he unsubscribes there.
bool SaysUnsubscribe(std::string_view words);

/// Links that say so, with where they lead.
std::vector<std::string> WhatUnsubscribesNobody(const TMessageContent &content);

/// At the end of the HTML and of the text version.
void AddUnsubscribeLine(TCampaign &campaign);
