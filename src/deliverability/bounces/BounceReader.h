// Is a received mail an automatic answer, or the report of a mail server that a message couldn't be delivered? And
// to whom couldn't it?
//
//   const TReturnedMailResult result = ReadReturnedMail(bytes);
//   if (result.Bounce && !result.Address.empty()) ...
#pragma once
#include "deliverability/bounces/OwnWords.h"
#include "deliverability/bounces/QuotedMessage.h"
#include <functional>
#include <string>
#include <string_view>
#include <vector>

/// The message must have been read with the profile ReturnedMail. Phrases tell it, and people write them too.
bool CheckAutoReply(const TParsedMsg &msg);
/// True for a report of failed delivery; `address` is then whom it is about, empty when it names nobody.
/// `toAddress`: the mailbox that received the report.
bool CheckBounce(TParsedMsg &msg, std::string &address, std::string_view toAddress);

struct TReturnedMailResult {
  bool AutoReply = false, Bounce = false, Complaint = false;
  bool ByProgram = false; // its header or its form says so; else a person may have written it, whatever it looks like
  std::string Address;    // not checked: it is what the mail says
  std::string Cause;      // see ReportedCause
  /// Of a message that all get at one address a report may tell of several people: the others.
  struct TUnreached {
    std::string Address, Cause;
  };
  std::vector<TUnreached> Others;
  std::string Subject;
  TQuotedMessage Message;                // of a bounce or a complaint
  std::string Sender;                    // of the message that a complaint is about
  std::vector<std::string> MessageIds;   // that it quotes; without a proof among them anybody may have written it
  std::vector<std::string> MessageHosts; // behind each of them, for the company that sent it; empty when it isn't there
  std::vector<std::string> OwnIds;       // the same of the mail itself: it may be a message from here
  bool IsMadeHere = false;               // by the person's own mail program, which needs none
  int64_t ReceivedAt = 0;                // seconds since 1970; 0 when the mail doesn't tell
  // Of a mail that somebody wrote himself, or his mail program for him:
  std::string Writer, WriterName; // his address, and how his mail program calls him
  std::string To;                 // the address that he wrote to
  std::string Words, Beside;      // his own ones, see OwnWords
  std::string LastWords;          // see there
  TForwardedWords Forwarded;
  bool IsAnswer = false;
  bool IsByMachine = false; // he is on holiday, say
};
/// Whether an address is among those that the campaign is sent to.
using TIsRecipient = std::function<bool(std::string_view address)>;
/// Both checks in their order, on a mail as it was received.
TReturnedMailResult ReadReturnedMail(std::string_view mail, const TIsRecipient &isRecipient = {});
