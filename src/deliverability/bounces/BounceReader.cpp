/*
 * Sorts a mail that came back into read receipt, complaint, automatic reply, bounce or somebody's
 * own words, and for a bounce finds who wasn't reached and why. ReadReturnedMail parses the mail
 * once and asks in turn; a receipt, a complaint or an automatic reply ends the reading.
 * CheckBounce lets FindReport weigh the signs and then tries several sources for the address, one
 * after another. FindUnreached and HasArrived compare that address with the people named in the
 * report, which can put others in its place or show that the mail arrived after all.
 */
#include "deliverability/bounces/BounceReader.h"
#include "deliverability/bounces/ForwardedCopy.h"
#include "deliverability/bounces/MailAddresses.h"
#include "deliverability/bounces/OwnWords.h"
#include "deliverability/bounces/ReportedAddress.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/regex/RegExpr.h"
#include "shared/Charsets.h"
#include "shared/MessageProofs.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include <algorithm>
#include <memory>
#include <span>

namespace {

// Patterns are matched with Windows-1252, as the parser gives texts.

constexpr std::string_view Responder = "(?i)auto([ |\\-]*|ma(tic|ted))[ |\\-]*respon(se|der)";

const TRegExpr AutoReplySubjects[] = {TRegExpr("(?i)Autoreply"), TRegExpr("(?i)Automatic response")};
const TRegExpr AutoReplyBodies[] = {TRegExpr("(?i)automatic reply"),
                                    TRegExpr("(?i)automatically generated response"),
                                    TRegExpr("(?i)out of the office"),
                                    TRegExpr("(?i)your e-mail has been received"),
                                    TRegExpr("(?i)we will send you a reply soon"),
                                    TRegExpr("(?i)will be in touch shortly"),
                                    TRegExpr("(?i)thanks for contacting"),
                                    TRegExpr("(?i)automatic mail server"),
                                    TRegExpr("(?i)THIS IS A CONFIRMATION"),
                                    TRegExpr(Responder)};
const TRegExpr AutoReplySender(Responder);

const TRegExpr BounceHeaders[] = {TRegExpr("(?i)autoresponder"), TRegExpr("(?i)Hi. This is the qmail-send program at")};
/// Not "noreply": newsletters come from there.
const TRegExpr BounceSender("(?i)^(post_?master|mailer-daemon|mdaemon|maildaemon|postoffice)@");
// Whether an expression holds a colon has a meaning, see IsBounceSubject. A group written "(?:"
// would count as one, so plain groups are used.
const TRegExpr BounceSubjects[] = {TRegExpr("(?i)Returned mail"),
                                   TRegExpr("(?i)Returned mail:"),
                                   TRegExpr("(?i)Mail delivery failed"),
                                   TRegExpr("(?i)Mail System Error"),
                                   TRegExpr("(?i)Undelivered Mail Returned to Sender"),
                                   TRegExpr("(?i)Warning: could not send"),
                                   TRegExpr("(?i)Delivering Errors"),
                                   TRegExpr("(?i)Undeliverable"),
                                   TRegExpr("(?i)no user"),
                                   TRegExpr("(?i)failure notice"),
                                   TRegExpr("(?i)Mail delivery failure"),
                                   TRegExpr("(?i)Undelivered mail"),
                                   TRegExpr("(?i)Non-delivery notification"),
                                   TRegExpr("(?i)Unable to deliver your message"),
                                   TRegExpr("(?i)Delivery (\\w|\\s)*(Notification|failure)"),
                                   TRegExpr("(?i)mail delivery to <.*> failed"),
                                   TRegExpr("(?i)Message Delivery Failure"),
                                   TRegExpr("(?i)Mail delivery error"),
                                   TRegExpr("(?i)Posting Error"),
                                   TRegExpr(" e-mail address is no longer valid!"),
                                   TRegExpr("(?i)Your message could not be delivered"),
                                   TRegExpr("(?i)Nous n'avons pas pu delivrer votre message")};

/// What servers say, whatever their own words are.
const TRegExpr
    FailureWords("(?i)(not (be )?deliver|unable to deliver|undeliver|deliver[a-z]* [a-z ]*fail|"
                 "(user|recipient|address|mailbox) (is )?(unknown|rejected|not found|full)|"
                 "unknown (user|recipient|address)|no such (user|recipient)|permanent error|"
                 "notificationType[\\\\\" :]+Bounce|[^0-9.][45][0-5][0-9][ \\-][a-z0-9#<]|[45]\\.[0-9]\\.[0-9])");

bool MatchesAny(std::span<const TRegExpr> patterns, TBlock text) {
  return std::any_of(patterns.begin(), patterns.end(),
                     [text](const TRegExpr &pattern) { return pattern.Matches(text); });
}

bool HasColon(std::string_view text) { return text.find(':') != std::string_view::npos; }

/// "Undeliverable: Hello" may be anybody's answer, "Returned mail: ..." is a server's.
bool IsBounceSubject(const std::string &subject) {
  // A pattern without a colon takes only subjects without one; a pattern with its own isn't held
  // to that. "Returned mail: see transcript" fails the first pattern for its colon and passes the
  // second; "Undeliverable" passes, "Re: Undeliverable" doesn't.
  return std::any_of(std::begin(BounceSubjects), std::end(BounceSubjects), [&subject](const TRegExpr &pattern) {
    return pattern.Matches(subject) && (HasColon(pattern.Expression()) || !HasColon(subject));
  });
}

bool HasPart(const TParsedMsg &msg, std::string_view type) {
  return std::any_of(msg.Mime.Parts.begin(), msg.Mime.Parts.end(),
                     [type](const TBlockPart *part) { return BlockCompareStr(part->MimeType, type); });
}

/// A report on a message that arrived or still may, or a complaint of somebody who received it.
bool ReportsArrival(const TParsedMsg &msg) {
  const TDsn &report = msg.Mime.Dsn;
  return report.Action == daDelivered || report.Action == daDelayed || report.Action == daRelayed ||
         report.Action == daExpanded || BlockCompareStr(report.ActionText, "deliverable") ||
         HasPart(msg, "message/feedback-report");
}

bool HasField(TParsedMsg &msg, std::string_view name) {
  TBlock value;
  return msg.ReadHeaderField(name, value);
}

/// Newsletters come from there too, and shops write that a parcel couldn't be delivered; only a server adds the mail.
bool IsReportOfNobody(const TParsedMsg &msg) {
  static const TRegExpr nobody("(?i)no[_-]?reply");
  return nobody.Matches(msg.FromBlock) &&
         (HasPart(msg, "message/rfc822") || BlockContainStr(msg.BodyText, "bouncedRecipients")) &&
         FailureWords.Matches(msg.BodyText);
}

bool IsMailerDaemon(const TParsedMsg &msg) {
  // The last choice is the empty sender "<>", known from delivery reports, which nobody is meant
  // to answer.
  static const TRegExpr server("(?i)(mailer[- ]?daemon|mail.?delivery.?(sub)?system|^ *<> *$)");
  return server.Matches(msg.FromBlock);
}

/// A service that answers for others from one address, which the installation names.
bool IsAnsweringService(TBlock from) {
  // An empty setting must not count, or it could equal a From field without an address.
  const std::optional<std::string> sender = FindServiceAddress("~autoreplysender");
  return sender && !sender->empty() && EqualNoCase(AddressOfField(from), *sender);
}

/// The program that wrote the mail says so.
bool IsByProgram(TParsedMsg &msg) {
  TBlock submitted;
  return msg.Mime.Has(bpReport) || IsMailerDaemon(msg) || IsReportOfNobody(msg) || IsAnsweringService(msg.FromBlock) ||
         HasField(msg, "x-failed-recipients") ||
         (msg.ReadHeaderField("auto-submitted", submitted) && BlockBeginByStr(submitted, "auto-replied"));
}

/// Nobody has written it just now.
bool IsByMachine(TParsedMsg &msg) {
  TBlock submitted;
  return IsByProgram(msg) || HasField(msg, "x-auto-response-suppress") || HasField(msg, "x-autoreply") ||
         (msg.ReadHeaderField("auto-submitted", submitted) && BlockBeginByStr(submitted, "auto-"));
}

/// Mail programs of people name the mail that is answered.
bool IsAnswerOfPerson(TParsedMsg &msg) {
  // Automatic replies and reports may name the answered mail as well, so these fields count only
  // when no program shows itself.
  return (HasField(msg, "in-reply-to") || HasField(msg, "references")) && !IsByProgram(msg);
}

/// How sure it is that a mail reports a failed delivery.
enum class TReport { None, Likely, Certain };

TReport FindReport(TParsedMsg &msg) {
  // Stands first because a notice of delay or arrival may also have a report part or come from a
  // mailer daemon, and the lines below would then take it for a failure.
  if (ReportsArrival(msg)) return TReport::None;
  if (msg.Mime.Has(bpReport) || IsReportOfNobody(msg)) return TReport::Certain;
  if (IsAnswerOfPerson(msg)) return TReport::None; // small companies write from "postmaster" too, and about users
  // From here on sender, subject and header fields raise the question, and what follows decides
  // how sure it is. One of the three is needed, so words of failure in the body alone don't make a
  // bounce.
  const bool sender = IsMailerDaemon(msg) || BounceSender.Matches(msg.FromBox.Address);
  const auto tells = [](TBlock field) { return MatchesAny(BounceHeaders, field); };
  if (!sender && !IsBounceSubject(msg.SubjectText) &&
      std::none_of(msg.Mime.Fields.begin(), msg.Mime.Fields.end(), tells))
    return TReport::None;
  // Once the sender is a server, the subject needn't pass the rule about colons: "Mail delivery
  // failed: returning message" from a postmaster is certain. Likely instead of Certain costs only
  // the look at ReportedAddress in CheckBounce; the mail is still a bounce.
  const bool certain = IsMailerDaemon(msg) || (sender && MatchesAny(BounceSubjects, msg.SubjectText)) ||
                       HasField(msg, "x-failed-recipients") || FailureWords.Matches(msg.BodyText);
  return certain ? TReport::Certain : TReport::Likely;
}

/// The text behind the phrase, empty when it isn't there.
TBlock After(TBlock text, std::string_view phrase) {
  const size_t pos = text.View().find(phrase);
  return pos == std::string_view::npos ? TBlock() : TBlock(text.View().substr(pos + phrase.size()));
}

std::string FirstLine(TBlock text) {
  TrimLineStart(text);
  TBlock line(text.View().substr(0, text.View().find_first_of("\r\n")));
  return BlockTrim(line).Str();
}

/// Phrases of servers that name the address in the next line. The last one that is found decides.
void ReadPhrases(TBlock text, std::string &address) {
  static const TRegExpr mailError("(?i)Erreur de messagerie"), from("(?i)from:"),
      someNotReached("(?i)Your message did not reach some or all of the intended recipients.");
  // Leaves the address alone when the phrase is missing, so that an earlier find stays.
  const auto lineAfter = [&](std::string_view phrase) {
    const TBlock rest = After(text, phrase);
    if (IsNotEmptyBlock(rest)) address = FirstLine(rest);
  };
  if (mailError.Matches(text) && from.Matches(text)) address = FirstLine(After(text, "from:"));
  lineAfter("your mail could not be delivered to the following address(es):");
  if (someNotReached.Matches(text)) lineAfter("The following recipient(s) could not be reached:");
  lineAfter("The address to which the message has not yet been delivered is:");

  TBlock rest = After(text, "Your mail to the following recipients could not be delivered because they are not "
                            "accepting mail from ");
  if (IsNotEmptyBlock(rest)) {
    // The rest of the sentence and further lines are skipped up to an empty one, behind which the
    // address stands. The variable begins as a copy of the rest only to let the loop start.
    TBlock line = rest;
    while (IsNotEmptyBlock(rest) && IsNotEmptyBlock(line)) MyBlockNextLine(rest, line);
    address = FirstLine(rest);
  }
  // \xE9 is the accented e of Windows-1252. The blank behind it also ends the escape, which would
  // swallow a hexadecimal digit.
  rest = After(text, "Je voudrais vous informer que mon adresse e-mail a chang\xE9 de ");
  if (IsNotEmptyBlock(rest)) {
    address = FirstLine(rest);
    // The sentence may go on behind the address; without a blank the whole line stays.
    address.resize(std::min(address.find(' '), address.size()));
  }
}

} // namespace

bool CheckAutoReply(const TParsedMsg &msg) {
  if (AutoReplySender.Matches(msg.FromBlock) || IsAnsweringService(msg.FromBlock)) return true;
  // A subject that matches decides alone, also against: "Re: Autoreply" has a colon, so it is no
  // automatic reply, and the body isn't looked at.
  if (MatchesAny(AutoReplySubjects, msg.SubjectText)) return !HasColon(msg.SubjectText);
  return MatchesAny(AutoReplyBodies, msg.BodyText);
}

// The address stays untouched when the mail is no bounce. When it is one, the address may still be
// empty, if no source names any.
bool CheckBounce(TParsedMsg &msg, std::string &address, std::string_view toAddress) {
  const TReport report = FindReport(msg);
  if (report == TReport::None) return false;
  const std::string reported = report == TReport::Certain ? ReportedAddress(msg, toAddress) : std::string();
  const TForwardedSearch search{std::string(toAddress), msg.Mime.Dsn.Recipient.Str(), reported};
  std::string candidate;
  // The phrases are a substitute for a copy that wasn't recognized. What either finds is reduced
  // to the address within it, and if none is left the recipient of the delivery report comes next,
  // then the reported one.
  if (!CheckForwardedBounce(msg, candidate, search)) ReadPhrases(msg.PlainTextBlock, candidate);
  candidate = AddressWithin(candidate);
  if (candidate.empty()) candidate = search.DsnRecipient;
  if (candidate.empty()) candidate = reported;
  address = candidate;
  return true;
}

/// Messages may all be written to one address, with their recipients in the envelope alone: the copy names that address,
/// which may have got a test, and the report whom it couldn't reach.
static std::vector<std::string> FindUnreached(const TReportedPeople &people, const TIsRecipient &isRecipient,
                                              const std::string &address) {
  const auto isAbout = [&](const TReportedPerson &person) {
    return EqualNoCase(person.Original, address) || EqualNoCase(person.Final, address);
  };
  // The people are only looked through when the report names the address nowhere. Each failed one
  // whom isRecipient knows is added once, by the original address if that is known, else by the
  // final one. Without isRecipient nobody is added.
  std::vector<std::string> unreached;
  if (isRecipient && std::ranges::none_of(people, isAbout))
    for (const TReportedPerson &person : people)
      for (const std::string &known : {person.Original, person.Final})
        if (person.HasFailed && !known.empty() && isRecipient(known)) {
          unreached.push_back(known);
          break;
        }
  // Never empty, so that ReadReturnedMail may take the first entry without asking.
  return unreached.empty() ? std::vector{address} : unreached;
}

/// Where mail to an address goes on to several people, one of them may have left.
static bool HasArrived(const TReportedPeople &people, const std::string &address) {
  const auto hasFailed = [&](bool failed) {
    return std::ranges::any_of(people, [&](const TReportedPerson &person) {
      return person.HasFailed == failed && EqualNoCase(person.Final, address);
    });
  };
  // Both are asked because an address may be listed several times: delivered once and failed once
  // still counts as failed, delivered alone as arrived.
  return hasFailed(false) && !hasFailed(true);
}

TReturnedMailResult ReadReturnedMail(std::string_view mail, const TIsRecipient &isRecipient) {
  const auto msg = std::make_unique<TParsedMsg>(nullptr, ReturnedMail);
  msg->LoadFromBlock(mail, true);
  TReturnedMailResult result;
  result.Subject = msg->SubjectText;
  result.ReceivedAt = msg->RcvdDate.UtcTime;
  result.ByProgram = IsByProgram(*msg);
  if (HasPart(*msg, "message/disposition-notification")) { // somebody has read it, or deleted it
    result.ByProgram = result.AutoReply = true;
    return result;
  }
  if (const TComplaint complaint = ReadComplaint(*msg); complaint.Found) {
    result.Complaint = true;
    result.Address = complaint.Address;
    result.Sender = complaint.Sender;
    result.Message = FindQuotedMessage(*msg, mail);
    result.MessageIds = FindMessageIds(*msg, mail);
    return result;
  }
  // The fields filled here are for mail that somebody may have written. They stay filled when it
  // turns out to be an automatic reply or a bounce after all.
  if (!msg->Mime.Has(bpReport) && !IsMailerDaemon(*msg)) {
    result.Writer = msg->FromBox.Address.Str();
    result.WriterName = DecodeMixed(msg->FromBox.Name.View());
    result.To = AddressOfField(msg->ToBlock);
    TOwnWords own = OwnWords(*msg);
    result.Words = std::move(own.Words);
    result.Beside = std::move(own.Beside);
    result.LastWords = LastWords(*msg);
    result.Forwarded = ForwardedWords(*msg);
    result.IsAnswer = IsAnswerOfPerson(*msg);
    result.IsByMachine = IsByMachine(*msg);
    result.MessageIds = FindMessageIds(*msg, mail);
    constexpr size_t few = 20; // who has collected many has guessed
    // MessageHosts gets either one entry for each id, in the same order, or none: 20 ids are
    // looked up, 21 are not.
    if (result.MessageIds.size() <= few)
      for (const std::string &id : result.MessageIds) result.MessageHosts.push_back(HostBehind(id, mail));
    if (TBlock id; msg->ReadHeaderField("message-id", id)) result.OwnIds = QuotedMessageIds(id.View());
  }
  // Servers call their reports "automatic replies" as well.
  result.AutoReply = !msg->Mime.Has(bpReport) && !IsMailerDaemon(*msg) && CheckAutoReply(*msg);
  // Returns before CheckBounce, so AutoReply and Bounce are never both set.
  if (result.AutoReply) return result;
  const TReportedPeople people = ReportedPeople(*msg);
  // The order matters: CheckBounce fills the address, which HasArrived then compares. If the mail
  // arrived after all, Bounce is false although the address was filled.
  result.Bounce =
      CheckBounce(*msg, result.Address, AddressOfField(msg->ToBlock)) && !HasArrived(people, result.Address);
  if (!result.Bounce) return result;
  for (const std::string &address : FindUnreached(people, isRecipient, result.Address))
    result.Others.push_back({address, ReportedCause(*msg, people, address)});
  // The first of the unreached becomes the main address with its cause, the rest stay in Others.
  // It is copied before it is erased.
  result.Address = result.Others.front().Address;
  result.Cause = result.Others.front().Cause;
  result.Others.erase(result.Others.begin());
  result.Message = FindQuotedMessage(*msg, mail);
  result.MessageIds = FindMessageIds(*msg, mail);
  return result;
}
