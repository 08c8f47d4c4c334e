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

TEST(Session, OnlyWhatThisPersonChangedBecomesADefault) {
  TTestSession session;
  session.Program.Smtp = {.Server = "mail.own.example", .Authentification = true, .UserName = "me", .Password = "pw"};
  session.Program.Sender = "Me <me@own.example>";
  const auto open = [&](const std::string &domain) {
    TCampaignDocument document;
    document.Folder = session.Disk / "campaign/";
    document.Preferences.Smtp = {.Server = "mail." + domain, .Port = 2525};
    document.Preferences.Tracking.UnsubscribeAdmin = "out@" + domain;
    document.Content.Change([&](TMessageRecords &message) {
      message.HeaderInfos = {.FromName = "He", .FromMail = "he@" + domain, .ReplyToMail = "he@" + domain};
    });
    session.Campaign.Open(std::move(document), false);
  };
  const auto defaults = [&] {
    return session.Program.Smtp.Server + "|" + session.Program.Smtp.UserName + "|" + session.Program.Sender + "|" +
           session.Program.ReplyTo + "|" + session.Program.UnsubscribeAdmin;
  };
  open("stranger.example");
  session.WriteRegisters();
  EXPECT_EQ(defaults(), "mail.own.example|me|Me <me@own.example>||");
  session.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Smtp.Port = 25; });
  session.Campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromName = "We"; });
  session.TakeDefaults();
  EXPECT_EQ(defaults(), "mail.own.example|me|Me <me@own.example>||") << "the server and the address are still his";
  session.Campaign.ChangePreferences([](TCampaignPreferences &settings) {
    settings.Smtp = {.Server = "new.own.example", .UserName = "we"};
    settings.Tracking.UnsubscribeAdmin = "out@own.example";
  });
  session.TakeDefaults();
  EXPECT_EQ(defaults(), "new.own.example|we|Me <me@own.example>||out@own.example");
}
