#include "deliverability/lists/RoutingBounces.h"
#include "base/Files.h"
#include "deliverability/lists/ListFiles.h"
#include "shared/Charsets.h"
#include "shared/Folders.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using testing::ElementsAre;

/// As files have it: "¤" is one byte.
static std::string Latin(std::string_view text) { return EncodeText(text, WindowsCodePage); }

class RoutingBounces : public testing::Test {
protected:
  RoutingBounces() {
    WriteFile(folder / "BouncesDef.dat", Latin("[Causes]\r\n0=rc_Full¤soft¤452,552¤cfg\r\n1=rc_None¤soft¤-"
                                               "100¤cfg\r\nbroken\r\n2=rc_Short¤hard\r\n3=rc_Gone¤HARD¤550¤ncfg\r\n"));
    causes.LoadBouncesDef(folder.Path());
    MakeListColumns(bounces, ListKind::Bounces);
  }
  /// The addresses that stay.
  std::vector<std::string> After(const std::string &settings, TDateTime now) {
    TDataList copy = bounces;
    DeleteRoutingBounceExpired(copy, causes,
                               LoadRoutingBouncesConfig(TIni(Latin("[BouncesCauses]\r\n" + settings)), causes), now);
    std::vector<std::string> addresses;
    for (const TRow row : copy.Rows()) addresses.emplace_back(row.GetField(0));
    return addresses;
  }
  TTemporaryFolder folder;
  TBounceCauses causes;
  TDataList bounces;
};

TEST_F(RoutingBounces, ExpireAtTheEndOfTheirDays) {
  bounces.AddLine("full@x\tC1\t552\t20240301");
  const TDateTime midnight(2024, 3, 31);
  EXPECT_THAT(After("rc_full=1¤30", midnight), ElementsAre("full@x"));
  EXPECT_THAT(After("rc_full=1¤30", IncSecond(midnight, 1)), ElementsAre());
  EXPECT_THAT(After("rc_full=0¤30", TDateTime(2099, 1, 1)), ElementsAre("full@x"));
  for (const char *usual : {"", "rc_full=0¤1", "rc_full=1", "rc_full=1¤many", "rc_full=1¤-5"}) {
    EXPECT_THAT(After(usual, midnight), ElementsAre("full@x")) << usual;
    EXPECT_THAT(After(usual, IncSecond(midnight, 1)), ElementsAre()) << usual;
  }
}

TEST_F(RoutingBounces, OnlyThoseExpireWhoseReasonPasses) {
  for (const char *line :
       {"pop@x\t¤POP¤\t\t20240101", "typed@x\t\t\t20240101", "undated@x\tC1\t552\t", "campaign@x\tC1\t\t20240101",
        "baddate@x\tC1\t552\t20091340", "gone@x\tC1\t550\t20240101", "mailfull@x\t¤POP¤K7¤552\t\t20240101",
        "mailfull2@x\t¤EML¤¤552\t\t20240101", "mailgone@x\t¤POP¤K7¤550\t\t20240101", "mailundated@x\t¤POP¤¤552\t\t"})
    bounces.AddLine(line);
  EXPECT_THAT(After("rc_Full=1¤1\r\nrc_None=1¤1", TDateTime(2025, 1, 1)),
              ElementsAre("pop@x", "typed@x", "baddate@x", "gone@x", "mailgone@x", "mailundated@x"));
}

TEST_F(RoutingBounces, OnlyWhoSurelyIsntThereStaysABounce) {
  causes.LoadBouncesDef(AssetsFolder());
  const struct {
    int Days; // 0: for good
    std::vector<const char *> Codes;
  } cases[] = {{0, {"5.1.1", "5.1.2", "5.1.3", "5.1.6", "5.1.10", "5.2.1", "511"}},
               {1, {"5.7.1", "5.7.26", "5.7.606", "5.7.9", "4.7.500", "5.1.8", "554", "5.3.4"}},
               {7, {"4.2.1", "4.1.8", "4.3.5", "5.4.300", "5.4.0", "4.4.7"}},
               {30, {"5.2.2", "5.2.121", "550", "551", "5.0.0", "5.1.0", "5.1.4", "999", "-100"}}};
  for (const auto &[days, codes] : cases)
    for (const std::string code : codes)
      for (const std::string &source : {"¤POP¤K7¤" + code + "\t", "C1\t" + code}) {
        bounces.Clear();
        bounces.AddLine("a@x\t" + source + "\t20240101");
        const TDateTime last = IncDay(TDateTime(2024, 1, 1), days);
        EXPECT_EQ(After("", last).size(), 1u) << source;
        EXPECT_EQ(After("", days ? IncSecond(last, 1) : TDateTime(2099, 1, 1)).size(), days ? 0u : 1u) << source;
      }
}

TEST_F(RoutingBounces, WhatSomebodyHasSetCountsAndWhatAnEarlierVersionWroteOfItselfDoesnt) {
  causes.LoadBouncesDef(AssetsFolder());
  for (const char *line : {"blocked@x\t¤POP¤K7¤5.7.1\t\t20240101", "full@x\t¤POP¤K7¤5.2.2\t\t20240101"})
    bounces.AddLine(line);
  const TDateTime later(2025, 1, 1);
  EXPECT_THAT(After("rc_Refused=0¤1", later), ElementsAre("blocked@x"));
  EXPECT_THAT(After("rc_Refused=0¤1\r\nrc_Unreachable=0¤1\r\nrc_MailboxFull=0¤1", later), ElementsAre());
  EXPECT_THAT(After("rc_Unreachable=0¤1\r\nrc_MailboxFull=1¤900", later), ElementsAre("full@x"));
}

TEST_F(RoutingBounces, CausesAndSettingsComeBackAsTheyWereSaved) {
  ASSERT_EQ(causes.Causes().size(), 4u);
  EXPECT_EQ(causes.GetCauseText("552"), "rc_Full");
  EXPECT_EQ(causes.GetCauseText("999"), "");
  EXPECT_TRUE(causes.Causes()[2].Hard);
  EXPECT_FALSE(causes.Causes()[2].Configurable);
  EXPECT_TRUE(causes.Remove("rc_none"));
  WriteFile(folder / "BouncesDef.dat", Latin("[Causes]\r\n0=50%25%2B1¤soft¤1¤cfg\r\n"));
  causes.LoadBouncesDef(folder.Path());
  causes.SaveBouncesDef(folder.Path());
  causes.LoadBouncesDef(folder.Path());
  EXPECT_EQ(causes.Causes()[0].Name, "50%+1");

  TIni options(Latin("[Options]\r\nKept=1\r\n[BouncesCauses]\r\nrc_Old=1¤3\r\n"));
  TRoutingCauseSettings settings = LoadRoutingBouncesConfig(options, causes);
  settings[1] = {.Cause = "rc_New", .Active = true, .Days = 9};
  SaveRoutingBouncesConfig(options, settings);
  EXPECT_EQ(options.ReadString("BouncesCauses", "rc_Old"), Latin("1¤3"));
  EXPECT_EQ(options.ReadString("BouncesCauses", "rc_New"), Latin("1¤9"));
  EXPECT_TRUE(options.ReadBool("Options", "Kept"));
}

TEST_F(RoutingBounces, TheDeliveredCausesAreWhole) {
  causes.LoadBouncesDef(AssetsFolder());
  EXPECT_EQ(causes.Causes().size(), 8u);
  EXPECT_EQ(causes.GetCauseText("5.1.1"), "rc_NoMailbox");
  EXPECT_EQ(causes.GetCauseText(TBounceCauses::NoCode), "rc_NoReason");
  EXPECT_EQ(causes.Causes().back().Name, TBounceCauses::OtherCause);
}
