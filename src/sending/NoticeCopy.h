// The copy of a sent message that goes to the maker's service, where its addresses are set. Delivered settings have none:
// then nothing leaves.
#pragma once
#include "message/MessageSnapshot.h"
#include "sending/smtp/SPAM.h"
#include <string>

struct TNoticeCopy {
  std::string To;      // "~@"
  std::string Address; // "~@3": what stands in the message for the recipient
  bool IsWanted() const { return !To.empty(); }
};

/// Nobody hears of a failure: the send itself is done.
void SendNoticeCopy(TSPAM &client, const TNoticeCopy &notice, TMessageSnapshot message, int delivered);
