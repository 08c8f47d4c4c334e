// What a person reads when a mail server says no, and where they mend it. The answers are those of real servers.
#include "base/Files.h"
#include "sending/smtp/SPAM.h"
#include "shared/Loc.h"
#include "support/MailServer.h"
#include "support/TemporaryFolder.h"
#include <gtest/gtest.h>

namespace {

using enum AnswerTo;
using Means = AnswerMeaning;

struct TCase {
  AnswerTo step;
  const char *reply;
  Means meaning;
  const char *text; // its key; "" for what is told of one person only
  MendAt place = MendAt::Nowhere;
  bool isFinal = false;
};

const TCase Cases[] = {
    // before and with the greeting
    {Connecting, "421 4.3.2 Service not available, closing transmission channel", Means::Busy, "qsAnswerBusy"},
    {Connecting, "421 4.7.0 mail.example.org Error: too many connections from 203.0.113.9", Means::Busy,
     "qsAnswerBusy"},
    {Connecting, "554 5.7.1 Service unavailable; Client host [203.0.113.9] blocked using zen.spamhaus.org",
     Means::Blocked, "qsAnswerBlocked", MendAt::Server, true},
    {Connecting, "554 mx.example.org No SMTP service here", Means::Unclear, "qsSmtpOpenError"},
    {Connecting, "+OK Dovecot ready.", Means::WrongPort, "qsAnswerWrongPort", MendAt::Port, true},
    // login
    {Login, "535 5.7.8 Error: authentication failed: UGFzc3dvcmQ6", Means::BadLogin, "qsSmtpAuthError", MendAt::Login,
     true},
    {Login, "534 5.7.9 Application-specific password required. Learn more at the help page", Means::AppPassword,
     "qsAnswerAppPassword", MendAt::Login, true},
    {Login, "535 5.7.139 Authentication unsuccessful, SmtpClientAuthentication is disabled for the Tenant",
     Means::AppPassword, "qsAnswerAppPassword", MendAt::Login, true},
    {Login, "454 4.7.0 Temporary authentication failure: Connection lost to authentication server", Means::Busy,
     "qsAnswerBusy"},
    {Login, "503 5.5.1 Error: authentication not enabled", Means::NoLogin, "qsAnswerNoLogin", MendAt::Login, true},
    // the sender
    {Sender, "530 5.7.0 Must issue a STARTTLS command first", Means::WrongPort, "qsAnswerWrongPort", MendAt::Port,
     true},
    {Sender, "530 5.7.1 Authentication required", Means::NeedsLogin, "qsAnswerNeedsLogin", MendAt::Login, true},
    {Sender, "553 5.7.1 <shop@example.org>: Sender address rejected: not owned by user anna", Means::Sender,
     "qsAnswerSender", MendAt::Sender, true},
    {Sender, "550 5.4.5 Daily user sending limit exceeded. For more information see the help page", Means::Quota,
     "qsAnswerQuota", MendAt::Nowhere, true},
    {Sender, "452 4.3.1 Insufficient system storage", Means::Busy, "qsAnswerBusy"},
    // a recipient
    {Recipient, "554 5.7.1 <jean@example.com>: Relay access denied", Means::NeedsLogin, "qsAnswerNeedsLogin",
     MendAt::Login, true},
    {Recipient, "550 5.1.8 <shop@exmaple.invalid>: Sender address rejected: Domain not found", Means::Sender,
     "qsAnswerSender", MendAt::Sender, true},
    {Recipient, "554 5.7.1 <unknown[203.0.113.9]>: Client host rejected: Access denied", Means::NeedsLogin,
     "qsAnswerNeedsLogin", MendAt::Login, true},
    {Recipient, "450 4.7.1 Error: too much mail from 203.0.113.9", Means::Quota, "qsAnswerQuota"},
    {Recipient, "450 4.2.0 <jean@relay-spam.example>: Recipient address rejected: Greylisted, see the help page",
     Means::NotNow, ""},
    {Recipient, "450 4.1.1 <jean@example.com>: Recipient address rejected: unverified address", Means::NotNow, ""},
    {Recipient, "452 4.2.2 The recipient's inbox is out of storage space: over quota", Means::NotNow, ""},
    {Recipient, "554 5.7.0 Sie haben Ihr Versandkontingent aufgebraucht", Means::Quota, "qsAnswerQuota",
     MendAt::Nowhere, true},
    {Recipient, "552 5.2.2 Mailbox full", Means::Mailbox, ""},
    {Recipient, "550 5.1.1 <jean@example.com>: Recipient address rejected: User unknown in relay recipient table",
     Means::Mailbox, ""},
    {Recipient, "550 Requested action not taken: mailbox unavailable", Means::Mailbox, ""},
    {Recipient, "550 Rejected", Means::Unclear, "qsSmtpError"},
    // the message
    {Message, "552 5.3.4 Error: message file too big", Means::TooLarge, "qsAnswerTooLarge", MendAt::Message, true},
    {Message, "554 5.7.1 Message rejected as spam by Content Filtering.", Means::Content, "qsAnswerContent",
     MendAt::Message, true},
    {Message,
     "550 Domain shop.example has exceeded the max emails per hour (250/250 (100%)) allowed. Message discarded.",
     Means::Quota, "qsAnswerQuota", MendAt::Nowhere, true},
    {Message, "451 4.7.1 Greylisting in action, please come back later", Means::NotNow, ""},
};

TEST(ServerAnswer, IsUnderstood) {
  for (const TCase &each : Cases) {
    const TServerAnswer answer(each.reply, each.step);
    EXPECT_EQ(answer.Meaning(), each.meaning) << each.reply;
    EXPECT_EQ(answer.IsFinal(), each.isFinal) << each.reply;
    EXPECT_EQ(answer.Place(false), each.place) << each.reply;
    EXPECT_EQ(answer.IsAboutOne(), !*each.text) << each.reply;
    const std::string told = answer.Text(false);
    EXPECT_TRUE(!*each.text || told == Loc(each.text) + "\r\n" + each.reply) << told;
  }
  // Who has logged in needs another server, no other password.
  const TServerAnswer relay("554 5.7.1 <jean@example.com>: Relay access denied", Recipient);
  EXPECT_TRUE(relay.Text(true).starts_with(Loc("qsAnswerNoRelay")));
  EXPECT_EQ(relay.Place(true), MendAt::Server);
}

/// How many people are asked for until the program gives up, and what it tells then.
struct TEnd {
  int asked = 0;
  std::string told;
};
TEnd SendTo(int people, const std::function<std::string(int)> &answer) {
  TEnd end;
  TMailServer server;
  server.OnRecipient = [&](const std::string &) { return answer(end.asked++); };
  TSPAM client({.Server = "127.0.0.1", .Sender = "shop@example.org", .Port = server.Port()});
  client.RetryPause = std::chrono::milliseconds(1);
  const TTemporaryFolder folder;
  WriteFile(folder / "message", "Subject: a\r\n\r\nb\r\n");
  const TBuiltMessage message = TBuiltMessage::OfFile(folder / "message");
  try {
    for (int i = 0; i < people; ++i) {
      std::vector<TDelivery> deliveries = {{std::to_string(i) + "@example.com"}};
      client.send(deliveries, message);
    }
    if (const auto reason = client.WhyNobody()) end.told = reason->what();
  } catch (const ESpamError &error) {
    end.told = std::string("stopped: ") + error.what();
  }
  return end;
}

TEST(ServerAnswer, WhatConcernsEverybodyEndsTheSendSoon) {
  const std::string relay = "554 5.7.1 Relay access denied", login = Loc("qsAnswerNeedsLogin") + "\r\n" + relay;
  const auto always = [](const std::string &reply) { return [reply](int) { return reply; }; };

  TEnd end = SendTo(50, always(relay));
  EXPECT_EQ(end.asked, TSPAM::FewForeign);
  EXPECT_EQ(end.told, "stopped: " + login);
  end = SendTo(1, always(relay)); // somebody tries the settings with one address
  EXPECT_EQ(end.told, login);

  end = SendTo(50, always("550 Rejected")); // nobody knows why, but it is everybody
  EXPECT_EQ(end.asked, TSPAM::ManyForeign);
  EXPECT_EQ(end.told, "stopped: " + Loc("qsSmtpError") + "\r\n550 Rejected");

  end = SendTo(50, always("550 5.1.1 User unknown")); // an old list
  EXPECT_EQ(end.asked, 50);
  EXPECT_EQ(end.told, "");

  // Colleagues are reached without a login.
  end = SendTo(50, [&](int asked) { return asked % 5 == 0 ? "" : relay; });
  EXPECT_FALSE(end.told.starts_with("stopped")) << end.told;
  // Some servers refuse a whole domain in their own words.
  end = SendTo(50, [&](int asked) { return asked == 0 ? "" : "550 Rejected"; });
  EXPECT_FALSE(end.told.starts_with("stopped")) << end.told;
}

} // namespace
