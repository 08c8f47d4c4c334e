// Which campaign a returned mail or a complaint is about. It quotes the message, whole or its header, and the addresses
// there, of the links and of unsubscribing, name the campaign as the online service knows it.
#pragma once
#include "engine/scoring/message/ParsedMsg.h"
#include <string>
#include <string_view>
#include <vector>

struct TQuotedMessage {
  std::string Campaign;  // empty when nothing of a followed message is quoted
  std::string Recipient; // the key of the person to whom it was sent
};
/// `mail` are the bytes of the message that was parsed.
TQuotedMessage FindQuotedMessage(TParsedMsg &msg, std::string_view mail);

/// The ids of messages from here that it quotes, or says to be about: see shared/MessageProofs.h.
std::vector<std::string> FindMessageIds(TParsedMsg &msg, std::string_view mail);

/// A complaint in the standard form in which mail providers pass on that somebody called a message spam. Other reports
/// of that form, on forged senders perhaps, are none.
struct TComplaint {
  bool Found = false;
  std::string Address; // empty when the provider hides it
  std::string Sender;  // of the quoted message; empty when it isn't there
};
TComplaint ReadComplaint(TParsedMsg &msg);
