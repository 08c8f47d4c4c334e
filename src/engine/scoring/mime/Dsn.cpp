/*
 * Turns the lines of a delivery report into views of their values, settles on one recipient and
 * derives action, address, code and state from it. SetContent fixes the order: ReadFields must
 * come first, and ParseState needs the number that ParseStatus leaves. The views point into the
 * given text, which must outlive them.
 */
#include "engine/scoring/mime/Dsn.h"
#include "engine/blocks/BlockDecode.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include <algorithm>

namespace {

// Ties a field name to the member that takes its value, so that a new field needs only a table
// row.
struct TDsnField {
  std::string_view Name;
  TBlock TDsn::*Value;
};
constexpr TDsnField MessageFields[] = {{"reporting-mta", &TDsn::ReportingMta}, {"arrival-date", &TDsn::ArrivalDate}};
constexpr TDsnField RecipientFields[] = {{"final-recipient", &TDsn::FinalRecipient},
                                         {"action", &TDsn::ActionText},
                                         {"status", &TDsn::StatusText},
                                         {"diagnostic-code", &TDsn::DiagnosticCode}};

/// The field that the line begins with; the line becomes its value.
template <size_t Count> const TDsnField *FindDsnField(const TDsnField (&fields)[Count], TBlock &line) {
  for (const TDsnField &field : fields)
    if (BlockToken(line, field.Name, ':')) return &field;
  return nullptr;
}

bool HasFailed(const TDsn &recipient) { return BlockCompareStr(recipient.ActionText, "failed"); }

bool ContainsAny(TBlock text, std::initializer_list<std::string_view> phrases) {
  return std::any_of(phrases.begin(), phrases.end(),
                     [text](std::string_view phrase) { return BlockContainStr(text, phrase); });
}

} // namespace

void TDsn::SetContent(TBlock text) {
  Clear();
  ReadFields(text);
  ParseAction();
  ParseRecipient();
  ParseStatus();
  ParseState();
}

void TDsn::ReadFields(TBlock text) {
  TDsn chosen, current;
  bool emptyLine = false;
  // A failed recipient replaces any earlier one, another only one that hasn't failed. After
  // "failed" and then "delivered" the first stays; of two failed ones the second wins.
  auto choose = [&chosen, &current] {
    if (HasFailed(current) || !HasFailed(chosen)) chosen = current;
  };
  while (IsNotEmptyBlock(text)) {
    TBlock line;
    BlockNextLine(text, line);
    BlockRightTrim(line);
    if (IsEmptyBlock(line)) {
      emptyLine = true;
    } else if (const TDsnField *field = FindDsnField(MessageFields, line)) {
      this->*field->Value = line;
    } else if (const TDsnField *field = FindDsnField(RecipientFields, line)) {
      // Some servers leave out the empty line between recipients, others put one between the fields of one.
      bool repeated = !IsEmptyBlock(current.*field->Value);
      // A filled field that comes again starts a new recipient if an empty line came since the
      // last recipient field, or if it is the final recipient. Otherwise the new value overwrites
      // the old one.
      if (repeated && (emptyLine || field->Value == &TDsn::FinalRecipient)) {
        choose();
        current = TDsn();
      }
      current.*field->Value = line;
      emptyLine = false;
    }
  }
  // No later field closes the last recipient, so it is offered here.
  choose();
  // Copies the recipient fields alone: the message fields were written straight to this object and
  // would be lost in a full assignment.
  for (const TDsnField &field : RecipientFields) this->*field.Value = chosen.*field.Value;
}

void TDsn::ParseAction() {
  // The order must match TDsnAction, whose values index this array. An unknown word leaves daNone.
  constexpr std::string_view actions[] = {"", "delivered", "failed", "delayed", "relayed", "expanded"};
  for (uint8_t action = daDelivered; action <= daExpanded; ++action)
    if (BlockCompareStr(ActionText, actions[action])) Action = static_cast<TDsnAction>(action);
}

void TDsn::ParseRecipient() {
  TBlock address = FinalRecipient, type, name;
  // In "rfc822; address" the type is cut off and the address remains. With another type Recipient
  // stays empty.
  BlockBeforeChar(address, ';', true, type);
  if (BlockCompareStr(type, "rfc822")) ParseBlockEmail(address, Recipient, name);
}

void TDsn::ParseStatus() {
  TBlock rest = StatusText, word;
  BlockFirstWhiteSpace(rest, word);
  // Takes exactly one digit per part: "5.1.1" becomes 511, while "5.1.10" has six bytes and leaves
  // the code 0.
  if (word.Len != 5 || word.Ptr[1] != '.' || word.Ptr[3] != '.') return;
  const char digits[] = {word.Ptr[0], word.Ptr[2], word.Ptr[4]};
  if (IsBlockNumeric(TBlock(digits, 3), false, false)) StatusCode = BlockToInt(TBlock(digits, 3), 0);
}

void TDsn::ParseState() {
  bool virus = BlockContainStr(DiagnosticCode, "virus");
  switch (StatusCode) {
  case 511: State = dsUserUnknown; break;
  case 522: State = dsMailboxFull; break;
  case 270:
  case 571: State = virus ? dsVirus : dsJunk; break;
  case 447: State = dsDelayed; break;
  // The code 5.0.0 gives no reason, so the diagnostic text decides. The first match wins: a text
  // with both "over quota" and "virus" gives dsMailboxFull. Codes without a case leave dsNone.
  case 500:
    if (ContainsAny(DiagnosticCode, {"user unknown", "not listed in", "no such recipient", "user not found",
                                     "mailbox not found", "mailbox unavailable"}))
      State = dsUserUnknown;
    else if (ContainsAny(DiagnosticCode, {"mailbox full", "over quota"})) State = dsMailboxFull;
    else if (virus) State = dsVirus;
    break;
  }
}
