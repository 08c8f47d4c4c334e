// The identifiers under which mail servers keep a message while they pass it on. Most hold the time, so that a forged
// trace of such a server can be told.
#pragma once
#include "engine/scoring/mime/BlockDate.h"
#include <string>

struct TQueueLine {
  TBlock Id;       // as the line has it, with remarks
  TBlock By, With; // the server and how it got the message
  TTime Time;      // of the line
};

/// Names the server that can't have written the identifier; empty when nothing speaks against it.
/// `onlySendmail` trusts all other servers.
std::string ForgedQueueServer(const TQueueLine &line, bool onlySendmail);
