/*
 * Turns the text of the sent column into a state and back. Reading is generous and writing strict:
 * "True" is read as sent but written as "1", and unknown text counts as not sent.
 */
#include "data/SentState.h"
#include "data/CustomDataList.h"
#include "shared/Strings.h"

SentState ReadSentState(std::string_view value) {
  value = TrimView(value);
  if (value == "2") return SentState::Bounced;
  if (value == "3") return SentState::Abuse;
  const bool isSent = value == "1" || EqualNoCase(value, "True") || EqualNoCase(value, "Oui");
  return isSent ? SentState::Sent : SentState::NotSent;
}

std::string_view SentStateText(SentState state) {
  switch (state) {
  case SentState::Sent: return "1";
  case SentState::Bounced: return "2";
  case SentState::Abuse: return "3";
  case SentState::NotSent: break;
  }
  return "";
}

bool IsSent(const TRow &row, int sentColumn) {
  // A row that is none has no table to ask.
  if (sentColumn < 0 && row) sentColumn = row.Table().GetFieldByContent(ContentKind::Sent);
  return ReadSentState(row.GetField(sentColumn)) != SentState::NotSent;
}
