// The mail servers that this person has sent through ("Options.Ini" [MailServers]). A campaign that came from somebody else
// may name his, who would get the message and its people: the checklist asks about those that aren't among them. The same
// holds for the addresses in its header ("Options.Ini" [AnswerAddresses]) that aren't of the sender's own company. And the addresses
// of the online service ("Options.Ini" [LinksAddresses]) that are right, though this computer can't reach them.
#pragma once
#include <string>
#include <vector>

class TSession;

void NoteUsedServer(const TSession &session);
/// The open campaign came with a server that this person doesn't know.
bool HasStrangeServer(const TSession &session);

/// The campaign came with an address for its bounces that isn't known to be its sender's.
bool HasStrangeBounces(const TSession &session);

void NoteAnswerAddresses(const TSession &session);
/// An address or server that a message of this sender's company has named before.
bool IsAgreed(const TSession &session, const std::string &what);
void NoteRightLinksAddress(const TSession &session);
bool IsRightLinksAddress(const TSession &session);

/// To which answers, copies and read receipts would go.
std::vector<std::string> StrangeAnswerAddresses(const TSession &session);
