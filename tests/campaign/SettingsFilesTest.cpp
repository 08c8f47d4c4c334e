/*
 * Checks that preferences, mail headers and the send history survive being written as text and
 * read again, and that text from earlier versions still gives usable values. The round trips parse
 * the written text anew, so they compare what reaches the file and not just the object in memory.
 * Preferences are saved and loaded together with a TMessageContent, because part of what the file
 * holds belongs there. The tests on time zones and languages change state of the whole process, so
 * they set it before they compare.
 */
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignPreferences.h"
#include "campaign/FirstSending.h"
#include "campaign/HeaderFile.h"
#include "campaign/MessageContent.h"
#include "campaign/SendHistory.h"
#include "campaign/WrittenText.h"
#include "message/MailDates.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// Both sides of the round trip come from this one function, so a key that isn't saved or isn't
// read shows as a difference, provided its value here isn't the default. A new field needs such a
// value too.
TCampaignPreferences EveryPreference() {
  TCampaignPreferences p;
  p.CampaignId = "07E8031409";
  p.StatId = "stat";
  p.StartSendCmp = "202403141102";
  p.StartSendZone = "+0100";
  p.TestEmails = "a@x.example;b@x.example";
  p.SignatureId = "07E803140901";
  p.WebCopyId = "07E803140902";
  p.GlobalVars = {"ville=Orléans", "mot=a \"b\", c", ""};
  p.SetupFlags = SetupFlag::Signature | SetupFlag::EightBitBodies;
  p.NoMoreGreeting = 1;
  p.LastImportFile = "/home/anne/Été.csv";
  p.DeleteFinalSlash = false;
  p.Smtp = {"smtp.x.example", "a@x.example", true, "anne", "Geheim ;=\"ü", 30, 587};
  p.MaxCount = 3;
  p.PauseType = 2;
  p.PauseCount = 500;
  p.DestCount = 12;
  p.SendCount = 7;
  p.SessionCount = 2;
  p.FilteredCount = 1;
  p.Tracking = {3, "77", "20240314", "md5", "K6 2 3,4", true, 2, 4, "admin@x.example", 12};
  p.Routing = {true, "1;2", "20240315", true, false, "2"};
  p.Blacklists = {"Été.dbe", "Mine.dbd"};
  p.Language = {DetectLanguage, "Pays", 3};
  p.Analytics = {true, "Été", "mail", "{$date}"};
  // The Cyrillic server name can't be written in iso-8859-1, yet it must survive a campaign in
  // that charset. The mapping has a repeated name, empty names and one with | and ¤ in it, so
  // names can't serve as unique keys.
  for (const char *server : {"db", "", "шоп"})
    p.AutoUpdate.push_back({.List = "mine.txt",
                            .Connection = "Neue Verbindung",
                            .Table = "people",
                            .Request = "SELECT a || b\r\nFROM c",
                            .Mapping = {{"name", {"Nom", "Prénom"}}, {"name", {}}, {"", {}}, {"a|b¤c", {"x"}}},
                            .Place = {server, "shop", "anna"},
                            .Language = "fr"});
  p.PeopleSince = "1710322200000";
  p.MessageIdLength = 11;
  p.BoundaryFirstLength = 4;
  p.BoundarySecondLength = 9;
  return p;
}

} // namespace

TEST(Preferences, EveryKeyComesBack) {
  for (const char *charset : {"UTF-8", "iso-8859-1"}) {
    TMessageContent content;
    content.SetProjectCharset(charset);
    content.SetSourceUrl("http://x.example/été.html");
    content.Change([](TMessageRecords &message) { message.TrackingActive = false; });
    TIni ini("[AutoUpdate]\r\nList=mine.txt\r\n[Others]\r\nUnknown=kept\r\n");
    EveryPreference().SavePreferencesIni(ini, content);
    EXPECT_THAT(ini.Text(), Not(HasSubstr("Geheim")));
    EXPECT_EQ(ini.ReadString("AutoUpdate", "List"), "mine.txt");
    EXPECT_EQ(ini.ReadString("Others", "Unknown"), "kept");

    TMessageContent readContent;
    readContent.SetProjectCharset(charset);
    TCampaignPreferences read;
    // True is expected further down for a file whose values are loaded all the same, so the result
    // doesn't mean success.
    EXPECT_FALSE(read.LoadPreferencesIni(TIni(ini.Text()), readContent));
    EXPECT_TRUE(read == EveryPreference()) << ini.Text();
    EXPECT_EQ(readContent.SourceUrl(), "http://x.example/été.html");
    EXPECT_FALSE(readContent.TrackingActive);
  }
}

// Options is overwritten after saving, so the choice has to come from something else that was
// saved. It outweighs Options, whose 1 in the file becomes 0 in memory.
TEST(Preferences, WhoDoesntFollowOpeningsIsObeyed) {
  TMessageContent content;
  content.SetOpenTracking(false);
  TIni ini;
  TCampaignPreferences().SavePreferencesIni(ini, content);
  ini.WriteInteger("Tracking", "Options", 1); // what other programs make of it
  TMessageContent read;
  TCampaignPreferences preferences;
  preferences.LoadPreferencesIni(ini, read);
  EXPECT_FALSE(read.OpenTracking);
  EXPECT_EQ(preferences.Tracking.Options, 0);
}

/// Else a second program would ask which of two versions is to stay.
TEST(Preferences, ASendThatBeginsIsNoOtherVersionOfTheCampaign) {
  TCampaignDocument before, after;
  before.Preferences = EveryPreference();
  // Clearing the start first leaves SetFirstSending as the only difference between the two
  // documents.
  ForgetFirstSending(before.Preferences);
  after.Preferences = before.Preferences;
  SetFirstSending(after.Preferences, TDateTime(2026, 10, 20, 9, 5));
  EXPECT_EQ(WrittenText(before), WrittenText(after));
  after.Preferences.TestEmails = "other@x.example";
  EXPECT_NE(WrittenText(before), WrittenText(after));
}

TEST(Preferences, TheFirstSendingIsTheSameMomentEverywhere) {
  const auto beIn = [](const char *zone) {
    setenv("TZ", zone, 1);
    tzset();
  };
  TCampaignPreferences p;
  beIn("Europe/Paris");
  SetFirstSending(p, TDateTime(2026, 10, 20, 9, 5));
  EXPECT_EQ(p.StartSendCmp + p.StartSendZone, "202610200905+0200");
  beIn("America/New_York");
  // 09:05 at +0200 is 07:05 UTC, and New York is at -0400 on that day, which gives 03:05.
  // SendersClock keeps the stored offset and stays at 09:05. Without a zone the digits count as
  // local time.
  EXPECT_EQ(FirstSending(p), TDateTime(2026, 10, 20, 3, 5));
  EXPECT_EQ(MailDateTime(SendersClock(p)), "Tue, 20 Oct 2026 09:05:00 +0200");
  p.StartSendZone.clear();
  EXPECT_EQ(FirstSending(p), TDateTime(2026, 10, 20, 9, 5)) << "as older versions wrote it";
  unsetenv("TZ");
  tzset();
}

TEST(Preferences, WhatOlderFilesSay) {
  TMessageContent content;
  content.Change([](TMessageRecords &message) { message.TrackingActive = false; });
  TCampaignPreferences p;
  // Set before loading to tell two cases apart: the password is in the file and gets replaced, the
  // flags are not and stay 8.
  p.SetupFlags = 8;
  p.Smtp.Password = "before";
  EXPECT_TRUE(p.LoadPreferencesIni(TIni("[Others]\nVersion=0\nStartSendCmp=200801010000\n[SMTP]\nPassword=clear\n"
                                        "[Tracking]\nActive=1\n[Routing]\nKDWCanReplaceFROM=0\n"),
                                   content))
      << "it has no test addresses and no count";
  EXPECT_EQ(p.StartSendCmp, "");
  EXPECT_EQ(p.Smtp.Password, "clear");
  EXPECT_EQ(p.Smtp.Port, 25);
  EXPECT_EQ(p.Smtp.Timeout, 60);
  EXPECT_EQ(p.SetupFlags, 8);
  EXPECT_FALSE(content.TrackingActive) << "what an old file can't know stays";
  EXPECT_FALSE(p.Routing.Authenticated);
  EXPECT_GE(p.MessageIdLength, 10);

  content.Change([](TMessageRecords &message) { message.OpenTracking = false; });
  p.LoadPreferencesIni(TIni("[Others]\nVersion=3\n[Tracking]\nOptions=0\n[Routing]\nIDs=1;2;3; ;4;5;6;7;8;9;10;11\n"
                            "[Others]\nMessageIDLen=10\nBoundaryNLen=2000000000\nBoundaryMLen=7\n"),
                       content);
  EXPECT_LE(p.BoundaryFirstLength, 6) << "nobody can make the builder write endless lines";
  EXPECT_TRUE(content.OpenTracking);
  // Of twelve entries the blank one goes, then the first of the remaining eleven, so that the last
  // ten stay.
  EXPECT_EQ(p.Routing.Ids, "2;3;4;5;6;7;8;9;10;11");
}

TEST(Preferences, CommaTextIsRead) {
  // Blanks outside quotes separate as commas do, and a run of them counts once. A doubled quote
  // within quotes stands for one. A bare pair of quotes is an empty item, whereas empty text has
  // no items.
  EXPECT_THAT(FromCommaText("a, b  c,\"d \"\"e\"\", f\",\"\""), ElementsAre("a", "b", "c", "d \"e\", f", ""));
  EXPECT_THAT(FromCommaText(""), IsEmpty());
}

TEST(HeaderFile, EveryKeyComesBack) {
  THeaderFile file;
  file.Infos = {.FromName = " \"Café\"",
                .FromMail = "a@x.example",
                .ToName = "{Prénom}",
                .ToMail = "{Email}",
                .ReplyToName = "R",
                .ReplyToMail = "r@x.example",
                .Subject = "  = 20 % ; [x]",
                .CcName = "C",
                .CcMail = "c@x.example",
                .Organization = "Ö",
                .Priority = "5",
                .ConfirmName = "N",
                .ConfirmMail = "n@x.example",
                .Mailer = "Mél"};
  file.Use = {true, true, true, true, true, true};
  file.Charset = "iso-8859-1";
  TIni ini("[Others]\r\nXMailer=old\r\nSubject=old\r\n");
  file.SaveHeaderIni(ini);
  // The two blanks after the equals sign belong to the subject, so reading must not trim values.
  // The next check wants é as the single byte E9, as the file's charset demands.
  EXPECT_THAT(ini.Text(), HasSubstr("Subject=  = 20 % ; [x]\r\n"));
  EXPECT_THAT(ini.Text(), HasSubstr("Name= \"Caf\xE9\"\r\n"));
  EXPECT_THAT(ini.Text(), Not(HasSubstr("XMailer=old")));
  const THeaderFile read = THeaderFile::LoadHeaderIni(TIni(ini.Text()));
  EXPECT_TRUE(read.Infos == file.Infos) << ini.Text();
  EXPECT_TRUE(read.Use == file.Use);
  EXPECT_EQ(read.Charset, file.Charset);
}

TEST(HeaderFile, AnOwnRecipientAddressIsUsedWhenTheFileDoesntSay) {
  // Neither file says whether To is used, so the address decides: {mail} equals the given {Mail}
  // but for its case and counts as the usual recipient, a fixed address doesn't.
  EXPECT_FALSE(THeaderFile::LoadHeaderIni(TIni("[Recipient]\nEmail={mail}\n"), "{Mail}").Use.To);
  EXPECT_TRUE(THeaderFile::LoadHeaderIni(TIni("[Recipient]\nEmail=club@x.example\n"), "{Mail}").Use.To);
}

TEST(SendHistory, KeepsTheTree) {
  // A node's number is its depth, written as that many tabs. A line may go up several levels at
  // once, as from 3 to 1 here, but down only one.
  const TSendHistory history{{{0, "Envois"}, {1, "5 mars"}, {2, "Début"}, {3, "OK"}, {1, "6 mars"}}};
  EXPECT_EQ(history.ToText(), "Envois\r\n\t5 mars\r\n\t\tDébut\r\n\t\t\tOK\r\n\t6 mars\r\n");
  EXPECT_EQ(TSendHistory::FromText(history.ToText()), history);
  for (const std::string_view other :
       {std::string_view("\tno root\r\n"), std::string_view("a\r\n\t\tgap"), std::string_view("TPF0\0", 5)})
    EXPECT_FALSE(TSendHistory::FromText(other)) << other;
}

TEST(SendHistory, IsInThisPersonsLanguageWithOneNodeADay) {
  const TDateTime day(2026, 3, 3);
  const auto speak = [](std::string_view language) {
    SetLanguage(language);
    LoadLanguage();
  };
  for (const std::string_view colleague : Languages) {
    speak(colleague);
    TSendHistory history;
    history.EndOfDay(DateInWords(day));
    speak("us");
    EXPECT_EQ(ShownText(history.Nodes[0]), "Sending history") << colleague;
    EXPECT_EQ(ShownText(history.Nodes[1]), "Tuesday, March 3, 2026") << colleague;
    // The root and the day have indexes 0 and 1, so 2 is the place behind them. The day must be
    // found although its words are now in another language; a second node for it would move that
    // place.
    EXPECT_EQ(history.EndOfDay(DateInWords(day)), 2u) << colleague;
  }
  EXPECT_EQ(ShownText({1, "5 mars"}), "5 mars") << "of earlier versions";
}
