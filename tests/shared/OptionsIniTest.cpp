#include "shared/OptionsIni.h"
#include "base/Files.h"
#include "shared/Dates.h"
#include "support/TemporaryFolder.h"
#include <gtest/gtest.h>

TEST(OptionsIni, JobsAreDueAfterSevenDays) {
  const TTemporaryFolder folder;
  const auto dueAfter = [&](const std::string &day) {
    WriteFile(folder / "Options.Ini", "[JobsMade]\r\nAbusesID=" + day + "\r\n");
    return HaveToMakeJob(folder.Path(), DatedJob::RoutingIds);
  };
  const auto daysAgo = [](int days) { return FormatDateTime("yyyymmdd", IncDay(TDateTime::Now(), -days)); };
  EXPECT_TRUE(HaveToMakeJob(folder.Path(), DatedJob::RoutingIds));
  EXPECT_TRUE(dueAfter("soon"));
  EXPECT_TRUE(dueAfter("20241399"));
  EXPECT_TRUE(dueAfter(daysAgo(7)));
  EXPECT_FALSE(dueAfter(daysAgo(6)));
  EXPECT_TRUE(dueAfter(daysAgo(30)));
  MemJobMade(folder.Path(), DatedJob::RoutingIds);
  EXPECT_FALSE(HaveToMakeJob(folder.Path(), DatedJob::RoutingIds));
}

TEST(OptionsIni, TagsAndLists) {
  const TTemporaryFolder folder;
  EXPECT_EQ(GetLatestAbusesTag(folder.Path()), "0");
  EXPECT_EQ(GetCompressionMethod(folder.Path()), CompressionMethod::Deflate);
  EXPECT_TRUE(FirstSpellLaunch(folder.Path()));
  WriteFile(folder / "Options.Ini", "[Options]\r\nCompressType=7\r\n[LiveSpell]\r\n");
  SetLatestAbusesTag(folder.Path(), "123");
  EXPECT_EQ(GetLatestAbusesTag(folder.Path()), "123");
  EXPECT_EQ(GetCompressionMethod(folder.Path()), CompressionMethod::Stored);
  EXPECT_FALSE(FirstSpellLaunch(folder.Path()));
  EXPECT_EQ(CleanIniSectionListIdx({"1=a", "2=", "3=b=c", "d"}), (std::vector<std::string>{"a", "b=c"}));
  const std::string text = "[generics]\r\ninfo@\r\n\r\n;x=1\r\n[spamtraps]\r\n^a\r\ncut";
  EXPECT_EQ(ReadSection("GENERICS", text), (std::vector<std::string>{"info@", ";x=1"}));
  EXPECT_EQ(ReadSection("spamtraps", text), (std::vector<std::string>{"^a"}));
  EXPECT_TRUE(ReadSection("none", text).empty());
}
