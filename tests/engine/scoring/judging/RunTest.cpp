// The order of the checks, where they stop, and verdicts other than spam.
#include "engine/scoring/judging/Judge.h"
#include "engine/scoring/words/Keywords.h"

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

// The parts are pasted straight before the closing delimiter, so each of them must end with its
// own line break. The text part in front gives the mail something harmless besides the
// attachments.
std::string Mixed(const std::string &parts, const std::string &fields = "") {
  return Letter("--b1\r\nContent-Type: text/plain\r\n\r\nSee the file.\r\n" + parts + "--b1--",
                fields + "Content-Type: multipart/mixed; boundary=b1\r\n");
}

// The name goes into both places where a mail can state it, and it is quoted without escaping, so
// it must not contain a quotation mark.
std::string File(const std::string &name, const std::string &type = "application/octet-stream") {
  return "--b1\r\nContent-Type: " + type + "; name=\"" + name + "\"\r\nContent-Disposition: attachment; filename=\"" +
         name + "\"\r\n\r\nabc\r\n";
}

// A mail that uses the boundary b1 itself would end this part at its first delimiter, so a nested
// multipart needs another boundary.
std::string Enclosed(const std::string &mail) { return "--b1\r\nContent-Type: message/rfc822\r\n\r\n" + mail + "\r\n"; }

const std::string Spam =
    Letter("Viagra and Cialis from our online pharmacy, no prescription. Make money fast! Click here to order "
           "now. To be removed from our mailing list click here. 100% satisfaction guaranteed.",
           "Subject: FREE VIAGRA $$$ !!!\r\n");

TEST(Virus, IsKnownByItsDoubleName) {
  const TVerdict virus = Judge(Mixed(File("x.doc.exe")));
  EXPECT_EQ(virus.State, lsVirus);
  EXPECT_EQ(virus.Score, 9999);
  EXPECT_EQ(virus.Cause, "$VIRUS unknown 4");
  std::string inner = Mixed(File("x.doc.exe"));
  // Renames the inner boundary, otherwise the outer b1 would cut the enclosed mail apart. The loop
  // ends because "in" can't form a new "b1" with the letters around it.
  for (size_t at; (at = inner.find("b1")) != std::string::npos;) inner.replace(at, 2, "in");
  EXPECT_EQ(Judge(Mixed(Enclosed(inner))).Cause, "$VIRUS unknown 4 (fwd)");
  // Blanks that push the real ending out of sight give cause 3, a second ending directly behind
  // the first gives cause 4.
  EXPECT_EQ(Judge(Mixed(File("x.txt   .exe"))).Cause, "$VIRUS unknown 3");
  // Neither a plain program nor every pair of endings will do: x.exe and x.crt.exe must not be
  // called a virus.
  EXPECT_NE(Judge(Mixed(File("x.exe"))).State, lsVirus);
  EXPECT_NE(Judge(Mixed(File("x.crt.exe"))).State, lsVirus);
}

TEST(Notification, TakesOverTheVerdictOnWhatReturned) {
  const std::string report =
      "--b1\r\nContent-Type: message/delivery-status\r\n\r\nReporting-MTA: dns; a.example\r\n\r\n"
      "Final-Recipient: rfc822; x@b.example\r\nAction: failed\r\nStatus: 5.1.1\r\n\r\n";
  // The report alone is the base case: without a returned mail the state is that of a
  // notification.
  const TVerdict plain = Judge(Mixed(report));
  EXPECT_EQ(plain.State, lsNotification);
  EXPECT_EQ(plain.Cause, "Notification (10000)");
  const TVerdict returned = Judge(Mixed(report + Enclosed(Spam)));
  EXPECT_EQ(returned.State, lsSpam);
  // The whole cause must equal that of the spam judged alone, so the report around it adds no
  // entry of its own.
  EXPECT_EQ(returned.Cause, Judge(Spam).Cause);
  // A sender can't clear his message by a state that he writes himself.
  EXPECT_EQ(Judge(Mixed(report + Enclosed("X-SPAM-SCORE: -5000\r\n" + Spam))).State, lsSpam);
}

TEST(PersonalLists, DecideBeforeTheBodyIsRead) {
  TLsInfos request{};
  // The minus sign refuses an address and a plus sign wants it. The cause checked below shows that
  // this is the sender of the letters used here.
  request.PersonalList1 = "-anna.miller@example.org\r\n";
  const TVerdict refused = Judge(Letter("Hello"), request);
  EXPECT_EQ(refused.State, lsSpam);
  EXPECT_GE(refused.Score, 5000);
  EXPECT_THAT(refused.Cause, HasSubstr("From=anna.miller@example.org (5000)"));
  // With a star for the name the entry covers the whole domain, and it must outweigh the words of
  // a mail that is spam without the list.
  request.PersonalList1 = "+*@example.org\r\n";
  const TVerdict wanted = Judge(Spam, request);
  EXPECT_EQ(wanted.State, lsClean);
  EXPECT_LE(wanted.Score, -1000);
  request.PersonalList1 = "+bert.smith@example.com\r\n";
  // The entry names the very address in this From field, and still the bonus of -5000 may not show
  // up in the cause.
  EXPECT_EQ(Judge(Letter("Hello", "From: bert.smith@example.com\r\n"), request).Cause.find("-5000"), std::string::npos);
}

TEST(Limits, EndTheRunWhenTheHeaderIsClear) {
  // One rule hits the header with 320 points and one phrase hits the body with 7, so the cause
  // tells how far the run came.
  TLsDico dico = Keywords("=== =HeaderRegex: rules\n<320>Bad:Subject=Bad\n=== Blackwords: phrases\n<7>hello\n");
  const std::string mail = Letter("Hello", "Subject: Bad\r\n");
  EXPECT_EQ(Judge(mail, {}, dico).Cause, "^Bad (320)");
  TLsInfos all{};
  // With this flag the run goes on after the header, and the 7 points of the body appear as well.
  all.Flags = lfNoLimits;
  EXPECT_THAT(Judge(mail, all, dico).Cause, HasSubstr("=hello (7)"));
}

TEST(WhitePass, RunsOnlyForWhatWouldBeSpam) {
  // Judges the same mailing list letter with a freely chosen score for its one word, so that both
  // sides of the limit of 100 can be tried.
  const auto cause = [](int score, const std::string &more = "") {
    TLsDico dico = Keywords("=== Blackwords: phrases\n<" + std::to_string(score) + ">hello\n" + more);
    const std::string list =
        "List-Id: Friends <friends.example.org>\r\nPrecedence: list\r\nList-Unsubscribe: <http://a.example>\r\n"
        "Sender: friends-bounces@example.org\r\n";
    return Judge(Letter("Hello", list), {}, dico);
  };
  // At 99 the mail isn't spam, so the list fields that would earn -100 leave no trace in the
  // cause.
  EXPECT_EQ(cause(99).Cause, "=hello (99)");
  const TVerdict list = cause(100);
  // At 100 the second pass runs and takes 100 off: 100 - 100 = 0, which is clean.
  EXPECT_EQ(list.Cause, "=hello (100);MailingList (-100)");
  EXPECT_EQ(list.State, lsClean);
  // The List-Id holds "Friends", so the No- rule matches and switches the section off. The Only-
  // rule below asks for "Others", fails to match and so switches it off too.
  EXPECT_THAT(cause(150, "=== No-BlackWords: rules\nFriends:@List-Id=Friends\n").Cause, Not(HasSubstr("hello")));
  EXPECT_THAT(cause(150, "=== Only-BlackWords: rules\nOthers:@List-Id=Others\n").Cause, Not(HasSubstr("hello")));
}

TEST(Classification, NamesAdvertisingAndWhatIsSuspect) {
  constexpr TLsUserSetup user{.Options = loCommercial | loSuspect};
  constexpr TLsFilterSetup filter{.Options = loCommercial | loSuspect};
  TLsInfos request{};
  // The request keeps pointers, so both setups must live as long as it is used.
  request.UserSetup = &user;
  request.FilterSetup = &filter;
  const std::string sale =
      "New collection in our shop: a coupon and free shipping. Buy now, best price in every store.";
  const std::string list = "List-Unsubscribe: <http://shop.example/u>\r\n";
  EXPECT_EQ(Judge(Letter("Please make the urgent payment by wire transfer."), request).State, lsSuspect);
  EXPECT_EQ(Judge(Letter(sale, list), request).State, lsCommercial);
  // Same text as in the line before: the Feedback-ID alone turns advertising into the state of a
  // commercial sender.
  EXPECT_EQ(Judge(Letter(sale, list + "Feedback-ID: 1:shop\r\n"), request).State, lsCommercialSender);
  EXPECT_EQ(Judge(Letter("See http://shop.example/a", "X-Mailer: Direct Mail 4\r\n"), request).State,
            lsDirectCommercial);
  // The counterpart: the same options leave an ordinary letter clean.
  EXPECT_EQ(Judge(Letter("See you on Sunday."), request).State, lsClean);
}

TEST(StateHeader, KeepsAllFieldsAndIsWrittenOnce) {
  const std::string mail =
      Letter("Hello", "X-Long: " + std::string(200, 'a') + " " + std::string(100, 'b') + "\r\nX-SPAM-CAUSE: old\r\n");
  TlsMsg message(&BuiltInDico());
  message.LoadFromBlock(mail, false);
  message.Filter(nullptr);
  // State and cause are set by hand after the run, so the header can be checked whatever the
  // filter found.
  message.SpamState.State = lsSpam;
  // A line break inside the cause would start a field of its own. Both characters must become
  // blanks, hence the two blanks expected below.
  message.SpamState.Cause = "a\r\nEvil: yes";
  const std::string header = message.StateHeader("[SPAM] ", true);
  EXPECT_THAT(header, HasSubstr("subject: [SPAM] Our walk on Sunday\r\n"));
  EXPECT_THAT(header, HasSubstr("X-SPAM-CAUSE: a  Evil: yes\r\n"));
  EXPECT_THAT(header, Not(HasSubstr("old")));
  // The long field may be folded at its blank but must not lose a character.
  EXPECT_THAT(header, HasSubstr(std::string(200, 'a') + "\r\n\t" + std::string(100, 'b')));

  TlsMsg second(&BuiltInDico());
  // The finished header becomes the head of a new mail, whose subject already bears the tag.
  // Tagging it again must not give "[SPAM] [SPAM]".
  const std::string again = header + "Hello\r\n";
  second.LoadFromBlock(again, false);
  second.Filter(nullptr);
  second.SpamState.State = lsSpam;
  EXPECT_THAT(second.StateHeader("[SPAM] ", false), HasSubstr("subject: [SPAM] Our walk on Sunday\r\n"));

  char buffer[64];
  // The result is the number of bytes written and must never exceed the size passed in: one byte
  // yields nothing, two are filled completely.
  EXPECT_EQ(message.BuildStateHeader(buffer, 1, nullptr, false), 0);
  EXPECT_EQ(message.BuildStateHeader(buffer, 2, nullptr, false), 2);
  EXPECT_LE(message.BuildStateHeader(buffer, sizeof buffer, nullptr, false), 64);
}

TEST(NestedMessages, EndSomewhere) {
  std::string mail = Letter("Hello");
  // Each turn puts another enclosing header in front, which makes 60 levels. The point is that the
  // call returns at all.
  for (int i = 0; i < 60; ++i) mail = "Content-Type: message/rfc822\r\nSubject: a\r\n\r\n" + mail;
  EXPECT_NE(Judge(mail).State, lsVirus);
}

} // namespace
