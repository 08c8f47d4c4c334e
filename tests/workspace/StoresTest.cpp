/*
 * Checks what is read back from small files on the disk: the list of recently used campaigns, and
 * the names, dates and send counts in the list of campaigns. Most files are written by hand here,
 * so the tests also fix the format that is read. Each test works in a temporary folder of its own,
 * and its steps build on one another, so their order matters.
 */
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignPreferences.h"
#include "campaign/Record.h"
#include "shared/Dates.h"
#include "shared/Ini.h"
#include "support/TemporaryFolder.h"
#include "workspace/CampaignList.h"
#include "workspace/RecentCampaigns.h"
#include <QString>
#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(RecentCampaigns, NineAreKept) {
  const TTemporaryFolder disk;
  const auto folder = [&](int number) { return disk / ("c" + std::to_string(number) + "/"); };
  TRecentCampaigns recent;
  recent.MruCampaignsLoad(disk.Path());
  // Ten are added and nine kept: c0, the oldest, falls out.
  for (int number = 0; number < 10; ++number) {
    ForcePath(folder(number));
    recent.MruCampaignsAdd(folder(number));
  }
  EXPECT_EQ(recent.Folders().size(), 9u);
  // Adding c3 again moves it to the front instead of listing it twice. c9 is taken out by hand,
  // and c8 loses its folder, so it is missing after the next load. That leaves 3, 7, 6, 5, 4, 2,
  // 1. Nothing is saved explicitly before the second object loads: adding and deleting have
  // already written the list.
  recent.MruCampaignsAdd(folder(3));
  recent.MruCampaignsDelete(folder(9));
  std::filesystem::remove(folder(8));

  TRecentCampaigns read;
  read.MruCampaignsLoad(disk.Path());
  EXPECT_THAT(read.Folders(), ElementsAre(folder(3), folder(7), folder(6), folder(5), folder(4), folder(2), folder(1)));
  // Only c7 exists in the new place, so only its entry changes; c3 keeps its old path.
  ForcePath(disk / "moved/c7");
  read.MruUpdateFolders(disk.Path(), disk / "moved/");
  EXPECT_THAT(std::vector(read.Folders().begin(), read.Folders().begin() + 2),
              ElementsAre(folder(3), disk / "moved/c7/"))
      << "one that stayed behind is still found";

  // Number 2 is missing. The folder c4 does exist, so it is the gap alone that keeps it out.
  WriteFile(disk / "Campaigns.ini",
            "[RecentCampaigns]\n0=" + folder(1) + "\n1=" + folder(2) + "\n3=" + folder(4) + "\n");
  read.MruCampaignsLoad(disk.Path());
  EXPECT_THAT(read.Folders(), ElementsAre(folder(1), folder(2))) << "reading stops at the gap";
}

TEST(CampaignList, NamesDatesAndSummaries) {
  const TTemporaryFolder disk;
  // "open" is left out because it is passed as the open campaign, "deleted" because only a
  // leftover is in it. For "zéro" an empty Content.html is enough.
  for (const char *name : {"été", "Automne", "zéro/Html", "open", "deleted/Html", RecordsFolder})
    ForcePath(disk / name);
  WriteFile(disk / "zéro/Html/Content.html", "");
  WriteFile(disk / "deleted/.pen", "somebody has it open"); // a sync tool leaves that
  WriteFile(disk / "été/PREFERENCES.INI",
            "[Others]\nCampaignID=07D8021D0B29\nDestCount=12\nStartSendCmp=200803051130\n[History]\nSendCount=7\n");
  WriteFile(disk / "Automne/Preferences.ini",
            "[Others]\nCampaignID=" + std::string(TCampaignPreferences::SampleId) + "\n");
  ForcePath(disk / "Zukunft");
  WriteFile(disk / "Zukunft/Preferences.ini", "[Others]\nCampaignID=" + EncodeDateID(TDateTime(2999, 1, 1)) + "\n");
  const auto campaigns = GetCampaigns(disk.Path(), disk / "open/");
  std::vector<std::string> names;
  for (const auto &campaign : campaigns) names.push_back(campaign.Name);
  // Sorted as a reader expects, without regard to case or accents: by bytes "Zukunft" would stand
  // before "zéro", and "été" at the very end.
  EXPECT_THAT(names, ElementsAre("Automne", "été", "zéro", "Zukunft"));
  EXPECT_FALSE(campaigns[0].Date) << "the example was made nowhere";
  // The id is the date in hexadecimal: 07D8 is 2008, 02 the month, 1D the 29th, 0B 11 hours and 29
  // 41 minutes.
  EXPECT_EQ(campaigns[1].Date, TDateTime(2008, 2, 29, 11, 41));
  EXPECT_FALSE(campaigns[3].Date) << "a clock was wrong";
  const TCampaignSummary summary = SummaryOf(disk / "été/");
  EXPECT_EQ(summary.DestCount, 12);
  EXPECT_EQ(summary.SendCount, 7);
  EXPECT_EQ(summary.FirstSend, TDateTime(2008, 3, 5, 11, 30));
  EXPECT_TRUE(summary.Tracked);
  EXPECT_FALSE(SummaryOf(disk / "zéro/").Tracked);
  EXPECT_TRUE(IsTracked(disk / "été/"));
  EXPECT_FALSE(IsTracked(disk / "zéro/"));
  const std::string record = RecordPlacesOf(disk / "été/", RecordIdOf(disk / "été/")).Shared;
  ForcePath(record);
  std::string keys;
  // Nine keys of 22 characters, one for each letter. The preferences say 7 and the record has 9:
  // the summary gives 9, not the sum of 16.
  for (const char person : std::string_view("abcdefghi")) keys += " " + std::string(22, person);
  WriteFile(record + "1-2.sent", "sent 1 1-2 there 1 - 1\n?" + keys + "\n+\ne 1-2\n");
  EXPECT_EQ(SummaryOf(disk / "été/").SendCount, 9) << "colleagues have sent the rest";

  TIni settings = TIni::FromFile(disk / "été/PREFERENCES.INI");
  // The same campaign with a start in the future: its 7 and the nine keys are still on the disk,
  // but count for nothing until then.
  settings.WriteString("Others", "StartSendCmp", "299903051130");
  settings.SaveTo(disk / "été/PREFERENCES.INI");
  const TCampaignSummary planned = SummaryOf(disk / "été/");
  EXPECT_EQ(planned.SendCount, 0) << "the platform has them, nobody has got it";
  EXPECT_EQ(planned.Planned, TDateTime(2999, 3, 5, 11, 30));
  EXPECT_FALSE(planned.FirstSend);

  const TDateTime ahead = IncMinute(TDateTime::Now(), 10); // by the clock of a colleague who sends now
  settings.WriteString("Others", "StartSendCmp", FormatDateTime("yyyymmddhhnn", ahead));
  settings.SaveTo(disk / "été/PREFERENCES.INI");
  EXPECT_TRUE(SummaryOf(disk / "été/").Planned);
  // The name of this record begins with the start in seconds, in hexadecimal and UTC. The older
  // record "1-2" was there all along and didn't end the planned state; one that starts at the
  // planned time does, though by this clock it is still ten minutes away.
  const std::string id = QString::number(LocalToUTC(ahead).Milliseconds() / 1000, 16).toStdString() + "-3";
  WriteFile(record + id + ".sent", "sent 1 " + id + " there 1 - 1\n?" + keys + "\n");
  const TCampaignSummary running = SummaryOf(disk / "été/");
  EXPECT_FALSE(running.Planned);
  EXPECT_TRUE(running.FirstSend);
}
