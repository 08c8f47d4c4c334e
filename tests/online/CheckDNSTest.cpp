#include "online/CheckDNS.h"
#include "previews/ScriptedServices.h"
#include "shared/Loc.h"
#include "support/TestSession.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class CheckDNS : public testing::Test {
protected:
  struct TDomains : TScriptedServices {
    std::vector<std::string> Asked;
    TDomainResults Results{true, true, true};
    int CheckDomain(int, const std::string &domain, TDomainResults &results, std::stop_token) override {
      Asked.push_back(domain);
      results = Results;
      return IsDown ? 503 : 0;
    }
  };
  CheckDNS() {
    check.Clock = clock;
    check.MakeServices = [this] { return domains; };
    check.IsHeaderShown = [this] { return isHeaderShown; };
    session.Account.AccountType = 8;
    session.Account.AccountNumber = 1;
  }
  /// Two seconds later, with the answer.
  bool Warns() {
    EXPECT_EQ(clock->Ring(), 2);
    WaitUntil([] { return false; }, 60);
    return check.IsWarningShown();
  }

  TTestSession session;
  TInternetContext internet;
  TTrackingActions tracking{session, internet};
  std::shared_ptr<TDomains> domains = std::make_shared<TDomains>();
  std::shared_ptr<TScriptedClock> clock = std::make_shared<TScriptedClock>();
  TCheckDNSEvents check{session, tracking};
  bool isHeaderShown = true;
};

TEST_F(CheckDNS, ADomainIsAskedForOnceItIsTypedAndHoldsForAMinute) {
  for (const char *typed : {"me@s", "me@shop.e", "me@Shop.example"}) check.CheckDNS_ErrorGest(typed);
  EXPECT_FALSE(Warns());
  check.CheckDNS_ErrorGest("you@shop.example");
  EXPECT_FALSE(Warns());
  EXPECT_THAT(domains->Asked, ElementsAre("shop.example"));
  clock->Time = IncSecond(clock->Time, 60);
  check.CheckDNS_ErrorGest("you@shop.example");
  EXPECT_FALSE(Warns());
  EXPECT_THAT(domains->Asked, SizeIs(2));
}

TEST_F(CheckDNS, WhatCantBeADomainIsNotAsked) {
  for (const char *address : {"me@x.y", "me@127.0.0.1", "me@shop", "me"}) {
    check.CheckDNS_ErrorGest(address);
    EXPECT_FALSE(Warns()) << address;
  }
  session.Account.AccountNumber = -1;
  check.CheckDNS_ErrorGest("me@shop.example");
  EXPECT_FALSE(clock->IsSet());
  EXPECT_FALSE(check.IsWarningShown());
  EXPECT_THAT(domains->Asked, IsEmpty());
}

TEST_F(CheckDNS, EachResultThatFailsWarnsAndIsNamed) {
  for (int failed = 0; failed < 3; ++failed) {
    domains->Results = {failed != 0, failed != 1, failed != 2};
    check.CheckDNS_ErrorGest("me@shop" + std::to_string(failed) + ".example");
    EXPECT_TRUE(Warns()) << failed;
    session.Person.Asked.clear();
    session.Person.Answer(Modal::No);
    check.CheckDNS_ErrorGestDetails();
    const auto word = [&](int which) {
      return Loc(which == failed ? "qsCheckDNSDetailsFAIL" : "qsCheckDNSDetailsPASS");
    };
    EXPECT_THAT(session.Person.Asked, ElementsAre(LocFormat("qsCheckDNSDetails", word(0), word(1), word(2))));
  }
}

TEST_F(CheckDNS, AServiceThatCantTellWarnsOfNothing) {
  domains->IsDown = true;
  check.CheckDNS_ErrorGest("me@shop.example");
  for (int i = 0; i < 5; ++i) EXPECT_FALSE(Warns());
  EXPECT_FALSE(clock->IsSet());
  EXPECT_THAT(domains->Asked, SizeIs(5));
}

TEST_F(CheckDNS, WhoIsElsewhereIsInvitedOnce) {
  isHeaderShown = false;
  domains->Results.HasSpf = false;
  std::string page;
  QObject::connect(&check, &TCheckDNSEvents::PageWanted, &check, [&](const auto &, const auto &tab) { page = tab; });
  session.Person.Answer({.button = Modal::Yes, .noMore = true});
  check.CheckDNS_ErrorGest("me@shop.example");
  EXPECT_TRUE(Warns());
  EXPECT_EQ(page, "tsHeader");
  check.CheckDNS_ErrorGest("me@other.example");
  EXPECT_TRUE(Warns());
  EXPECT_THAT(session.Person.Asked, SizeIs(1));
}

TEST_F(CheckDNS, TheInvitationWaitsUntilNoOtherDialogIsOpen) {
  isHeaderShown = false;
  domains->Results.HasSpf = false;
  bool isOther = true;
  check.MayInvite = [&] { return !isOther; };
  check.CheckDNS_ErrorGest("me@shop.example");
  EXPECT_TRUE(Warns());
  EXPECT_THAT(session.Person.Asked, IsEmpty());
  isOther = false;
  session.Person.Answer({.button = Modal::Cancel});
  EXPECT_EQ(clock->Ring(), 2);
  EXPECT_THAT(session.Person.Asked, SizeIs(1));
}
