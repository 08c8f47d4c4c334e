#include "session/Session.h"
#include "base/Paths.h"
#include "message/MsgBuilder.h"
#include "shared/FileTrees.h"
#include "support/TestFolders.h"
#include "support/TestSession.h"
#include <gmock/gmock.h>

using testing::HasSubstr;

TEST(Session, BuildsTheMessageOfAnyCampaign) {
  const TTemporaryFolder disk;
  CopyTree(PlainPath(TestData("../../campaign/data/windows/Printemps")), disk / "Printemps");
  TSettings settings(disk / "settings");
  TScriptedAsk ask;
  TSession session(settings, ask);
  TCampaignDocument campaign;
  campaign.Load(disk / "Printemps/");
  campaign.Preferences.SignatureId = session.Signatures.AddSignature("Shop", "<i>The shop</i>", "-- the shop");

  const std::vector<std::string_view> fields = {"zoe@client.example", "Zoé", "1"};
  const TRecipient recipient{fields, 1};
  const std::string message = TMsgBuilder(session.Snapshot(campaign, BuildPurpose::Send)).Text(&recipient);
  EXPECT_THAT(message, HasSubstr("Subject: =?iso-8859-1?Q?=22Th=E9_vert=22"));
  EXPECT_THAT(message, HasSubstr("<zoe@client.example>"));
  EXPECT_THAT(message, HasSubstr("filename=\"tarifs.pdf\""));
  EXPECT_THAT(message, HasSubstr("-- the shop"));
}

/// The program asks the service for other things while a send is prepared, or waits for its time. Links without the campaign's key
/// count nowhere, and unsubscribe nobody.
TEST(Session, LinksStayThoseOfTheirCampaignWhateverTheServiceIsAskedLater) {
  TTestSession session;
  session.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.Id = "spring"; });
  session.TakeAccount(
      {.CampaignID = "spring", .HitUrl = "https://former.example/?", .LinksID = "summer", .PersonKey = "key"});
  session.TakeAccount({.HitUrl = "https://shop.example/?"});
  session.TakeAccount({.Failure = "no answer"});
  const TTrackingInfos tracking = session.TrackingInfos(session.Campaign);
  EXPECT_EQ(tracking.IdInLinks(), "summer");
  EXPECT_EQ(tracking.PersonKey, "key");
  EXPECT_EQ(tracking.HitUrl, "https://shop.example/?");
}

TEST(Questions, AreNotAskedAgainWhenPeopleSaidSo) {
  TTestSession session;
  for (const NoMore which : {NoMore::SaveAs, NoMore::TextVersion, NoMore::SenderDomain, NoMore::RoutingInstead,
                             NoMore::RoutingSwitchedOff}) {
    session.Person.Answer({.button = Modal::Cancel, .closed = true, .noMore = true});
    EXPECT_EQ(session.Questions.Ask(which, {.text = "?"}), Modal::Cancel);
    session.Person.Answer({.button = Modal::No, .noMore = true});
    EXPECT_EQ(session.Questions.Ask(which, {.text = "?"}), Modal::No) << "closing the box settles nothing";
    EXPECT_EQ(session.Questions.Ask(which, {.text = "?"}), std::nullopt);
  }
  session.WriteRegisters();
  TSession next(session.Stored, session.Person);
  next.ReadOptionsAffichage();
  for (const NoMore which :
       {NoMore::SaveAs, NoMore::TextVersion, NoMore::SenderDomain, NoMore::RoutingInstead, NoMore::RoutingSwitchedOff})
    EXPECT_FALSE(next.Questions.IsWanted(which));
}
