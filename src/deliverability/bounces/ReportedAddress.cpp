/*
 * Finds in a delivery report the address that failed, and why. ReportedAddress asks one source
 * after the other, from the fields for programs down to any address in the server's text, and
 * stops at the first that gives one. ReportedPeople splits the delivery status into a record for
 * each recipient. ReportedCause needs these records: it picks the one that fits the address and
 * draws a code from it or from the text.
 */
#include "deliverability/bounces/ReportedAddress.h"
#include "deliverability/bounces/AnswerCause.h"
#include "deliverability/bounces/ForwardedCopy.h"
#include "deliverability/bounces/MailAddresses.h"
#include "engine/blocks/Block.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/regex/RegExpr.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>
#include <initializer_list>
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
  // Each name is looked for in the whole text before the next one: a Final-Recipient in the last
  // line wins over an Original-Recipient in the first.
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
  // A match leaves its places in the object, so each call makes its own from the compiled program
  // and the shared one stays as it is.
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
    // The exchange stands first because it must run for each line that isn't empty. After "Message
    // from:", which is kept itself, the next line with text is dropped, whatever it holds.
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
  // Up to here an address is taken as the field or command gives it. Running text also names the
  // sender, the receiver and message ids, so these lines are dropped first and the candidates
  // check what is left.
  const std::string rest = AboutRecipients(words);
  address = FromLines(rest, candidates);
  if (address.empty()) address = candidates.First(rest);
  return address;
}

namespace {

/// A field goes on in lines that begin with a blank.
std::vector<std::string> UnfoldedLines(TBlock text) {
  std::vector<std::string> lines;
  while (IsNotEmptyBlock(text)) {
    TBlock part;
    MyBlockNextLine(text, part);
    const std::string line = part.Str();
    // An empty line can't be continued and stays in the list, because ReportedPeople takes it for
    // the end of a recipient.
    const bool goesOn = !lines.empty() && !lines.back().empty() && (line.starts_with(' ') || line.starts_with('\t'));
    if (goesOn) lines.back() += " " + Trim(line);
    else lines.push_back(Trim(line));
  }
  return lines;
}

/// "5.0.0" only says that it failed; the next text mostly says more.
std::string CodeIn(std::initializer_list<TBlock> texts) {
  // Detailed codes are looked for in all texts before a plain one in any: "550 5.1.1 unknown"
  // gives "5.1.1", "smtp; 550 unknown" gives "550".
  static const TRegExpr enhanced("[45]\\.[0-9]\\.[0-9][0-9]?[0-9]?"), plain("(^|[^0-9.])([45][0-5][0-9])[ \\-]");
  TRegExpr detailed(enhanced.Program()), expression(plain.Program());
  for (const TBlock text : texts)
    if (detailed.ExecInPlace(text) && detailed.Match(0) != "5.0.0") return std::string(detailed.Match(0));
  for (const TBlock text : texts)
    if (expression.ExecInPlace(text)) return std::string(expression.Match(2));
  return "";
}

/// The one whose fields tell of the address.
TReportedPerson FindReported(const TReportedPeople &people, const std::string &address) {
  // Where the mail went is compared for all people before where it was sent. Without a match the
  // first who failed stands in, or else an empty record.
  for (const auto known : {&TReportedPerson::Final, &TReportedPerson::Original})
    for (const TReportedPerson &person : people)
      if (person.HasFailed && EqualNoCase(person.*known, address)) return person;
  const auto failed = std::ranges::find_if(people, &TReportedPerson::HasFailed);
  return failed == people.end() ? TReportedPerson() : *failed;
}

/// Servers mostly repeat the address that they know nothing of.
bool NamesOnlyOthers(const std::string &answer, const std::string &address) {
  const std::vector<std::string> named = GetEmails(answer);
  return !named.empty() &&
         std::ranges::none_of(named, [&](const std::string &other) { return EqualNoCase(other, address); });
}

} // namespace

TReportedPeople ReportedPeople(TParsedMsg &msg) {
  constexpr size_t most = 100; // anybody may write a report
  TReportedPeople people;
  bool isNext = true;
  for (const std::string &line : UnfoldedLines(DeliveryStatus(msg))) {
    const size_t colon = std::min(line.find(':'), line.size());
    const std::string name = LowerText(line.substr(0, colon)),
                      value = Trim(line.substr(std::min(colon + 1, line.size())));
    const bool isOriginal = name == "original-recipient", isFinal = name == "final-recipient";
    // Some servers leave out the empty line between recipients, others put one between the fields of one.
    isNext |= line.empty() || (isFinal && !people.empty() && !people.back().Final.empty());
    if (isNext && (isOriginal || isFinal)) {
      // Leaving the loop, and not just skipping the line, keeps the fields of further recipients
      // out of the last record.
      if (people.size() == most) break;
      people.emplace_back();
      isNext = false;
    }
    if (people.empty()) continue;
    TReportedPerson &person = people.back();
    TBlock address(value);
    if (isOriginal) person.Original = NextAddress(address);
    if (isFinal || name == "x-actual-recipient") person.Final = NextAddress(address);
    // Without this field the person counts as failed, which is the default; "delayed" or "relayed"
    // clears it.
    if (name == "action") person.HasFailed = EqualNoCase(value, "failed");
    if (name == "status") person.Status = value;
    if (name == "diagnostic-code") person.Answer = value;
  }
  return people;
}

std::string ReportedCause(TParsedMsg &msg, const TReportedPeople &people, const std::string &address) {
  const TReportedPerson person = FindReported(people, address);
  const TBlock words = ServersWords(msg);
  std::string code = CodeIn({TBlock(person.Status), TBlock(person.Answer), words});
  // CodeIn passes over "5.0.0"; when it finds nothing better, the status is still used as it
  // stands.
  if (code.empty()) code = person.Status;
  const std::string cause = CauseOfAnswer(code, person.Answer.empty() ? AboutRecipients(words) : person.Answer);
  if (!SaysNobodyIsThere(cause)) return cause;
  const std::string named = people.empty() ? ReportedAddress(msg, AddressOfField(msg.ToBlock)) : person.Final;
  return EqualNoCase(named, address) && !NamesOnlyOthers(person.Answer, address) ? cause : AmbiguousAddress;
}
