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

/// Somebody in the fields that a report has for programs. Mail to him may have gone on to others.
struct TReportedPerson {
  std::string Original, Final; // as the message was sent to him, and where it went from there
  bool HasFailed = true;
  std::string Status, Answer; // "5.1.1", and what the server said
};
using TReportedPeople = std::vector<TReportedPerson>;
TReportedPeople ReportedPeople(TParsedMsg &msg);

/// Why messages to the address came back: the status that the server gave, "5.1.1" or "550"; empty when it gave none. Where
/// its words say something else than a code that servers use for anything, it is the code for these words. That nobody is there
/// counts only when it was said of this address.
std::string ReportedCause(TParsedMsg &msg, const TReportedPeople &people, const std::string &address);
