#include "reports/ResultsMerge.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "reports/ClickedCampaign.h"
#include "shared/Ciphers.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <gmock/gmock.h>
#include <sys/stat.h>

using namespace testing;

namespace {

const std::string Anne = lowercaseStringToMd5("anne@x.example"), Bob = lowercaseStringToMd5("bob@x.example");

class ResultsMerge : public Test, protected TClickedCampaign {
protected:
  TMergeCounters Merge(const std::string &delivered) {
    WriteFile(campaign + "Tracking/Results.last", delivered);
    return MergeNewResults(campaign, lists);
  }
  std::vector<std::string> Lines(const std::string &name) const {
    std::vector<std::string> lines = StringToList(Replace(ReadFile(campaign + name), "\r\n", "\n"), '\n');
    if (!lines.empty()) lines.erase(lines.begin());
    std::erase(lines, "");
    return lines;
  }
  std::vector<std::string> Results() const { return Lines("Tracking/Results.txt"); }
  int64_t Counted(const char *entry) const {
    const std::string text = TIni::FromFile(campaign + "Html/Included.ini").ReadString("TrackedLinksEntries", entry);
    return converttoint(text.substr(text.rfind('\xA4') + 1));
  }
};

std::string Stored(const std::string &stamp, const std::string &key, const std::string &rest) {
  return stamp + "\t" + key + "\t" + rest;
}

TEST_F(ResultsMerge, AClickNeedsAnOpeningInTheTwoHoursBefore) {
  EXPECT_EQ(Merge("202412240830\t" + Anne + "\t-1\r\n202412240829\t" + Bob + "\t-1\r\n"), (TMergeCounters{2, 0, 2, 0}));
  EXPECT_EQ(Merge("202412241030\t" + Anne + "\t1\r\n202412241030\t" + Bob + "\t1\tFR\t75\tParis\t48.8\t2.3\r\n"),
            (TMergeCounters{3, 2, 1, 0}));
  EXPECT_THAT(Results(), UnorderedElementsAre(Stored("202412240830", Anne, "-1\t\t\t\t\t\t"),
                                              Stored("202412241030", Anne, "1\t\t\t\t\t\t"),
                                              Stored("202412240829", Bob, "-1\t\t\t\t\t\t"),
                                              Stored("202412241028", Bob, "-1\t1\tFR\t75\tParis\t48.8\t2.3"),
                                              Stored("202412241030", Bob, "1\t\tFR\t75\tParis\t48.8\t2.3")));
  EXPECT_EQ(Counted("N0"), 3) << "the opening has got an entry in front";
  EXPECT_EQ(Counted("N1"), 7);
}

TEST_F(ResultsMerge, MarksDuplicatesOneAfterTheOtherAndKeepsTheOrder) {
  Merge("202412240830\t" + Anne + "\t-1\r\n");
  EXPECT_THAT(Lines("Recipients/Recipients.txt"), ElementsAre("Zoe@x.example\t\t\t\t", "anne@x.example\t1\t1\t\t",
                                                              "bob@x.example\t\t\t\t", "Anne@x.example\t\t\t\t"));
  Merge("202412240831\t" + Anne + "\t-1\r\n202412240832\t" + Anne + "\t-1\r\n");
  EXPECT_THAT(Lines("Recipients/Recipients.txt"), ElementsAre("Zoe@x.example\t\t\t\t", "anne@x.example\t1\t1\t\t",
                                                              "bob@x.example\t\t\t\t", "Anne@x.example\t1\t1\t\t"));
}

TEST_F(ResultsMerge, WhoBouncedStaysKnownAsSuch) {
  WriteList("anne@x.example\t2\t\t\t\r\n");
  Merge("202412240830\t" + Anne + "\t-1\r\n");
  EXPECT_THAT(Lines("Recipients/Recipients.txt"), ElementsAre("anne@x.example\t2\t1\t\t"));
}

TEST_F(ResultsMerge, AnUnsubscriptionReachesEachTickedListOnce) {
  const std::string click = "\t" + Bob + "\t2\r\n";
  EXPECT_EQ(Merge("202412240830" + click + "202412240831" + click), (TMergeCounters{3, 0, 1, 2}));
  for (const char *name : {"One.dbe", "Two.dbe"}) {
    const std::string list = ReadFile(lists + name);
    EXPECT_NE(list.find("bob@x.example"), std::string::npos) << name;
    EXPECT_EQ(list.find("bob@x.example"), list.rfind("bob@x.example")) << name;
  }
  EXPECT_FALSE(FileExists(folder / "Evil.dbe") || FileExists(lists + "Gone.dbe"));
}

TEST_F(ResultsMerge, SkipsWhatIsNoHitAndKeepsTheRest) {
  std::string blank = Anne;
  std::ranges::replace(blank, '+', ' ');
  EXPECT_EQ(Merge("202412240830\t" + lowercaseStringToMd5("stranger@x.example") +
                  "\t-1\r\n" //
                  "202412240830\t" +
                  Anne +
                  "\r\n" //
                  "2024122408x0\t" +
                  Anne +
                  "\t-1\r\n" //
                  "202413240830\t" +
                  Anne +
                  "\t-1\r\n" //
                  "202412240830\t" +
                  Anne +
                  "\tone\r\n\r\n" //
                  "202412240831\t" +
                  blank +
                  "\t-1\t1\r\n" //
                  "202412240832\t" +
                  Anne + "\t-1\tFR\t75\tPa"),
            (TMergeCounters{1, 0, 1, 0}));
  EXPECT_THAT(Results(), ElementsAre(Stored("202412240831", Anne, "-1\t1\t\t\t\t\t")));
}

TEST_F(ResultsMerge, OrdersByPersonTimeAndLink) {
  Merge("202412240900\t" + Bob + "\t1\r\n202412240900\t" + Bob + "\t-1\r\n202412240800\t" + Anne + "\t-1\r\n");
  Merge("202412240700\t" + Bob + "\t-1\r\n202412240900\t" + Anne + "\t-1\r\n");
  std::vector<std::string> expected = {
      Stored("202412240800", Anne, "-1\t\t\t\t\t\t"), Stored("202412240900", Anne, "-1\t\t\t\t\t\t"),
      Stored("202412240700", Bob, "-1\t\t\t\t\t\t"),  Stored("202412240858", Bob, "-1\t1\t\t\t\t\t"),
      Stored("202412240900", Bob, "-1\t\t\t\t\t\t"),  Stored("202412240900", Bob, "1\t\t\t\t\t\t")};
  if (LowerText(Bob) < LowerText(Anne)) std::rotate(expected.begin(), expected.begin() + 2, expected.end());
  EXPECT_EQ(Results(), expected);
}

TEST_F(ResultsMerge, ChangesNothingUnlessAllCanBeWritten) {
  const TFiles listsBefore = FilesBelow(lists);
  ForcePath(campaign + "Tracking/Results.txt/"); // a folder in its place
  const std::string delivered = "202412240830\t" + Bob + "\t2\r\n";
  WriteFile(campaign + "Tracking/Results.last", delivered);
  const TFiles before = FilesBelow(campaign);
  EXPECT_THROW(MergeNewResults(campaign, lists), ETovarelle);
  EXPECT_EQ(FilesBelow(campaign), before);
  EXPECT_EQ(FilesBelow(lists), listsBefore);
  std::filesystem::remove(campaign + "Tracking/Results.txt");
  EXPECT_EQ(MergeNewResults(campaign, lists), (TMergeCounters{2, 0, 1, 1}));
  EXPECT_FALSE(IsMergeDue(campaign));
  const TFiles after = FilesBelow(campaign);
  EXPECT_EQ(MergeNewResults(campaign, lists), TMergeCounters());
  EXPECT_EQ(FilesBelow(campaign), after);
}

TEST_F(ResultsMerge, AListThatCantBeReadIsNeverSaved) {
  const std::string list = campaign + "Recipients/Recipients.txt";
  std::filesystem::remove(list);
  ForcePath(list + "/");
  const std::string delivered = "202412240830\t" + Bob + "\t-1\r\n";
  EXPECT_THROW(Merge(delivered), ETovarelle);
  EXPECT_EQ(ReadFile(campaign + "Tracking/Results.last"), delivered);
  EXPECT_FALSE(FileExists(campaign + "Tracking/Results.txt"));
}

TEST_F(ResultsMerge, AnUnsubscriptionThatNoListTookStaysDue) {
  std::filesystem::remove(lists + "One.dbe");
  std::filesystem::remove(lists + "Two.dbe");
  ForcePath(lists + "DefaultEmails.dbe/");
  EXPECT_THROW(Merge("202412240830\t" + Bob + "\t2\r\n"), ETovarelle);
  EXPECT_TRUE(IsMergeDue(campaign));
  std::filesystem::remove(lists + "DefaultEmails.dbe");
  EXPECT_EQ(MergeNewResults(campaign, lists), TMergeCounters()) << "the hits count already";
  EXPECT_THAT(ReadFile(lists + "DefaultEmails.dbe"), HasSubstr("bob@x.example"));
}

TEST_F(ResultsMerge, RebuildsFromTheArchive) {
  EXPECT_EQ(RebuildResults(campaign, lists), TMergeCounters());
  EXPECT_FALSE(FileExists(campaign + "Tracking/Results.txt"));
  Merge("202412240830\t" + Anne + "\t-1\r\n");
  Merge("202412240930\t" + Anne + "\t1\r\n");
  const std::vector<std::string> results = Results(), recipients = Lines("Recipients/Recipients.txt");
  WriteFile(campaign + "Tracking/Results.txt", "spoiled\r\n");
  WriteFile(campaign + "Tracking/Results.last", "202412240930\t" + Bob + "\t-1\r\n");
  EXPECT_EQ(RebuildResults(campaign, lists), (TMergeCounters{3, 1, 2, 0}));
  EXPECT_THAT(Results(), IsSupersetOf(results));
  EXPECT_EQ(Results().size(), 3u);
  EXPECT_EQ(Lines("Recipients/Recipients.txt").at(1), recipients.at(1));
  EXPECT_EQ(FilesBelow(campaign + "Tracking/DNL/").size(), 3u);

  WriteList("stranger@x.example\t\t\t\t\r\n");
  const TFiles before = FilesBelow(campaign);
  EXPECT_EQ(RebuildResults(campaign, lists), TMergeCounters());
  EXPECT_EQ(FilesBelow(campaign), before) << "no hit is known any more: the old results stay";
}

} // namespace
