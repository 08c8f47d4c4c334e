// Reports of failed delivery that carry no copy of the mail and fit none of the known phrases still name the address
// somewhere: in fields for machines, or in the server's own words.
#pragma once
#include "engine/scoring/message/ParsedMsg.h"
#include <string>
#include <string_view>
#include <vector>

/// Empty when the report names nobody but `toAddress`, who received it, and its sender. Only for mails that are
/// reports beyond doubt: in others any address may stand.
std::string ReportedAddress(TParsedMsg &msg, std::string_view toAddress);
/// All that the report's own fields name: people as the message was sent to them, and where it went from there.
std::vector<std::string> ReportedRecipients(TParsedMsg &msg);
/// The status that the server gave, "5.1.1" or "550"; empty when it gave none. Where its words say something else than
/// a code that servers use for anything, it is the code for these words.
std::string ReportedCause(TParsedMsg &msg);
