/*
 * Exercises the dated zip copies of a folder of address lists: making one, thinning out the old
 * ones and putting one back. The fixture gives each test a temporary folder with two blocked
 * addresses and the French date order, because the language decides how a copy is named. File
 * times are set by hand where a copy has to look old. Restoring is tested together with
 * CountFreed, which must be asked before RestoreLists, as afterwards there is no difference left
 * to count.
 */
#include "launch/ListBackups.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "shared/Archive.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <filesystem>
#include <gmock/gmock.h>
#include <utility>

using namespace testing;
using namespace std::chrono_literals;

class Backups : public Test {
protected:
  Backups() {
    SetLanguage("fr");
    AddToBlacklist(folder + ListName::DefaultEmails, {"a@x.example", "b@x.example"});
  }
  // The language outlives the fixture, so it is put back for the tests that follow.
  ~Backups() override { SetLanguage("us"); }
  void Age(const std::string &name, std::chrono::hours age) const {
    std::filesystem::last_write_time(folder + name, std::filesystem::file_time_type::clock::now() - age);
  }
  std::vector<std::string> Entries() const {
    TDataList list;
    LoadList(list, folder + ListName::DefaultEmails);
    std::vector<std::string> entries;
    for (const TRow row : list.Rows()) entries.emplace_back(row.GetField(0));
    return entries;
  }
  TTemporaryFolder disk;
  // Must stay below disk: members are initialised in the order of declaration, and this one reads
  // disk.
  const std::string folder = disk.Path();
  const TDateTime today = TDateTime::Now();
};

TEST_F(Backups, OneADayAndTheOldestGo) {
  const std::string first = BackUpLists(folder);
  EXPECT_EQ(FileNameOf(first), FormatDateTime("dd-mm-yyyy", today) + ".zip");
  EXPECT_EQ(BackUpLists(folder), first);
  EXPECT_EQ(ListBackups(folder).size(), 1u);
  // A folder of somebody who keeps other archives there.
  for (const char *name : {"customers.zip", "1-2-3.zip", "01-02-2026-old.zip", "99-99-2026.zip"})
    WriteFile(folder + name, "");
  // Nine copies, from 90 days old (10-01-2020) to 82 days old (18-01-2020), so that name and file
  // time give the same order.
  for (int day = 10; day < 19; ++day) {
    const std::string name = std::to_string(day) + "-01-2020.zip";
    WriteFile(folder + name, "");
    Age(name, 24h * (100 - day));
  }
  KeepBackups(folder, 7);
  std::vector<std::string> left;
  for (const TListBackup &backup : ListBackups(folder)) left.push_back(FileNameOf(backup.Path).substr(0, 2));
  EXPECT_EQ(left.size(), 7u);
  // The first entry is today's copy, whose day varies, so it is left out. With it, 18 down to 13
  // make the seven that were to be kept.
  EXPECT_THAT(std::vector(left.begin() + 1, left.end()), ElementsAre("18", "17", "16", "15", "14", "13"));
  // 7 copies and the 4 archives with other names, which KeepBackups must leave alone.
  EXPECT_EQ(GetFiles(folder, "*.zip").size(), 11u);
}

/// A colleague may make links in a shared folder; the copy is made with this person's rights.
TEST_F(Backups, PrivateFilesAreNotCopied) {
  const TTemporaryFolder home;
  WriteFile(home / "key", "secret");
  std::filesystem::create_symlink(home / "key", folder + "Stop.dbe");
  EXPECT_EQ(ReadFromArchive(BackUpLists(folder), "Stop.dbe"), "");
}

TEST_F(Backups, ANameThatMeansAnotherDayElsewhereStays) {
  SetLanguage("us");
  const TDateTime october(2026, 10, 11);
  // The American order writes 11 October as 10-11-2026, which is how the French order writes 10
  // November.
  const std::string english = BackUpLists(folder, false, october);
  EXPECT_EQ(FileNameOf(english), "10-11-2026.zip");
  // 30 days lie between these two dates; the older file time shows that the existing copy isn't of
  // the day now being saved.
  Age("10-11-2026.zip", 24h * 30);
  SetLanguage("fr");
  EXPECT_EQ(FileNameOf(BackUpLists(folder, false, TDateTime(2026, 11, 10))), "10-11-2026 (2).zip");
  EXPECT_EQ(ListBackups(folder).size(), 2u);
}

TEST_F(Backups, ColleaguesOfOtherLanguagesKeepAsManyDays) {
  const std::string french = BackUpLists(folder);
  SetLanguage("us");
  EXPECT_EQ(BackUpLists(folder), french);
  for (const auto &[name, days] : {std::pair("30-12-2020.zip", 1),
                                   {"12-30-2020.zip", 1},
                                   {"29-12-2020.zip", 2},
                                   {"12-29-2020.zip", 2},
                                   {"28-12-2020.zip", 3}}) {
    WriteFile(folder + name, ""); // of before
    Age(name, 24h * days);
  }
  // Days are counted, not files: one copy of today, two of yesterday and two of the day before
  // make 5, and the third day back goes.
  KeepBackups(folder, 3);
  EXPECT_EQ(ListBackups(folder).size(), 5u);
  EXPECT_FALSE(FileExists(folder + "28-12-2020.zip"));
}

TEST_F(Backups, RestoringTellsWhoWouldBeWrittenToAgain) {
  ChangeUnsettled(folder, [](TUnsettledPeople &people) { people = {{"1234567890123456789012", "DefaultEmails.dbe"}}; });
  const std::string backup = BackUpLists(folder);
  AddToBlacklist(folder + ListName::DefaultEmails, {"c@x.example", "d@x.example", "e@x.example"});
  // In capitals, to show that case doesn't matter when an address is looked up in another list.
  AddToBlacklist(folder + "Later.dbe", {"D@x.example"});
  ChangeUnsettled(folder, [](TUnsettledPeople &people) {
    people = {{"f@x.example", "DefaultEmails.dbe", TClaim::Doubtful}};
  });
  // c, d and e came after the copy, but d is also in Later.dbe, which a restore leaves in place,
  // so 2 are freed. The doubtful f isn't counted.
  EXPECT_EQ(CountFreed(folder, backup), 2) << "one stays in a list that the copy doesn't know";
  RestoreLists(folder, backup);
  EXPECT_THAT(Entries(), ElementsAre("a@x.example", "b@x.example"));
  EXPECT_TRUE(FileExists(folder + "Later.dbe"));
  // The entry from the copy is joined with the present one instead of replacing it.
  EXPECT_EQ(LoadUnsettled(folder).size(), 2u) << "nobody who said no is forgotten";
  EXPECT_EQ(CountFreed(folder, backup), 0);

  WriteFile(folder + "01-01-2020.zip", "damaged");
  EXPECT_THROW(RestoreLists(folder, folder + "01-01-2020.zip"), ETovarelle);
  // A damaged archive must fail before the lists are touched, and the loop below checks that no
  // half-written file stays behind.
  EXPECT_EQ(Entries().size(), 2u);
  for (const auto &entry : std::filesystem::directory_iterator(folder))
    EXPECT_FALSE(IsSaveLeftover(entry.path().string())) << entry.path();
}
