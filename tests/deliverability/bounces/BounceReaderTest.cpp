#include "deliverability/bounces/BounceReader.h"
#include "deliverability/bounces/ForwardedCopy.h"
#include "deliverability/bounces/MailAddresses.h"
#include "shared/Services.h"
#include "shared/Urls.h"
#include <gtest/gtest.h>

namespace {

using std::string;

string Mail(const string &from, const string &subject, const string &body, const string &fields = "") {
  return "From: " + from + "\r\nTo: news@shop.example\r\nSubject: " + subject + "\r\n" + fields + "\r\n" + body;
}

const string Mixed = "MIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=\"b\"\r\n";

string Part(const string &type, const string &content) {
  return "--b\r\nContent-Type: " + type + "\r\n\r\n" + content + "\r\n";
}

string StatusReport(const string &action) {
  return Mail("a@b.example", "Hello",
              Part("text/plain", "See the report.") +
                  Part("message/delivery-status", "Reporting-MTA: dns; b.example\r\n\r\nFinal-Recipient: rfc822; "
                                                  "lost@c.example\r\nAction: " +
                                                      action + "\r\nStatus: 5.1.1") +
                  "--b--\r\n",
              Mixed);
}

string WithCopy(const string &copy) {
  return Mail("MAILER-DAEMON@b.example", "Sorry",
              Part("text/plain", "Here is your mail.") + Part("message/rfc822", copy) + "--b--\r\n", Mixed);
}

TEST(BounceReader, TellsBouncesFromOtherMail) {
  struct TCase {
    string mail;
    bool autoReply, bounce;
  };
  const TCase cases[] = {
      {Mail("a@b.example", "Returned mail: User unknown", "Hi"), false, true},
      {Mail("a@b.example", "Undeliverable", "Hi"), false, true},
      {Mail("a@b.example", "Undeliverable: Hello", "Hi"), false, false},
      {Mail("Postmaster <postmaster@b.example>", "Hello", "Hi"), false, true},
      {Mail("noreply@b.example", "News of the week", "Write to sales@b.example"), false, false},
      {Mail("a@b.example", "Hello", "Hi", "X-Mailer: Autoresponder 2\r\n"), false, true},
      {Mail("a@b.example", "Autoreply", "Hi"), true, false},
      {Mail("a@b.example", "Autoreply: on holiday", "Hi"), false, false},
      {Mail("a@b.example", "Autoreply: on holiday", "I am out of the office."), false, false},
      {Mail("a@b.example", "Hello", "I am out of the office."), true, false},
      {Mail("Auto-Responder <a@b.example>", "Hello", "Hi"), true, false},
      {Mail("MAILER-DAEMON@b.example", "failure notice", "This is an automatic reply."), false, true},
      {StatusReport("failed"), false, true},
      {StatusReport("delivered"), false, false},
      {StatusReport("relayed"), false, false},
      {StatusReport("expanded"), false, false},
      {StatusReport("delayed"), false, false}, // it may still arrive
      {StatusReport("deliverable"), false, false},
  };
  for (const TCase &test : cases) {
    const TReturnedMailResult result = ReadReturnedMail(test.mail);
    EXPECT_EQ(result.AutoReply, test.autoReply) << test.mail;
    EXPECT_EQ(result.Bounce, test.bounce) << test.mail;
  }
}

TEST(BounceReader, KnowsTheAnsweringServiceOfTheInstallation) {
  const string answer = Mail("Your assistant <Answers@service.example>", "Hello", "Hi");
  EXPECT_FALSE(ReadReturnedMail(answer).AutoReply);
  TCheats settings;
  settings.Activated = true;
  settings.Addresses["~autoreplysender"] = "answers@service.example";
  settings.ApplyCheatsHosts();
  EXPECT_TRUE(ReadReturnedMail(answer).AutoReply);
  EXPECT_FALSE(ReadReturnedMail(Mail("more.answers@service.example", "Hello", "Hi")).AutoReply);
  TCheats().ApplyCheatsHosts();
}

TEST(BounceReader, FindsTheAddressThatFailed) {
  const string daemon = "MAILER-DAEMON@b.example";
  struct TCase {
    string mail, address;
  };
  const TCase cases[] = {
      {StatusReport("failed"), "lost@c.example"},
      {WithCopy("To: a@c.example\r\nCc: b@c.example\r\n\r\nHi"), "a@c.example"},
      {WithCopy("To: old@c.example <new@c.example>\r\n\r\nHi"), "new@c.example"},
      // The mailbox itself is never who failed: the copy inside the copy tells.
      {WithCopy(
           "To: NEWS@shop.example\r\n\r\nText\r\n\r\n----- Original message -----\r\n\r\nTo: in@c.example\r\n\r\nHi"),
       "in@c.example"},
      {Mail(daemon, "Sorry",
            "It failed.\r\n----- Original message -----\r\n> To: q@c.example\r\n> Subject: x\r\n> \r\n> Hi"),
       "q@c.example"},
      {Mail(daemon, "Sorry",
            "your mail could not be delivered to the following address(es):\r\n\r\n - d@c.example\r\nBye"),
       "d@c.example"},
      {Mail(daemon, "Sorry",
            "Je voudrais vous informer que mon adresse e-mail a chang\xE9 de a@c.example \xE0 b@c.example",
            "Content-Type: text/plain; charset=iso-8859-1\r\n"),
       "a@c.example"},
      {Mail(daemon, "Sorry", "It failed.", "X-Failed-Recipients: x@c.example\r\n"), "x@c.example"},
      {Mail(daemon, "Sorry", "Ask postmaster@b.example why.\r\n<o'neil=1@c.example>:\r\n550 no"), "o'neil=1@c.example"},
      // Neither the sender nor the message's id, which looks like an address.
      {Mail(daemon, "Sorry",
            "A message sent by\r\n\r\n  <news2@shop.example>\r\n\r\nMessage-id: <7@shop.example>\r\nfailed:\r\n\r\n  "
            "e@c.example\r\n"),
       "e@c.example"},
      {Mail(
           "Mail System <a@b.example>", "Undeliverable",
           "Your message did not reach some or all of the intended recipients.\r\n\r\nThe following recipient(s) could "
           "not be reached:\r\n\r\n  o'neil@c.example on 24/12/2024 08:30\r\n  The e-mail account does not exist."),
       "o'neil@c.example"},
      {Mail("Mailer Daemon <x@b.example>", "Sorry",
            "your mail could not be delivered to the following address(es):\r\n u@c.example [User unknown]\r\n"),
       "u@c.example"},
      // A person's mail that only looks like a report gives no address.
      {Mail("postmaster@b.example", "Our new office", "Write to paul@c.example"), ""},
  };
  for (const TCase &test : cases) {
    const TReturnedMailResult result = ReadReturnedMail(test.mail);
    EXPECT_TRUE(result.Bounce) << test.mail;
    EXPECT_EQ(result.Address, test.address) << test.mail;
  }
}

TEST(BounceReader, GivesTheServersStatus) {
  EXPECT_EQ(ReadReturnedMail(StatusReport("failed")).Cause, "5.1.1");
  EXPECT_EQ(ReadReturnedMail(Mail("MAILER-DAEMON@b.example", "Sorry", "<a@c.example>:\r\n550 Refused")).Cause, "550");
}

TEST(BounceReader, BelievesTheWordsWhereTheCodeStandsForAnything) {
  const struct {
    const char *words, *code;
  } cases[] = {{"550 Mailbox quota exceeded", "5.2.2"},
               {"550 rejected as spam", "5.7.1"},
               {"550 5.1.1 Recipient address rejected: User unknown", "5.1.1"},
               {"554 no such user here", "5.1.1"},
               {"550 5.4.4 Host not found", "5.4.4"},
               {"550 Bad SPF records for example.org", "5.7.1"},
               {"550 5.1.1 192.0.2.1 has sent to too many recipients this hour", "5.7.1"},
               {"554 This account has been disabled", "5.1.1"},
               {"550 no such user", "5.1.1"},
               {"450 mailbox unavailable, try later", "450"},
               {"450 Host not found", "450"},
               {"550 Requested action not taken: mailbox unavailable", "550"},
               {"550 5.2.1 This account is temporarily disabled", "4.4.1"},
               {"550 Blocked: too many unknown users from there", "5.7.1"},
               {"550-Verification failed for <owner@shop.example> 550-No such person at this address", "5.7.1"},
               {"550 5.5.0 Sender domain not found", "5.7.1"},
               {"550 5.1.1 User unknown in relay recipient table", "5.1.1"},
               {"550 5.1.1 User unknown. Giving up on 192.0.2.1.", "5.1.1"},
               {"554 5.7.9 Message not accepted: unknown user agent", "5.7.9"},
               {"Connection timed out", "4.4.1"},
               {"550 Requested action not taken", "550"}};
  for (const auto &[words, code] : cases)
    EXPECT_EQ(
        ReadReturnedMail(Mail("Mailer Daemon <a@b.example>", "Sorry", "<a@c.example>:\r\n" + string(words))).Cause,
        code);
}

/// Of whom the fields for programs tell, with a copy of what was sent.
string ReportOn(const string &people, const string &copy = "To: info@firm.example\r\n\r\nHi") {
  return Mail("MAILER-DAEMON@b.example", "Sorry",
              Part("text/plain", "Failed.") +
                  Part("message/delivery-status", "Reporting-MTA: dns; b.example\r\n" + people) +
                  Part("message/rfc822", copy) + "--b--\r\n",
              Mixed);
}

TEST(BounceReader, WhoHasLeftTakesNobodyWithHimWhoseMailWentToHim) {
  const string gone = "\r\nAction: failed\r\nStatus: 5.1.1\r\nDiagnostic-Code: smtp; 550 5.1.1 ",
               info = "\r\nFinal-Recipient: rfc822; info@firm.example",
               ben = "\r\nFinal-Recipient: rfc822; ben@firm.example",
               original = "\r\nOriginal-Recipient: rfc822; info@firm.example";
  const struct {
    string people, cause;
  } cases[] = {{info + gone + "No such user", "5.1.1"},
               {info + gone + "<info@firm.example>: No\r\n such user", "5.1.1"},
               {original + info + gone + "No such user", "5.1.1"},
               {original + ben + gone + "No such user", "5.1.4"},
               {ben + gone + "No such user", "5.1.4"},
               {info + gone + "<ben@firm.example>: No such user", "5.1.4"},
               {info + "\r\nX-Actual-Recipient: rfc822; ben@firm.example" + gone + "No such user", "5.1.4"},
               {original + ben + gone + "Mailbox quota exceeded", "5.2.2"}};
  for (const auto &[people, cause] : cases) {
    const TReturnedMailResult result = ReadReturnedMail(ReportOn(people));
    EXPECT_EQ(result.Address, "info@firm.example") << people;
    EXPECT_EQ(result.Cause, cause) << people;
  }
  EXPECT_EQ(ReadReturnedMail(Mail("MAILER-DAEMON@b.example", "Sorry",
                                  "<ben@firm.example> (expanded from <info@firm.example>):\r\n550 no such user\r\n"
                                  "----- Original message -----\r\nTo: info@firm.example\r\n\r\nHi"))
                .Cause,
            "5.1.4");
  EXPECT_FALSE(ReadReturnedMail(ReportOn(info + "\r\nAction: delivered\r\n" + ben + gone + "No such user")).Bounce);
}

TEST(BounceReader, EachOneCountsWhomAMessageToAllCouldntReach) {
  const auto person = [](const string &name, const string &action, const string &status) {
    return "\r\nFinal-Recipient: rfc822; " + name + "@c.example\r\nAction: " + action + "\r\nStatus: " + status +
           "\r\n";
  };
  const TReturnedMailResult result = ReadReturnedMail(
      ReportOn(person("late", "delayed", "4.4.1") + person("full", "failed", "5.2.2") +
                   person("gone", "failed", "5.1.1") + person("strange", "failed", "5.1.1"),
               "To: friends@shop.example\r\n\r\nHi"),
      [](std::string_view address) { return address.ends_with("@c.example") && !address.starts_with("strange"); });
  EXPECT_EQ(result.Address + result.Cause, "full@c.example5.2.2");
  ASSERT_EQ(result.Others.size(), 1u);
  EXPECT_EQ(result.Others[0].Address + result.Others[0].Cause, "gone@c.example5.1.1");
}

TEST(BounceReader, NamesTheCampaignThatAMailQuotes) {
  const string key = "abcdefghijklmnopqrstu+", inAddress = "abcdefghijklmnopqrstu%2B";
  const string header =
      "To: lost@c.example\r\nList-Unsubscribe: <http://news.example/h?3&K7&12&" + inAddress + "&lost@c.example>\r\n";
  const string folded =
      "To: lost@c.example\r\nList-Unsubscribe:\r\n <http://news.example/h?3&K7&\r\n\t12&" + inAddress + ">\r\n";
  const string html = "<a href=3D\"http://news.example/h?3&amp;K7&amp;1=\r\n2&amp;" + inAddress + "\">Offer</a>";
  const string relayed =
      "http://news.example/h?" + EncodeURLBase64("3\t" + key + "\tK7\t12\thttp://shop.example/", true);
  const string mails[] = {
      WithCopy(header + "\r\nHello"),
      WithCopy("To: lost@c.example\r\nContent-Type: text/html\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n" +
               html),
      WithCopy("To: lost@c.example\r\nContent-Type: text/html\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
               EncodeURLBase64("<a href='http://news.example/h?3&K7&12&" + inAddress + "'>Offer</a>", false)),
      WithCopy("To: lost@c.example\r\n\r\nOur offer: " + relayed),
      Mail("MAILER-DAEMON@b.example", "Sorry",
           Part("text/plain", "Failed.") + Part("text/rfc822-headers", folded) + "--b--\r\n", Mixed),
      Mail("MAILER-DAEMON@b.example", "Sorry",
           "No.\r\n------ This is a copy of the message's headers. ------\r\n" + header)};
  for (const string &mail : mails) {
    const TReturnedMailResult result = ReadReturnedMail(mail);
    EXPECT_TRUE(result.Bounce) << mail;
    EXPECT_EQ(result.Message.Campaign, "K7") << mail;
    EXPECT_EQ(result.Message.Recipient, key) << mail;
  }
  for (const char *other : {"http://shop.example/?3&K7&12", "http://shop.example/?page=3&K7&12&x", "3&K7&12&abc"})
    EXPECT_EQ(ReadReturnedMail(WithCopy("To: lost@c.example\r\n\r\n" + string(other))).Message.Campaign, "") << other;
}

TEST(BounceReader, TellsComplaintsFromOtherReportsOfTheirForm) {
  const auto report = [](const string &fields, const string &to) {
    return Mail("feedback@provider.example", "FW: Spring",
                Part("text/plain", "This is an email abuse report.") +
                    Part("message/feedback-report", "Feedback-Type: " + fields + "\r\nVersion: 1\r\n") +
                    Part("message/rfc822",
                         "To: " + to +
                             "\r\nList-Unsubscribe: <http://news.example/h?3&K7&12&abcdefghijklmnopqrstuv>\r\n\r\nHi") +
                    "--b--\r\n",
                "MIME-Version: 1.0\r\nContent-Type: multipart/report; report-type=feedback-report; boundary=\"b\"\r\n");
  };
  const struct {
    string fields, to, address;
    bool complaint;
  } cases[] = {{"abuse\r\nOriginal-Rcpt-To: <anne@c.example>", "someone", "anne@c.example", true},
               {"abuse", "anne@c.example", "anne@c.example", true},
               {"abuse", "undisclosed-recipients:;", "", true},
               {"not-spam", "anne@c.example", "", false},
               {"auth-failure", "anne@c.example", "", false}};
  for (const auto &[fields, to, address, complaint] : cases) {
    const TReturnedMailResult result = ReadReturnedMail(report(fields, to));
    EXPECT_FALSE(result.Bounce || result.AutoReply) << fields;
    EXPECT_EQ(result.Complaint, complaint) << fields;
    EXPECT_EQ(result.Address, address) << fields;
    EXPECT_EQ(result.Message.Campaign, complaint ? "K7" : "") << fields;
  }
}

TEST(BounceReader, AMessageToOneFixedAddressReportsWhoFailed) {
  const string mail = Mail("MAILER-DAEMON@b.example", "Sorry",
                           Part("text/plain", "Failed.") +
                               Part("message/delivery-status",
                                    "Reporting-MTA: dns; b.example\r\n\r\nOriginal-Recipient: rfc822;Lost@c.example\r\n"
                                    "Final-Recipient: rfc822; forwarded@d.example\r\nAction: failed") +
                               Part("message/rfc822", "To: customers@shop.example\r\n\r\nHi") + "--b--\r\n",
                           Mixed);
  EXPECT_EQ(ReadReturnedMail(mail).Address, "customers@shop.example");
  const auto only = [](const char *known) { return [known](std::string_view address) { return address == known; }; };
  EXPECT_EQ(ReadReturnedMail(mail, only("Lost@c.example")).Address, "Lost@c.example");
  EXPECT_EQ(ReadReturnedMail(mail, only("customers@shop.example")).Address, "customers@shop.example");
  EXPECT_EQ(ReadReturnedMail(mail, only("else@x.example")).Address, "customers@shop.example");
}

TEST(BounceReader, EndsWithCopiesInCopies) {
  string copy = "To: deep@c.example\r\n\r\nHi";
  for (int i = 0; i < 3000; ++i) copy = "To: news@shop.example\r\n\r\n----- Original message -----\r\n" + copy;
  EXPECT_EQ(ReadReturnedMail(WithCopy(copy)).Address, "");
}

TEST(MailAddresses, GetEmailsListsEachOnce) {
  const TBlock text("Write to b@x.example, A@x.example or B@X.example.");
  EXPECT_EQ(GetEmails(text), (std::vector<string>{"A@x.example", "b@x.example"}));
  EXPECT_EQ(GetEmails(text, 1), std::vector<string>{"b@x.example"});
}

TEST(MailAddresses, CorrectsQuotedBrackets) {
  string field = "&lt;A&gt;";
  CorrectEntityLTGT(field);
  EXPECT_EQ(field, "<A>");
}

} // namespace
