// A report of failed delivery mostly carries the mail that failed: attached, or as text below the server's own words.
// Whom that mail was written to is whom it couldn't reach.
#pragma once
#include "engine/scoring/message/ParsedMsg.h"
#include <string>

/// Anybody may write a mail with thousands of others in it.
constexpr int MostCopies = 100;

struct TForwardedSearch {
  std::string ToAddress;           // the mailbox that received the report: never the one that failed
  std::string DsnRecipient;        // whom the report's own fields name, may be empty
  std::string Reported;            // whom its text seems to name: only believed when the copy was written to them
  mutable int Copies = MostCopies; // that may still be read
};

/// Looks for the failed mail in a report. False, and `address` as it was, when it names nobody.
/// `depth`: in how many copies the report itself was found; reports on reports end at MaxCopyDepth.
constexpr int MaxCopyDepth = 10;
bool CheckForwardedBounce(TParsedMsg &msg, std::string &address, const TForwardedSearch &search, int depth = 0);
/// The same for the text of a copy.
bool CheckForwardedBlockBounce(TBlock text, std::string &address, const TForwardedSearch &search, int depth = 0);

/// The part of a server's text that stands before the copy; all of it when there is none.
TBlock TextBeforeCopy(TBlock text);
