// What a mail server means by an answer, whom that concerns, and what a person can do about it. The protocol asks here;
// nothing else knows the words of servers.
//
// Servers say one thing in many ways, and many things by one code ("550"). The extended code ("5.1.1") counts where it is
// clear, then words that many servers use, then the code. What remains Unclear is told as the server says it.
#pragma once
#include <chrono>
#include <string>
#include <string_view>

/// -1 for what is no reply.
int ReplyCode(std::string_view line);

/// What the program had just done or said.
enum class AnswerTo { Connecting, Login, Sender, Recipient, Message };

enum class AnswerMeaning {
  Unclear,
  // about one person
  Mailbox, // there is none, or it takes nothing
  NotNow,  // greylisting, a full mailbox, a receiving server that is away
  // about everybody
  NeedsLogin, // strangers may only write to the server's own mailboxes
  BadLogin,
  AppPassword, // the password is for the browser; programs need another
  NoLogin,     // the server knows none on this port
  WrongPort,   // something else than a mail server for programs answers there, or it wants encryption first
  Sender,      // the address doesn't belong to the login, or doesn't exist
  Quota,       // enough messages for now
  Busy,        // maintenance, too many connections, a full disk
  Blocked,     // the internet connection is on a blocklist
  TooLarge,
  Content // looks like spam or a virus
};

/// Where a person mends it.
enum class MendAt { Nowhere, Server, Port, Login, Sender, Message, WebCopy };

class TServerAnswer {
public:
  /// `reply`: "550 5.1.1 User unknown".
  TServerAnswer(std::string_view reply, AnswerTo step);

  const std::string &Reply() const { return reply_; }
  AnswerMeaning Meaning() const { return meaning_; }
  /// The next person would get the same answer.
  bool IsAboutAll() const { return meaning_ > AnswerMeaning::NotNow; }
  bool IsAboutOne() const { return meaning_ == AnswerMeaning::Mailbox || meaning_ == AnswerMeaning::NotNow; }
  /// The provider of those who were refused may say so, and others take the same message.
  bool MayBeOfProvider() const;
  /// There is no such mailbox, or none any more: a mail that came back would say the same.
  bool HasNoMailbox() const;
  /// The extended code, or the first one: "5.1.1", "550".
  std::string Code() const;
  bool IsLater() const { return reply_.starts_with('4'); }
  /// Another try would get it too. After some refused logins servers even lock the account.
  bool IsFinal() const;
  /// `hasLogin`: the server knows who is sending.
  MendAt Place(bool hasLogin) const;
  /// In the person's language, with the server's own words below.
  std::string Text(bool hasLogin) const;

private:
  std::string reply_;
  AnswerTo step_;
  AnswerMeaning meaning_;
};

/// For the line of a page that tells what goes on: the server's words and the time until the next try.
std::string TellRetry(std::string_view reply, std::chrono::milliseconds left);
/// The same when it isn't the server that asks for time: what has failed stands above.
std::string TellNextTry(const std::string &failure, std::chrono::milliseconds left);
