// The mail servers that this person has sent through ("Options.Ini" [MailServers]). A campaign that came from somebody else
// may name his, who would get the message and its people: the checklist asks about those that aren't among them. The same
// holds for the addresses in its header ("Options.Ini" [AnswerAddresses]) that aren't of the sender's own company. And the addresses
// of the online service ("Options.Ini" [LinksAddresses]) that are right, though this computer can't reach them.
#pragma once
#include "shared/Ini.h"
#include <string>
#include <vector>

class TSession;

void NoteUsedServer(const TSession &session);
/// The open campaign came with a server that this person doesn't know.
bool HasStrangeServer(const TSession &session);

/// The campaign came with an address for its bounces that isn't known to be its sender's.
bool HasStrangeBounces(const TSession &session);

void NoteAnswerAddresses(const TSession &session);
/// The addresses and servers that messages of this sender's company have named before.
class TAgreedAddresses {
public:
  explicit TAgreedAddresses(const TSession &session);
  bool Has(const std::string &what) const;

private:
  const TIni options_;
  const std::string sender_;
};
/// Of a kind, in the checklist: a stranger's page may have any number.
constexpr size_t MostStrangersNamed = 200;
void NoteRightLinksAddress(const TSession &session);
bool IsRightLinksAddress(const TSession &session);

/// To which answers, copies and read receipts would go.
std::vector<std::string> StrangeAnswerAddresses(const TSession &session);
