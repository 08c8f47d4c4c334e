#include "deliverability/bounces/ReportedAddress.h"
#include "deliverability/bounces/AnswerCause.h"
#include "deliverability/bounces/ForwardedCopy.h"
#include "deliverability/bounces/MailAddresses.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/regex/RegExpr.h"
#include "shared/Strings.h"
#include <utility>

namespace {

/// Tells the address that failed from those that the report names besides.
class TCandidates {
public:
  TCandidates(const TParsedMsg &msg, std::string_view toAddress)
      : toAddress_(toAddress), sender_(msg.FromBox.Address) {}

  bool MayHaveFailed(const std::string &address) const {
    static const TRegExpr server("(?i)^(postmaster|mailer-daemon|mailerdaemon|mdaemon|maildaemon|abuse|support)@");
    return !address.empty() && !BlockCompareStr(toAddress_, address) && !BlockCompareStr(sender_, address) &&
           !server.Matches(address);
  }
  std::string First(TBlock text) const {
    while (IsNotEmptyBlock(text)) {
      std::string address = NextAddress(text);
      if (MayHaveFailed(address)) return address;
    }
    return {};
  }

private:
  TBlock toAddress_, sender_;
};

TBlock DeliveryStatus(TParsedMsg &msg) {
  for (TBlockPart *part : msg.Mime.Parts)
    if (BlockBeginByStr(part->ContentTypeValue, "message/delivery-status")) return part->DecodeContent();
  return {};
}

/// Fields like "Final-Recipient: rfc822; <a@b.example>", also with other address types, and in plain text.
std::string FromFields(TBlock text) {
  for (const std::string_view name :
       {"final-recipient:", "original-recipient:", "x-actual-recipient:", "recipient address:"}) {
    TBlock rest = text;
    while (IsNotEmptyBlock(rest)) {
      TBlock line;
      MyBlockNextLine(rest, line);
      BlockLeftTrim(line);
      if (!BlockBeginByStr(line, name)) continue;
      std::string address = NextAddress(line);
      if (!address.empty()) return address;
    }
  }
  return {};
}

/// What a server says of itself: the command that was refused, or a notice for programs.
std::string FromCommands(TBlock text) {
  static const TRegExpr commands("(?i)(RCPT TO:|bouncedRecipients)");
  TRegExpr expression(commands.Program());
  if (!expression.ExecInPlace(text)) return {};
  OffsetBlock(text, expression.MatchPos(0) - 1 + expression.MatchLen(0));
  return NextAddress(text);
}

/// The text without the lines that name the sender or the message, whose id looks like an address.
std::string AboutRecipients(TBlock text) {
  static const TRegExpr others("(?i)^[ \t>]*(message-id|from|sender|return-path|reply-to|references|in-reply-to) ?:"),
      sentBy("(?i)(sent by|message from)[ :]*$");
  std::string kept;
  bool namesSender = false; // in the next line that isn't empty
  while (IsNotEmptyBlock(text)) {
    TBlock line;
    MyBlockNextLine(text, line);
    BlockRightTrim(line);
    if (IsEmptyBlock(line)) continue;
    if (!std::exchange(namesSender, sentBy.Matches(line)) && !others.Matches(line))
      kept.append(line.View()).append("\n");
  }
  return kept;
}

/// Servers set the address apart: at the start of a line. "<address>:" is it also when the report went there.
std::string FromLines(TBlock text, const TCandidates &candidates) {
  std::string own;
  while (IsNotEmptyBlock(text)) {
    TBlock line;
    MyBlockNextLine(text, line);
    BlockLeftTrimChars(line, "\t -*<\"'");
    TBlock rest = line;
    std::string address = NextAddress(rest);
    if (address.empty() || !BlockBeginByStr(line, address)) continue;
    if (candidates.MayHaveFailed(address)) return address;
    if (own.empty() && BlockBeginByStr(rest, ">:")) own = std::move(address);
  }
  return own;
}

TBlock ServersWords(TParsedMsg &msg) {
  return TextBeforeCopy(IsNotEmptyBlock(msg.PlainTextBlock) ? msg.PlainTextBlock : msg.BodyText);
}

} // namespace

std::string ReportedAddress(TParsedMsg &msg, std::string_view toAddress) {
  const TCandidates candidates(msg, toAddress);
  const TBlock words = ServersWords(msg);
  std::string address = FromFields(DeliveryStatus(msg));
  TBlock failed;
  if (address.empty() && msg.ReadHeaderField("x-failed-recipients", failed)) address = NextAddress(failed);
  if (address.empty()) address = FromFields(words);
  if (address.empty()) address = FromCommands(words);
  if (!address.empty()) return address;
  const std::string rest = AboutRecipients(words);
  address = FromLines(rest, candidates);
  if (address.empty()) address = candidates.First(rest);
  return address;
}

std::vector<std::string> ReportedRecipients(TParsedMsg &msg) {
  std::vector<std::string> recipients;
  for (const std::string_view name : {"original-recipient:", "final-recipient:"})
    for (TBlock rest = DeliveryStatus(msg); IsNotEmptyBlock(rest);) {
      TBlock line;
      MyBlockNextLine(rest, line);
      BlockLeftTrim(line);
      if (!BlockBeginByStr(line, name)) continue;
      if (std::string address = NextAddress(line); !address.empty()) recipients.push_back(std::move(address));
    }
  return recipients;
}

namespace {

/// A field goes on in lines that begin with a blank.
std::string Unfolded(std::string_view field) {
  std::string line;
  for (const std::string &word : ParseTokens(field, " \t\r\n")) line += (line.empty() ? "" : " ") + word;
  return line;
}

/// The server's answer: in the report's field for it, else its text.
std::string Sentence(TParsedMsg &msg) {
  static const TRegExpr diagnostic("(?i)diagnostic-code:((.*\n[ \t]+)*.*)");
  const TBlock status = DeliveryStatus(msg);
  TRegExpr expression(diagnostic.Program());
  if (expression.ExecInPlace(status)) return Unfolded(expression.Match(1));
  return AboutRecipients(ServersWords(msg));
}

std::string CodeOfReport(TParsedMsg &msg) {
  static const TRegExpr enhanced("[45]\\.[0-9]\\.[0-9][0-9]?[0-9]?"), plain("(^|[^0-9.])([45][0-5][0-9])[ \\-]");
  // "5.0.0" only says that it failed; the server's answer mostly says more.
  for (const TBlock text : {TBlock(msg.Mime.Dsn.StatusText), DeliveryStatus(msg), ServersWords(msg)}) {
    TRegExpr expression(enhanced.Program());
    if (expression.ExecInPlace(text) && expression.Match(0) != "5.0.0") return std::string(expression.Match(0));
  }
  TRegExpr expression(plain.Program());
  for (const TBlock text : {DeliveryStatus(msg), ServersWords(msg)})
    if (expression.ExecInPlace(text)) return std::string(expression.Match(2));
  return msg.Mime.Dsn.StatusText.Str();
}

} // namespace

std::string ReportedCause(TParsedMsg &msg) { return CauseOfAnswer(CodeOfReport(msg), Sentence(msg)); }
