/*
 * Checks the sentences a person reads about a routed send: what it costs against the credits that
 * are left, and how a session stands or why it ended. The fixture loads the language first, since
 * both tests compare with English wording or with Loc. The first test feeds a table of accounts to
 * RoutingCostText. The second keeps one session and changes it step by step before asking
 * SessionText again, so a check there depends on the fields set above it.
 */
#include "routing/SessionTexts.h"
#include "shared/Loc.h"
#include <gmock/gmock.h>

class SessionTexts : public testing::Test {
  void SetUp() override {
    SetLanguage("us");
    // A fatal failure here keeps the test body from running, so missing texts show up as one
    // failure and not as many wrong sentences.
    ASSERT_TRUE(LoadLanguage());
  }
};

TEST_F(SessionTexts, CostTellsWhatIsLeft) {
  struct TCase {
    int type, month, more, cost;
    const char *expired, *text;
  };
  // The last two rows leave 50 credits in different ways: 500 - 450 from the month alone, and 500
  // + 100 - 550, where the monthly 500 are used up first and 50 of the others remain.
  for (const TCase &item : {TCase{0, 500, 0, 10, "", "doesn't include"},
                            {1, 0, 0, 10, "", "no credits"},
                            {5, 500, 0, 10, "01/01/2001", "expired"},
                            {5, 500, 0, 501, "", "Your 500 credits aren't enough."},
                            {5, 500, 100, 601, "", "Your 600 credits aren't enough (500 monthly and 100"},
                            {5, 500, 0, 100, "", "You have 500 credits this month; 400 would be left"},
                            {5, 500, 0, 450, "", "only 50 credits left this month"},
                            {5, 500, 100, 550, "", "only 50 credits left (0 monthly and 50"}}) {
    TAccountAnswer account;
    account.AccountType = item.type;
    account.RoutMonth = item.month;
    account.RoutYear = item.more;
    account.RoutPerMonth = 1000;
    account.RoutCost = 1;
    account.Exp = item.expired;
    const std::string text = RoutingCostText(account, item.cost);
    EXPECT_NE(text.find(item.text), std::string::npos) << text;
  }
}

TEST_F(SessionTexts, StatesAndRefusals) {
  const TIni causes("[us]\n3=No way out\n6=Not allowed\n");
  TRoutingSession session{.Id = "A-5", .State = RoutingState::Moderated, .AuthId = "x&y", .Server = "http://s/"};
  EXPECT_TRUE(SessionText(session, causes, true).MayCancel);
  EXPECT_EQ(SessionText(session, causes, true).LinkText, Loc("qsKDW_10"));
  session.Reason = 8; // interrupted: a page asks whether it leaves all the same
  // The ampersand in the id has to arrive as %26, otherwise it would end the authid parameter.
  EXPECT_EQ(SessionText(session, causes, true).Link, "http://s/cancelCampaign2?id=A-5&authid=x%26y");
  EXPECT_EQ(SessionText(session, causes, true).LinkText, Loc("qsKDW_26"));
  session.AuthId.clear();
  EXPECT_TRUE(SessionText(session, causes, true).IsFault);
  session.State = RoutingState::Scheduled;
  session.Awaited = "Ann (office-1)"; // it won't leave at its time
  EXPECT_THAT(SessionText(session, causes, true).State, testing::HasSubstr("Ann (office-1)"));
  session.Awaited.clear();
  session.State = RoutingState::Stopped;
  session.Reason = 3;
  EXPECT_EQ(SessionText(session, causes, true).State, "No way out");
  EXPECT_EQ(SessionText(session, causes, false).State, Loc("qsKDW_17"));
  session.Reason = 42;
  // No entry has the number 42: the text of entry 6 is expected with the number behind it, and
  // with no causes at all a text of the program.
  EXPECT_EQ(SessionText(session, causes, false).State, "Not allowed (42)");
  EXPECT_EQ(SessionText(session, TIni(), true).State, Loc("qsKDW_20") + " (42)");
  session.State = RoutingState::Sending;
  session.Percent = 40;
  EXPECT_EQ(SessionText(session, causes, true).Percent, 40);
  session.Problem = "535 5.7.8 failed";
  EXPECT_EQ(SessionText(session, causes, true).State,
            "40% sent. Waits for the mail server and tries again by itself: 535 5.7.8 failed");
  session.HeldUp = 9000;
  EXPECT_THAT(SessionText(session, causes, true).State, testing::HasSubstr("9,000 recipients wait"));
  session.Problem.clear();
  session.Percent = 100;
  EXPECT_EQ(SessionText(session, causes, true).State, "Sending has ended");
  session.LeftOut = 2;
  EXPECT_EQ(SessionText(session, causes, true).State,
            "Sending has ended. 2 recipients left out: blocked or deleted since then, perhaps at another address");
  session.Reason = 5; // stopped; a later send may have reached them since
  EXPECT_EQ(SessionText(session, causes, true).State,
            "Sending has ended. 2 recipients didn't get the message by this send, which was stopped");
}
