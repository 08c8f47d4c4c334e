// What a mail server reports about one recipient: the fields of a "message/delivery-status" part, reduced to
// one state. A report on several recipients gives the last one whose delivery failed, else the last.
#pragma once
#include "engine/blocks/Block.h"
#include <string_view>

enum TDsnState : uint8_t { dsNone, dsUserUnknown, dsMailboxFull, dsVirus, dsJunk, dsDelayed };
enum TDsnAction : uint8_t { daNone, daDelivered, daFailed, daDelayed, daRelayed, daExpanded };

inline constexpr std::string_view DsnStateNames[] = {"",           "User unknown", "Mailbox full", "Virus detected",
                                                     "Junk email", "Delayed"};

class TDsn {
public:
  TDsnState State = dsNone;
  TBlock ReportingMta, ArrivalDate, FinalRecipient, ActionText, StatusText, DiagnosticCode;
  TDsnAction Action = daNone;
  TBlock Recipient;       // the address of FinalRecipient
  int32_t StatusCode = 0; // 511 for "5.1.1"

  void Clear() { *this = TDsn(); }
  void SetContent(TBlock text);

private:
  void ReadFields(TBlock text);
  void ParseAction();
  void ParseRecipient();
  void ParseStatus();
  void ParseState();
};
