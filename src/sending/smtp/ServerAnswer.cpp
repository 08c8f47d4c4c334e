/*
 * Turns one reply of an SMTP server into an AnswerMeaning and answers questions about it: whom it
 * concerns, whether another try helps, where it is mended and which text is shown. The constructor
 * calls Read once; the other methods go by the stored meaning and, where that isn't enough, look
 * at the reply again. Read weighs three things: the number at the start, the word tables searched
 * by Find, and the step that was answered, since the same words mean another thing after the
 * sender than after a recipient. Replies to a login take a path and a table of their own.
 */
#include "sending/smtp/ServerAnswer.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>
#include <initializer_list>
#include <span>
#include <vector>

namespace {

using enum AnswerMeaning;

// Words must be in lower case, because TSaid lowers the reply before they are compared. An entry
// that begins with a dot is compared with the extended code, the others are searched in the text.
struct TWords {
  AnswerMeaning meaning;
  std::initializer_list<std::string_view> words; // or ".1.1", for the extended codes 4.1.1 and 5.1.1
};

/// The first that fits counts: who refuses the sender may do so for each recipient, and a blocked network is often called
/// an unavailable service.
const TWords KnownWords[] = {
    {Quota,
     {"submission quota", "sending quota", "sending limit", "daily quota", // some with the code of a full mailbox
      "versandkontingent", "sendekontingent", "versandlimit", "tageslimit", "zu viele nachrichten", "zu viele mails",
      "quota d'envoi", "limite d'envoi", "trop de messages", "cuota de env", "límite de env", "limite de env",
      "demasiados mensajes"}},
    {AnswerMeaning::Sender,
     {".1.7", ".1.8", ".7.60", "sender address", "send as this sender", "not owned by user", "from address",
      "sender verify", "sender domain", "invalid sender", "sender rejected", "sender not", "sender is not"}},
    {Mailbox,
     {".1.1",
      ".1.2",
      ".1.3",
      ".1.6",
      ".1.10",
      ".2.1",
      ".2.2",
      "greylist",
      "graylist",
      "mailbox full",
      "mailbox is full",
      "over quota",
      "mailbox quota",
      "user unknown",
      "unknown user",
      "no such",
      "no mailbox",
      "mailbox unavailable",
      "mailbox not found",
      "does not exist",
      "unknown recipient",
      "recipient unknown",
      "recipient not found",
      "undeliverable address",
      "invalid recipient"}},
    {Quota,
     {".4.5", "rate limit", "ratelimit", "sending limit", "quota exceeded", "limit exceeded", "exceeded the",
      "exceeded your", "too many messages", "too many emails", "too many mails", "too many recipients", "too much mail",
      "throttl"}},
    {Busy, {"too many connections", "too many concurrent", "maintenance"}},
    {NeedsLogin, {"client host rejected: access denied", "client was not authenticated"}},
    {Blocked,
     {"spamhaus", "blocklist", "blacklist", "block list", "black list", "blocked using", "dnsbl", " rbl", "reputation",
      "dynamic ip", "client host", "your ip", "ip address", "your network"}},
    {TooLarge, {".3.4", ".2.3", "message size", "too large", "too big", "size limit"}},
    {WrongPort, {".7.10", ".7.11", "starttls", "encryption required", "must use tls"}},
    {NeedsLogin, {"relay", "authentication", "authenticate", "log in first"}},
    {Content, {".7.28", "spam", "virus", "malware", "content", "security issue"}},
    {Busy,
     {".3.0", ".3.1", ".3.2", ".3.5", "unavailable", "not available", "insufficient system storage", "shutting down",
      "busy", "overload"}},
};

// Only for replies to a login. With KnownWords, "535 5.7.8 Authentication failed" would become
// NeedsLogin by the word "authentication"; here no row fits and the number makes it BadLogin.
const TWords LoginWords[] = {
    {AppPassword,
     {".7.139", "application-specific", "app password", "app-specific", "smtpclientauthentication",
      "authorization code", "web browser", "web login"}},
    {WrongPort, {".7.10", ".7.11", "starttls", "encryption required"}},
};

/// The words of the reply without addresses, whose names say nothing, and its extended code without the class.
struct TSaid {
  // "550 5.1.1 User unknown" gives the code ".1.1" and the words "550 5.1.1 user unknown". The
  // extended code is looked for only in second place; without one there, code stays empty and the
  // words must do.
  explicit TSaid(std::string_view reply) {
    const std::vector<std::string> all = ParseTokens(LowerText(reply), " ");
    if (all.size() > 1 && all[1].size() > 4 && (all[1][0] == '4' || all[1][0] == '5') && IsNumeric(all[1]))
      code = all[1].substr(1);
    for (const std::string &word : all)
      if (word.find('@') == std::string::npos) words += (words.empty() ? "" : " ") + word;
  }
  // A code has to match as a whole, so ".1.1" doesn't fit ".1.10". Words may match inside longer
  // ones, which is how "throttl" finds "throttled". An empty entry isn't allowed, as its first
  // character is read.
  bool Has(std::string_view known) const {
    return known[0] == '.' ? code == known : words.find(known) != std::string::npos;
  }
  std::string words, code;
};

// Goes row by row, not by where a word stands in the reply, so the order of the table decides.
// "452 4.2.2 Daily quota exceeded" is Quota by the first row, although ".2.2" stands in the
// Mailbox row further down.
AnswerMeaning Find(std::string_view reply, std::span<const TWords> known) {
  const TSaid said(reply);
  for (const TWords &row : known)
    if (std::ranges::any_of(row.words, [&](std::string_view words) { return said.Has(words); })) return row.meaning;
  return Unclear;
}

/// Of a server for those who fetch mail, or for something else.
bool IsOtherGreeting(std::string_view reply) {
  return std::ranges::any_of(std::initializer_list<std::string_view>{"+OK", "* OK", "HTTP/", "SSH-"},
                             [&](std::string_view greeting) { return reply.starts_with(greeting); });
}

// Never gives Unclear: what has neither a known word nor a fitting number ends as BadLogin. The
// words come before the number, so a 5xx that asks for an app password isn't taken for a wrong
// one.
AnswerMeaning ReadLoginAnswer(std::string_view reply) {
  const int code = ReplyCode(reply);
  if (const AnswerMeaning found = Find(reply, LoginWords); found != Unclear) return found;
  if (code / 100 == 4) return Busy;
  // 500 to 504 say that the command or its parameter isn't known or supported, so 502 is NoLogin
  // while 535 is BadLogin.
  return code >= 500 && code <= 504 ? NoLogin : BadLogin;
}

// From the surest sign to the weakest: words and extended code first, then the class of the
// number, and last the two single numbers that say enough alone. Mailbox is held back until the
// step is known, because only after a recipient or the message is it about the person written to.
AnswerMeaning Read(std::string_view reply, AnswerTo step) {
  const int code = ReplyCode(reply);
  const bool isLater = code / 100 == 4;
  if (step == AnswerTo::Login) return ReadLoginAnswer(reply);
  // Without a number the words aren't searched at all. Only at connecting does the text tell
  // something: "SSH-2.0" there means that another service listens on the port.
  if (code <= 0) return step == AnswerTo::Connecting && IsOtherGreeting(reply) ? WrongPort : Unclear;
  const AnswerMeaning found = Find(reply, KnownWords);
  if (step == AnswerTo::Recipient || step == AnswerTo::Message) {
    if (found == Content && step == AnswerTo::Recipient) return Blocked; // it hasn't seen any yet
    if (found != Unclear && found != Mailbox) return found;
    // "450 4.2.0 Greylisted" is found as Mailbox but becomes NotNow here, so this has to come
    // before the next line. 421 is left out because with it the server closes the whole
    // connection; unless its words name a mailbox, it ends as Busy.
    if (isLater && code != 421) return NotNow;
    if (found == Mailbox) return Mailbox;
  } else if (found != Unclear && found != Mailbox) {
    return found;
  } else if (step == AnswerTo::Sender && (found == Mailbox || code == 553)) {
    // After the sender's address, "no such user" speaks of the sender and not of a recipient.
    return AnswerMeaning::Sender;
  }
  if (isLater) return Busy;
  // Reached only when no words helped and the reply isn't a 4xx. "552 5.2.2 Mailbox full" for a
  // recipient has left as Mailbox before.
  return code == 530 ? NeedsLogin : code == 552 ? TooLarge : Unclear;
}

} // namespace

// The number must fill all three first characters: "55" and "5a0" give -1, and so does "-12",
// which parses but is below 100. What follows isn't looked at, so "250-SIZE" gives 250.
int ReplyCode(std::string_view line) {
  int code = -1;
  const bool hasCode = line.size() >= 3 && std::from_chars(line.data(), line.data() + 3, code).ptr == line.data() + 3;
  return hasCode && code >= 100 ? code : -1;
}

// Read gets reply_, not the parameter, so reply_ has to stay declared before meaning_.
TServerAnswer::TServerAnswer(std::string_view reply, AnswerTo step)
    : reply_(reply), step_(step), meaning_(Read(reply_, step)) {}

bool TServerAnswer::MayBeOfProvider() const {
  return meaning_ == Unclear || meaning_ == Blocked || meaning_ == TooLarge || meaning_ == Content;
}

// "550 5.1.1 User unknown" passes, "552 5.2.2 Mailbox full" doesn't: that mailbox exists. Of the
// 4xx replies only a 421 can still mean Mailbox, and IsLater keeps it out.
bool TServerAnswer::HasNoMailbox() const {
  const TSaid said(reply_);
  const auto passes = [&](std::string_view words) { return said.Has(words); };
  return meaning_ == Mailbox && !IsLater() &&
         std::ranges::none_of(std::initializer_list<std::string_view>{".2.2", "greylist", "graylist", "full", "quota"},
                              passes);
}

// TSaid has cut off the class, so it is put back from the first digit of the reply: "550" and
// ".1.1" give "5.1.1". An empty reply gives an empty code.
std::string TServerAnswer::Code() const {
  const std::string extended = TSaid(reply_).code;
  return extended.empty() ? reply_.substr(0, 3) : reply_[0] + extended;
}

// A wrong port counts even without a 5xx, since the greeting of another service has no number.
// Unclear isn't about everybody and so is never final.
bool TServerAnswer::IsFinal() const { return IsAboutAll() && (ReplyCode(reply_) / 100 == 5 || meaning_ == WrongPort); }

// Unclear, Mailbox, NotNow, Quota and Busy lead nowhere, as waiting or another address helps
// there. NeedsLogin after a login that worked means that this server won't pass on the mail, so it
// points to the server.
MendAt TServerAnswer::Place(bool hasLogin) const {
  switch (meaning_) {
  case NeedsLogin: return hasLogin ? MendAt::Server : MendAt::Login;
  case BadLogin:
  case AppPassword:
  case NoLogin: return MendAt::Login;
  case WrongPort: return MendAt::Port;
  case Blocked: return MendAt::Server;
  case AnswerMeaning::Sender: return MendAt::Sender;
  case TooLarge:
  case Content: return MendAt::Message;
  default: return MendAt::Nowhere;
  }
}

std::string TServerAnswer::Text(bool hasLogin) const {
  const auto key = [&]() -> const char * {
    switch (meaning_) {
    case NotNow: return "qsSmtpPutsOffAll";
    case NeedsLogin: return hasLogin ? "qsAnswerNoRelay" : "qsAnswerNeedsLogin";
    case BadLogin: return "qsSmtpAuthError";
    case AppPassword: return "qsAnswerAppPassword";
    case NoLogin: return "qsAnswerNoLogin";
    case WrongPort: return "qsAnswerWrongPort";
    case AnswerMeaning::Sender: return "qsAnswerSender";
    case Quota: return "qsAnswerQuota";
    case Busy: return "qsAnswerBusy";
    case Blocked: return "qsAnswerBlocked";
    case TooLarge: return "qsAnswerTooLarge";
    case Content: return "qsAnswerContent";
    // Mailbox and Unclear have no sentence of their own; the server's words below must explain
    // them.
    default: return step_ == AnswerTo::Connecting ? "qsSmtpOpenError" : "qsSmtpError";
    }
  }();
  return Loc(key) + (reply_.empty() ? "" : "\r\n" + reply_);
}

// Rounded up, so that 1500 ms are told as 2 seconds and the last 200 ms as 1 instead of 0.
static int SecondsIn(std::chrono::milliseconds left) {
  return static_cast<int>(std::chrono::ceil<std::chrono::seconds>(left).count());
}

std::string TellRetry(std::string_view reply, std::chrono::milliseconds left) {
  return LocFormat("qsSmtpSaysLater", SecondsIn(left), reply);
}

std::string TellNextTry(const std::string &failure, std::chrono::milliseconds left) {
  return failure + "\r\n" + LocFormat("qsSmtpTriesAgain", SecondsIn(left));
}
