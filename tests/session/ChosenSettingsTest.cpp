/*
 * Checks which settings of a campaign become defaults of the program. TakeChosenSettings compares
 * the campaign as it was opened with the campaign as it is now and takes over what was changed in
 * between, so what merely came with a campaign stays out. Both tests keep one TProgramSettings
 * over several calls, so later expectations build on earlier ones.
 */
#include "session/ChosenSettings.h"
#include <gtest/gtest.h>

TEST(ChosenSettings, NothingOfACampaignThatWasOnlyOpenedBecomesADefault) {
  TProgramSettings program;
  program.Smtp = {.Server = "mail.own.example", .Authentification = true, .UserName = "me", .Password = "pw"};
  program.Sender = "Me <me@own.example>";
  TCampaignDocument campaign;
  campaign.Preferences.Smtp = {.Server = "mail.stranger.example", .Port = 2525};
  campaign.Preferences.Tracking.UnsubscribeAdmin = "out@stranger.example";
  campaign.Preferences.Language.Mode = 1;
  campaign.Content.Change([&](TMessageRecords &message) {
    message.HeaderInfos = {.FromName = "He", .FromMail = "he@stranger.example", .ReplyToMail = "he@stranger.example"};
  });
  // The copy has to be made before the edits below, for it is the state they are measured against.
  const TCampaignDocument opened = campaign;
  const auto defaults = [&] {
    TakeChosenSettings(program, opened, campaign);
    return program.Smtp.Server + "|" + program.Smtp.UserName + "|" + program.Sender + "|" + program.ReplyTo + "|" +
           program.UnsubscribeAdmin + std::to_string(program.Language.Mode);
  };
  EXPECT_EQ(defaults(), "mail.own.example|me|Me <me@own.example>||0");
  campaign.Preferences.Smtp.Port = 25;
  campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromName = "We"; });
  EXPECT_EQ(defaults(), "mail.own.example|me|Me <me@own.example>||0") << "the server and the address are still his";
  // Now the server itself differs, so it is taken over together with its login. The sender is not:
  // FromName was changed, but the address is still the opened one.
  campaign.Preferences.Smtp = {.Server = "new.own.example", .UserName = "we"};
  campaign.Preferences.Tracking.UnsubscribeAdmin = "out@own.example";
  campaign.Preferences.Language.Mode = 2;
  EXPECT_EQ(defaults(), "new.own.example|we|Me <me@own.example>||out@own.example2");
}

TEST(ChosenSettings, AReplyAddressStaysWithItsSender) {
  TProgramSettings program;
  const auto close = [&](const THeaderInfos &before, const THeaderInfos &now) {
    TCampaignDocument opened, campaign;
    opened.Content.Change([&](TMessageRecords &message) { message.HeaderInfos = before; });
    campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos = now; });
    TakeChosenSettings(program, opened, campaign);
    THeaderInfos next;
    program.GiveTo(next);
    return next.FromMail + "|" + next.ReplyToMail;
  };
  EXPECT_EQ(close({}, {.ReplyToMail = "answers@a.example"}), "|") << "no sender was chosen yet";
  EXPECT_EQ(close({}, {.FromMail = "a@a.example", .ReplyToMail = "answers@a.example"}),
            "a@a.example|answers@a.example");
  EXPECT_EQ(close({}, {.FromMail = "b@b.example"}), "b@b.example|");
  // The reply address was there when the campaign was opened, so the new sender is taken over
  // without it.
  EXPECT_EQ(
      close({.ReplyToMail = "he@stranger.example"}, {.FromMail = "c@c.example", .ReplyToMail = "he@stranger.example"}),
      "c@c.example|");
}
