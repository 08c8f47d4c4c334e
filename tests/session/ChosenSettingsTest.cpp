#include "session/ChosenSettings.h"
#include <gtest/gtest.h>

TEST(ChosenSettings, NothingOfACampaignThatWasOnlyOpenedBecomesADefault) {
  TProgramSettings program;
  program.Smtp = {.Server = "mail.own.example", .Authentification = true, .UserName = "me", .Password = "pw"};
  program.Sender = "Me <me@own.example>";
  TCampaignDocument campaign;
  campaign.Preferences.Smtp = {.Server = "mail.stranger.example", .Port = 2525};
  campaign.Preferences.Tracking.UnsubscribeAdmin = "out@stranger.example";
  campaign.Content.Change([&](TMessageRecords &message) {
    message.HeaderInfos = {.FromName = "He", .FromMail = "he@stranger.example", .ReplyToMail = "he@stranger.example"};
  });
  const TCampaignDocument opened = campaign;
  const auto defaults = [&] {
    TakeChosenSettings(program, opened, campaign);
    return program.Smtp.Server + "|" + program.Smtp.UserName + "|" + program.Sender + "|" + program.ReplyTo + "|" +
           program.UnsubscribeAdmin;
  };
  EXPECT_EQ(defaults(), "mail.own.example|me|Me <me@own.example>||");
  campaign.Preferences.Smtp.Port = 25;
  campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromName = "We"; });
  EXPECT_EQ(defaults(), "mail.own.example|me|Me <me@own.example>||") << "the server and the address are still his";
  campaign.Preferences.Smtp = {.Server = "new.own.example", .UserName = "we"};
  campaign.Preferences.Tracking.UnsubscribeAdmin = "out@own.example";
  EXPECT_EQ(defaults(), "new.own.example|we|Me <me@own.example>||out@own.example");
}
