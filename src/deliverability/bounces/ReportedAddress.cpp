#include "deliverability/bounces/ReportedAddress.h"
#include "deliverability/bounces/ForwardedCopy.h"
#include "deliverability/bounces/MailAddresses.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/regex/RegExpr.h"

namespace {

/// Takes more signs than GetEmails: servers write addresses as they are.
std::string NextAddress(TBlock &text) {
  static const TRegExpr address(
      "(?i)[^\\s<>()\\[\\]:;,\"'@\\\\][^\\s<>()\\[\\]:;,\"@\\\\]*@[a-z0-9_.\\-]+\\.[a-z][a-z0-9\\-]+");
  TRegExpr expression(address.Program());
  if (!expression.ExecInPlace(text)) {
    text = TBlock();
    return {};
  }
  const std::string found(expression.Match(0));
  OffsetBlock(text, expression.MatchPos(0) - 1 + expression.MatchLen(0));
  return found;
}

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
  for (const std::string_view name : {"final-recipient:", "original-recipient:", "x-actual-recipient:"}) {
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
  if (address.empty()) address = FromLines(words, candidates);
  if (address.empty()) address = candidates.First(words);
  return address;
}

std::string ReportedCause(TParsedMsg &msg) {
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
