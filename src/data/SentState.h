// What the sent column says of a person. The digits stand in the files of lists.
#pragma once
#include "data/Row.h"

enum class SentState : uint8_t {
  NotSent = 0, // stored as an empty value
  Sent = 1,
  Bounced = 2, // sent to, and the message came back
  Abuse = 3,   // sent to, and the person complained
};

/// "True" and "Oui" are read as sent too.
SentState ReadSentState(std::string_view value);
/// How the column stores it.
std::string_view SentStateText(SentState state);

/// The row's recipient was reached, whatever came of it. Such a row is never sent to again. The column is looked up
/// for -1.
bool IsSent(const TRow &row, int sentColumn = -1);
