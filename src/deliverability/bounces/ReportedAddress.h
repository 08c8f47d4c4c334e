// Reports of failed delivery that carry no copy of the mail and fit none of the known phrases still name the address
// somewhere: in fields for machines, or in the server's own words.
#pragma once
#include "engine/scoring/message/ParsedMsg.h"
#include <string>
#include <string_view>

/// Empty when the report names nobody but `toAddress`, who received it, and its sender. Only for mails that are
/// reports beyond doubt: in others any address may stand.
std::string ReportedAddress(TParsedMsg &msg, std::string_view toAddress);
/// The status that the server gave, "5.1.1" or "550"; empty when it gave none.
std::string ReportedCause(TParsedMsg &msg);
