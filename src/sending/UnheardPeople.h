// Without tracking people unsubscribe by a mail to the sender. Nobody hears them when the program doesn't read that mailbox, and
// the next campaign would reach them all the same.
//
// "Options.Ini" [UnsubscribeMails] has for each company the mailboxes that its messages have named for it, each with the campaign.
#pragma once
#include "session/Session.h"
#include <string>
#include <vector>

/// Where people write who want no more, when the program doesn't read that mailbox; else empty.
std::string UnheardContact(const TSession &session);
/// The open campaign begins to leave.
void NoteUnsubscribeMails(const TSession &session);
/// To which people may have written since earlier campaigns of this sender, and the program reads none of them.
std::vector<std::string> UnreadMailboxes(const TSession &session);
