// The mail servers that this person has sent through ("Options.Ini" [MailServers]). A campaign that came from somebody else
// may name his, who would get the message and its people: the checklist asks about those that aren't among them.
#pragma once
#include <string>

class TSession;

void NoteUsedServer(const TSession &session);
/// The open campaign came with a server that this person doesn't know.
bool HasStrangeServer(const TSession &session);
