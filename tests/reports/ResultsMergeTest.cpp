#include "reports/ResultsMerge.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ForeignFiles.h"
#include "campaign/LateFiles.h"
#include "campaign/SeenFiles.h"
#include "campaign/StoredText.h"
#include "campaign/WrittenText.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListFiles.h"
#include "deliverability/lists/Rowlists.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "engine/hashing/HashFile.h"
#include "message/TrackedLinks.h"
#include "message/UnsubscribeClicks.h"
#include "reports/ClickedCampaign.h"
#include "reports/LinkCounters.h"
#include "reports/SentMessages.h"
#include "shared/Ciphers.h"
#include "shared/Dates.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <chrono>
#include <ctime>
#include <fcntl.h>
#include <functional>
#include <gmock/gmock.h>
#include <optional>
#include <sys/stat.h>
#include <thread>
#include <utility>

using namespace testing;

namespace {

const std::string Anne = lowercaseStringToMd5("anne@x.example"), Bob = lowercaseStringToMd5("bob@x.example");

class ResultsMerge : public Test, protected TClickedCampaign {
protected:
  TMergeCounters Merge(const std::string &delivered) {
    WriteFile(campaign + "Tracking/Results.last", delivered);
    return MergeNewResults(campaign, {lists});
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
                                              Stored("202412241030", Bob, "-1\t1\tFR\t75\tParis\t48.8\t2.3"),
                                              Stored("202412241030", Bob, "1\t\tFR\t75\tParis\t48.8\t2.3")));
  EXPECT_EQ(Counted("N0"), 3) << "the opening has got an entry in front";
  EXPECT_EQ(Counted("N1"), 7);
  const TMergeCounters both = Merge("202412250900\t" + Anne + "\t5\r\n202412250900\t" + Anne + "\t-1\r\n");
  EXPECT_EQ(both, (TMergeCounters{2, 1, 1, 0})) << "the pictures came a moment later";
}

TEST_F(ResultsMerge, MarksDuplicatesOneAfterTheOtherAndKeepsTheOrder) {
  Merge("202412240830\t" + Anne + "\t-1\r\n");
  EXPECT_THAT(Lines("Recipients/Recipients.txt"), ElementsAre("Zoe@x.example\t\t\t\t", "anne@x.example\t1\t1\t\t",
                                                              "bob@x.example\t\t\t\t", "Anne@x.example\t\t\t\t"));
  Merge("202412240831\t" + Anne + "\t-1\r\n202412240832\t" + Anne + "\t-1\r\n");
  EXPECT_THAT(Lines("Recipients/Recipients.txt"), ElementsAre("Zoe@x.example\t\t\t\t", "anne@x.example\t1\t1\t\t",
                                                              "bob@x.example\t\t\t\t", "Anne@x.example\t1\t1\t\t"));
}

/// A synchronizing tool brings them with the time at which they were written.
TEST_F(ResultsMerge, FilesWithNewResultsAreNotTakenForLateOnes) {
  const std::string mark = TSeenFiles::NewMark();
  for (const char *name : {CampaignFile::Preferences, CampaignFile::Header}) {
    TIni ini = TIni::FromFile(campaign + name);
    TSeenFiles::CountSave(ini, mark, true);
    if (name == std::string(CampaignFile::Preferences)) NoteFiles(ini, TFileSet(campaign), campaign);
    ini.SaveTo(campaign + name);
  }
  Merge("202412240830\t" + Anne + "\t-1\r\n");
  const auto bring = [this](const char *name) {
    const timespec written[2] = {{std::time(nullptr) - 10, 0}, {std::time(nullptr) - 10, 0}};
    EXPECT_EQ(utimensat(AT_FDCWD, (campaign + name).c_str(), written, 0), 0);
  };
  for (const char *name : {CampaignFile::Included, CampaignFile::Recipients}) bring(name);
  EXPECT_THAT(LateFiles(campaign), IsEmpty());
  WriteFile(campaign + CampaignFile::Included, "");
  bring(CampaignFile::Included);
  EXPECT_THAT(LateFiles(campaign), ElementsAre(CampaignFile::Included));
}

TEST_F(ResultsMerge, WhoBouncedStaysKnownAsSuch) {
  WriteList("anne@x.example\t2\t\t\t\r\n");
  Merge("202412240830\t" + Anne + "\t-1\r\n");
  EXPECT_THAT(Lines("Recipients/Recipients.txt"), ElementsAre("anne@x.example\t2\t1\t\t"));
}

TEST_F(ResultsMerge, AnUnsubscriptionReachesEachTickedListOnce) {
  const std::string click = "\t" + Bob + "\t2\r\n";
  EXPECT_EQ(Merge("202412240830" + click + "202412240831" + click), (TMergeCounters{3, 0, 1, 2, 1}));
  for (const char *name : {"One.dbe", "Two.dbe"}) {
    const std::string list = ReadFile(lists + name);
    EXPECT_NE(list.find("bob@x.example"), std::string::npos) << name;
    EXPECT_EQ(list.find("bob@x.example"), list.rfind("bob@x.example")) << name;
  }
  EXPECT_FALSE(FileExists(folder / "Evil.dbe") || FileExists(lists + "Gone.dbe"));
}

TEST_F(ResultsMerge, AnUnsubscriptionReachesAListWhoseNameIsInTheCampaignsCharset) {
  TIni settings = TIni::FromFile(campaign + "Preferences.ini"), header = TIni::FromFile(campaign + "Header.ini");
  settings.EraseSection("Blacklists");
  settings.WriteString("Blacklists", "0", EncodeStored("Όχι.dbe", 1253));
  settings.SaveTo(campaign + "Preferences.ini");
  header.WriteString("Others", "Charset", "windows-1253");
  header.SaveTo(campaign + "Header.ini");
  WriteFile(lists + "Όχι.dbe", ReadFile(lists + "One.dbe"));
  Merge("202412240830\t" + Bob + "\t2\r\n");
  EXPECT_THAT(ReadFile(lists + "Όχι.dbe"), HasSubstr("bob@x.example"));
}

TEST_F(ResultsMerge, WhoWasTakenOffABlocklistStaysOffWhenTheResultsAreMadeAnew) {
  TIni settings = TIni::FromFile(campaign + "Preferences.ini");
  settings.WriteString("Tracking", "IDCMP", "1"); // it was sent from here
  settings.SaveTo(campaign + "Preferences.ini");
  const std::string stranger = lowercaseStringToMd5("stranger@x.example");
  Merge("202412240830\t" + Bob + "\t2\r\n202412240830\t" + Anne + "\t2\r\n202412240830\t" + stranger + "\t2\r\n");
  EXPECT_EQ(RebuildResults(campaign, {lists}).Unsubscribed, 0) << "all stood there";
  for (const char *name : {"One.dbe", "Two.dbe"}) RemoveFromList(lists + name, {"bob@x.example"});
  WriteFile(lists + "Two.dbe", ""); // lost
  const TMergeCounters counters = RebuildResults(campaign, {lists});
  EXPECT_EQ(counters.Unsubscriptions, 2);
  EXPECT_EQ(counters.Unsubscribed, 1);
  for (const char *name : {"One.dbe", "Two.dbe"})
    EXPECT_THAT(ReadFile(lists + name), AllOf(HasSubstr("anne@x.example"), Not(HasSubstr("bob@x.example"))));
}

/// Somebody has copied his campaigns, and nothing else.
TEST_F(ResultsMerge, WhoHadUnsubscribedSaysNoOnAnotherComputerToo) {
  TIni settings = TIni::FromFile(campaign + CampaignFile::Preferences);
  settings.WriteString("Tracking", "IDCMP", "letter");
  settings.SaveTo(campaign + CampaignFile::Preferences);
  Merge("202412240830\t" + Bob + "\t2\r\n202412240830\t" + Anne + "\t1\r\n");
  const std::string others = lists + "Other/";
  ForcePath(others);
  RememberMessages({&campaign, 1}, others);
  const auto rows = ReadRowlists(others, {others + ListName::DefaultEmails}).Lists;
  EXPECT_TRUE(rows->IsInBlackList("bob@x.example"));
  EXPECT_FALSE(rows->IsInBlackList("anne@x.example"));
}

TEST_F(ResultsMerge, WhoIsTakenOffABlocklistStaysOffUntilHeUnsubscribesAgain) {
  const std::string stranger = lowercaseStringToMd5("stranger@x.example");
  for (const char *name : {"One.dbe", "Two.dbe"}) {
    AddToBlacklist(lists + name, {"bob@x.example", "stranger@x.example"});
    RemoveFromList(lists + name, {"bob@x.example", "stranger@x.example"});
  }
  const auto unsubscribe = [&](const std::string &stamp) {
    return Merge(stamp + "\t" + Bob + "\t2\r\n" + stamp + "\t" + stranger + "\t2\r\n").Unsubscribed;
  };
  EXPECT_EQ(unsubscribe("202412240830"), 0) << "in a campaign whose results nobody had looked at";
  const auto blocked = ReadRowlists(lists, {lists + "One.dbe"}).Lists;
  EXPECT_FALSE(blocked->IsInBlackList("bob@x.example") || blocked->IsInBlackList("stranger@x.example"));
  EXPECT_EQ(unsubscribe(FormatDateTime("yyyymmddhhnn", LocalToUTC(TDateTime::Now()))), 2);
}

TEST_F(ResultsMerge, WhoHasTheCampaignOpenSeesNoOtherMessage) {
  WriteFile(campaign + "Html/Content.html", "x");
  WriteFile(campaign + "Html/Included.ini", ReadFile(campaign + "Html/Included.ini") + "[LinksEntries]\r\nN0=x\r\n");
  Merge("202412240830\t" + Anne + "\t1\r\n"); // the opening gets its entry
  TCampaignDocument before, after;
  before.Load(campaign);
  Merge("202412240930\t" + Anne + "\t1\r\n");
  after.Load(campaign);
  EXPECT_EQ(WrittenText(before), WrittenText(after));
}

TEST_F(ResultsMerge, NoNoIsLostWhileAnotherComputerBringsMore) {
  const std::string path = campaign + ResultsFile::Unsubscribed;
  WriteFile(path, "anne@x.example\n");
  std::optional<TFolderLock> busy(lists);
  std::jthread slow([&] { HearUnsubscribed(campaign, {lists}); });
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  WriteFile(path, "bob@x.example\n");
  busy.reset();
  slow.join();
  EXPECT_EQ(ReadFileIfExists(path), "bob@x.example\n");
}

TEST_F(ResultsMerge, WhoUnsubscribedIsHeardBeforeTheResultsGo) {
  WriteFile(campaign + ResultsFile::Unsubscribed, "anne@x.example\n");
  WriteFile(campaign + ResultsFile::Delivered, "202412240830\t" + Bob + "\t2\r\n202412240830\t" + Anne + "\t1\r\n");
  HearUnsubscribed(campaign, {lists});
  EXPECT_THAT(ReadFile(lists + "One.dbe"), HasSubstr("anne@x.example"));
  EXPECT_TRUE(ReadRowlists(lists, {lists + "One.dbe"}).Lists->IsInBlackList("bob@x.example"));
}

TEST_F(ResultsMerge, TestsDontCountWhenTheyAreKeptOut) {
  const std::string settings = ReadFile(campaign + "Preferences.ini");
  const std::string hits = "202412240830\t" + Anne + "\t1\r\n202412240830\t" + Bob + "\t1\r\n";
  WriteFile(campaign + "Preferences.ini",
            Replace(settings, "[Others]\r\n", "[Others]\r\nTestEmails=ANNE@x.example;own@x.example\r\n") +
                "[Tracking]\r\nOptions=3\r\n");
  EXPECT_EQ(Merge(hits), (TMergeCounters{2, 1, 1, 0})) << "a click and its opening";
  EXPECT_THAT(Results(), Each(HasSubstr(Bob)));
  EXPECT_EQ(Counted("N1"), 6);
  EXPECT_EQ(RebuildResults(campaign, {lists}).Hits, 2);
  WriteFile(campaign + "Preferences.ini", settings);
  EXPECT_EQ(RebuildResults(campaign, {lists}).Hits, 4) << "the archive has them all";
}

TEST_F(ResultsMerge, WhoUnsubscribesIsBlockedWhenHisRowIsGone) {
  const std::string gone = lowercaseStringToMd5("gone@x.example"), unknown = lowercaseStringToMd5("unknown@x.example");
  THashFile sentTo;
  for (const char *address : {"other@x.example", "gone@x.example"}) sentTo.InsertStr(address);
  sentTo.SaveToFile(folder / "hfeml1.dat");
  WriteFile(campaign + "Tracking/Results.last", "202412240830\t" + gone + "\t2\r\n202412240700\t" + gone +
                                                    "\t1\r\n202412240830\t" + unknown + "\t2\r\n202412240830\t" +
                                                    lowercaseStringToMd5("other@x.example") + "\t1\r\n");
  EXPECT_EQ(MergeNewResults(campaign, {lists, folder.Path()}), (TMergeCounters{0, 0, 0, 0, 2}));
  EXPECT_THAT(Results(), IsEmpty());
  const auto blocked = ReadRowlists(lists, {lists + "One.dbe"}).Lists;
  EXPECT_TRUE(blocked->IsInBlackList("gone@x.example"));
  EXPECT_TRUE(blocked->IsInBlackList(" Unknown@x.example")) << "by the key alone";
  EXPECT_FALSE(blocked->IsInBlackList("other@x.example")) << "who has only clicked";
  EXPECT_FALSE(ReadRowlists(lists, {lists + "Third.dbe"}).Lists->IsInBlackList("unknown@x.example"));
  NameUnsettled(lists, [](const auto &take) { take("Unknown@x.example"); });
  EXPECT_THAT(ReadFile(lists + "Two.dbe"), HasSubstr("Unknown@x.example"));
  EXPECT_THAT(LoadUnsettled(lists), IsEmpty());
}

TEST_F(ResultsMerge, WhoReadATestStillGetsTheCampaign) {
  WriteFile(campaign + "Preferences.ini", "[Others]\r\nStartSendCmp=202412250900\r\n");
  Merge("202412240830\t" + Anne + "\t-1\r\n202412251200\t" + Bob + "\t-1\r\n");
  EXPECT_THAT(Lines("Recipients/Recipients.txt"), ElementsAre("Zoe@x.example\t\t\t\t", "anne@x.example\t\t1\t\t",
                                                              "bob@x.example\t1\t1\t\t", "Anne@x.example\t\t\t\t"));
}

/// It was sent to some so far, and a test is read before the others get it.
TEST_F(ResultsMerge, WhoReadsATestBetweenTwoSendsStillGetsTheCampaign) {
  WriteFile(campaign + "Preferences.ini",
            "[Others]\r\nStartSendCmp=202412240900\r\nTestEmails=ANNE@x.example;own@x.example\r\n");
  Merge("202412251200\t" + Anne + "\t-1\r\n202412251200\t" + Bob + "\t-1\r\n");
  EXPECT_THAT(Lines("Recipients/Recipients.txt"), ElementsAre("Zoe@x.example\t\t\t\t", "anne@x.example\t\t1\t\t",
                                                              "bob@x.example\t1\t1\t\t", "Anne@x.example\t\t\t\t"));
}

TEST_F(ResultsMerge, WhoWasReachedCountsAfterHisRowIsGone) {
  const std::string gone = lowercaseStringToMd5("gone@x.example"), barred = lowercaseStringToMd5("barred@x.example");
  WriteFile(campaign + "Recipients/Reached.txt", gone + "\t1\r\n" + barred + "\t-\r\n");
  const std::string hits =
      "202412240830\t" + gone + "\t1\r\n202412240830\t" + barred + "\t1\r\n202412240900\t" + gone + "\t2\r\n";
  EXPECT_EQ(Merge(hits), (TMergeCounters{3, 1, 1, 1, 1}));
  EXPECT_THAT(Results(), AllOf(SizeIs(3), Each(HasSubstr(gone))));
  EXPECT_TRUE(ReadRowlists(lists, {lists + "One.dbe"}).Lists->IsInBlackList("gone@x.example"));
  const std::vector<std::string> results = Results();
  RebuildResults(campaign, {lists});
  EXPECT_EQ(Results(), results) << "the same once more";
}

TEST_F(ResultsMerge, AProgramThatOpensAllLinksBlocksNobodyUnasked) {
  const std::string text = ReadFile(campaign + "Html/Included.ini");
  WriteFile(campaign + "Html/Included.ini",
            Replace(Replace(text, "TrackedLinksCount=2", "TrackedLinksCount=4"), "[Other]",
                    "N2=1\xA4"
                    "3\xA4http://c.example/\xA4"
                    "0\xA4"
                    "0\r\nN3=1\xA4"
                    "4\xA4http://d.example/\xA4"
                    "0\xA4"
                    "0\r\n[Other]"));
  const auto clicks = [](const std::string &who, const char *minute, std::initializer_list<int> links) {
    std::string lines;
    for (const int link : links)
      lines += "2024122408" + std::string(minute) + "\t" + who + "\t" + std::to_string(link) + "\r\n";
    return lines;
  };
  const std::string stranger = lowercaseStringToMd5("gone@x.example");
  Merge(clicks(Anne, "30", {1, 3, 2}) + clicks(Anne, "32", {4}) + clicks(stranger, "30", {1, 2, 3, 4}) +
        clicks(Bob, "30", {1, 3, 4}) + clicks(Bob, "33", {2}));
  const auto isBlocked = [&](const char *address) {
    return ReadRowlists(lists, {lists + "One.dbe"}).Lists->IsInBlackList(address);
  };
  EXPECT_TRUE(isBlocked("bob@x.example")) << "he has read first";
  EXPECT_FALSE(isBlocked("anne@x.example") || isBlocked("gone@x.example"));
  EXPECT_EQ(LoadUnsettled(lists).size(), 4u) << "two people, two lists";
  Merge(clicks(Anne, "50", {2}));
  EXPECT_TRUE(isBlocked("anne@x.example")) << "now she has done it herself";
  SettleDoubts(lists, [](const TUnsettledPerson &) { return true; });
  EXPECT_TRUE(isBlocked("gone@x.example"));
  Merge(clicks(stranger, "30", {1, 2, 3, 4}));
  EXPECT_THAT(DoubtfulPeople(LoadUnsettled(lists), TClaim::Doubtful), testing::IsEmpty()) << "somebody has answered";
}

TEST(UnsubscribeClicks, AreDoubtfulWhenAllLinksWereClickedAtOnce) {
  const std::vector<TClick> program{{10, 1}, {10, 2}, {11, 9}}, person{{10, 1}, {10, 9}},
      later{{10, 1}, {10, 2}, {20, 9}};
  using enum Unsubscription;
  const struct {
    std::vector<int32_t> others, former;
    bool byClick;
    Unsubscription program, person, later;
  } cases[] = {{{1, 2}, {}, true, Doubtful, Certain, Certain},
               {{1}, {}, true, Doubtful, Doubtful, Certain},     // nobody can tell
               {{}, {}, true, Certain, Certain, Certain},        // there is nothing else to click
               {{1, 2}, {}, false, Certain, Certain, Certain},   // it was confirmed
               {{1, 5}, {2}, true, Doubtful, Certain, Certain}}; // 5 took the place of 2 after the sending
  for (const auto &[others, former, byClick, byProgram, byPerson, afterwards] : cases) {
    const TUnsubscribeClicks clicks({9}, others, byClick, std::numeric_limits<int32_t>::max(), former);
    EXPECT_EQ(clicks.Judge(program), byProgram);
    EXPECT_EQ(clicks.Judge(person), byPerson);
    EXPECT_EQ(clicks.Judge(later), afterwards);
  }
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
      Stored("202412240700", Bob, "-1\t\t\t\t\t\t"), Stored("202412240900", Bob, "-1\t\t\t\t\t\t"),
      Stored("202412240900", Bob, "1\t\t\t\t\t\t")};
  if (LowerText(Bob) < LowerText(Anne)) std::rotate(expected.begin(), expected.begin() + 2, expected.end());
  EXPECT_EQ(Results(), expected);
}

TEST_F(ResultsMerge, ChangesNothingUnlessAllCanBeWritten) {
  const TFiles listsBefore = FilesBelow(lists);
  ForcePath(campaign + "Tracking/Results.txt/"); // a folder in its place
  const std::string delivered = "202412240830\t" + Bob + "\t2\r\n";
  WriteFile(campaign + "Tracking/Results.last", delivered);
  const TFiles before = FilesBelow(campaign);
  EXPECT_THROW(MergeNewResults(campaign, {lists}), ETovarelle);
  EXPECT_EQ(FilesBelow(campaign), before);
  EXPECT_EQ(FilesBelow(lists), listsBefore);
  std::filesystem::remove(campaign + "Tracking/Results.txt");
  EXPECT_EQ(MergeNewResults(campaign, {lists}), (TMergeCounters{2, 0, 1, 1, 1}));
  EXPECT_FALSE(IsMergeDue(campaign));
  const TFiles after = FilesBelow(campaign);
  EXPECT_EQ(MergeNewResults(campaign, {lists}), TMergeCounters());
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
  EXPECT_EQ(MergeNewResults(campaign, {lists}), TMergeCounters()) << "the hits count already";
  EXPECT_THAT(ReadFile(lists + "DefaultEmails.dbe"), HasSubstr("bob@x.example"));
}

/// A colleague saves the list while it is counted, and his program fetches the same results.
TEST_F(ResultsMerge, LosesNothingThatOthersWriteMeanwhile) {
  struct TMeanwhile : TProgress {
    bool Step(int64_t, int64_t) override {
      if (const auto act = std::exchange(Act, nullptr)) act();
      return true;
    }
    void Say(std::string_view) override {}
    std::function<void()> Act;
  } meanwhile;
  const std::string delivered = campaign + "Tracking/Results.last", hit = "202412240830\t" + Anne + "\t-1\t#7\r\n";
  WriteFile(delivered, hit);
  meanwhile.Act = [&] { WriteList("anne@x.example\t\t\t\t\r\nnew@x.example\t\t\t\t\r\n"); };
  EXPECT_EQ(MergeNewResults(campaign, {lists}, &meanwhile).Hits, 1);
  EXPECT_THAT(Lines("Recipients/Recipients.txt"), ElementsAre("anne@x.example\t1\t1\t\t", "new@x.example\t\t\t\t"));

  WriteFile(delivered, "202412240930\t" + Anne + "\t-1\t#8\r\n");
  meanwhile.Act = [&] { EXPECT_EQ(MergeNewResults(campaign, {lists}).Hits, 1); };
  EXPECT_EQ(MergeNewResults(campaign, {lists}, &meanwhile).Hits, 0);
  EXPECT_EQ(RebuildResults(campaign, {lists}).Hits, 2);
}

TEST_F(ResultsMerge, RebuildsFromTheArchive) {
  EXPECT_EQ(RebuildResults(campaign, {lists}), TMergeCounters());
  EXPECT_FALSE(FileExists(campaign + "Tracking/Results.txt"));
  Merge("202412240830\t" + Anne + "\t-1\r\n");
  Merge("202412240930\t" + Anne + "\t1\r\n");
  const std::vector<std::string> results = Results(), recipients = Lines("Recipients/Recipients.txt");
  WriteFile(campaign + "Tracking/Results.txt", "spoiled\r\n");
  WriteFile(campaign + "Tracking/Results.last", "202412240930\t" + Bob + "\t-1\r\n");
  EXPECT_EQ(RebuildResults(campaign, {lists}), (TMergeCounters{3, 1, 2, 0}));
  EXPECT_THAT(Results(), IsSupersetOf(results));
  EXPECT_EQ(Results().size(), 3u);
  EXPECT_EQ(Lines("Recipients/Recipients.txt").at(1), recipients.at(1));
  EXPECT_EQ(FilesBelow(campaign + "Tracking/DNL/").size(), 3u);

  WriteList("stranger@x.example\t\t\t\t\r\n");
  const TFiles before = FilesBelow(campaign);
  EXPECT_EQ(RebuildResults(campaign, {lists}), TMergeCounters());
  EXPECT_EQ(FilesBelow(campaign), before) << "no hit is known any more: the old results stay";
}

/// A mail program may load the pictures after the click: their opening then takes the place of the concluded one.
TEST_F(ResultsMerge, ResultsAreTheSameHoweverOftenTheyAreFetched) {
  std::vector<std::string> hits;
  for (const char *hit : {"0830\t1", "0830\t-1", "1000\t1", "1040\t1", "0850\t-1", "1215\t1", "1200\t-1"})
    hits.push_back("20241224" + Replace(hit, "\t", "\t" + Anne + "\t") + "\r\n");
  TMergeCounters sum;
  for (const std::string &hit : hits) {
    const TMergeCounters counters = Merge(hit);
    sum.Hits += counters.Hits;
    sum.Clicks += counters.Clicks;
    sum.Opens += counters.Opens;
    const std::vector<std::string> results = Results(), recipients = Lines(CampaignFile::Recipients);
    const int64_t opens = Counted("N0");
    EXPECT_EQ(RebuildResults(campaign, {lists}), sum) << hit;
    EXPECT_EQ(Results(), results) << hit;
    EXPECT_EQ(Lines(CampaignFile::Recipients), recipients) << hit;
    EXPECT_EQ(Counted("N0"), opens) << hit;
  }
  EXPECT_EQ(sum.Opens, 3);
}

/// Of two people one shows the pictures when he comes back from the page, and one when he reads the mail again.
TEST_F(ResultsMerge, PicturesThatAreShownAfterTheClickAreTheSameOpening) {
  const std::string clicks = "202412312355\t" + Anne + "\t1\r\n202412312355\t" + Bob + "\t1\r\n",
                    openings = "202501010005\t" + Anne + "\t-1\r\n202501010006\t" + Bob + "\t-1\r\n";
  const auto expectThree = [&](const char *order) {
    EXPECT_EQ(Counted("N0"), 3) << order;
    EXPECT_EQ(std::ranges::count_if(Results(), [](const std::string &hit) { return hit.find("\t-1\t") != hit.npos; }),
              3)
        << order;
  };
  Merge(clicks);
  EXPECT_EQ(Counted("N0"), 2);
  EXPECT_EQ(Merge(openings), (TMergeCounters{1, 0, 1, 0})) << "that of Anne was counted";
  expectThree("clicks first");
  EXPECT_EQ(RebuildResults(campaign, {lists}), (TMergeCounters{5, 2, 3, 0}));
  expectThree("at once");
  for (const char *name : {CampaignFile::TrackingResults, ResultsFile::Archive})
    std::filesystem::remove_all(campaign + name);
  TIni included = TIni::FromFile(campaign + CampaignFile::Included);
  TLinkCounters links(included);
  links.Clear();
  links.Save(included);
  included.SaveTo(campaign + CampaignFile::Included);
  Merge(openings);
  Merge(clicks);
  expectThree("openings first");
}

/// The one opening stands for those of two clicks, since it lies within two hours of both.
TEST_F(ResultsMerge, AnOpeningMayTakeThePlaceOfTwo) {
  Merge("202412241000\t" + Anne + "\t1\r\n202412241201\t" + Anne + "\t1\r\n");
  EXPECT_EQ(Counted("N0"), 2);
  Merge("202412241001\t" + Anne + "\t-1\r\n");
  EXPECT_EQ(Counted("N0"), 1);
  const std::vector<std::string> results = Results();
  RebuildResults(campaign, {lists});
  EXPECT_EQ(Results(), results);
  EXPECT_EQ(Counted("N0"), 1);
}

/// Of those there is nothing but "Results.txt", and whoever unsubscribed there didn't say it here.
TEST_F(ResultsMerge, ARebuildKeepsTheResultsThatCameWithAnArchive) {
  Merge("202312240830\t" + Anne + "\t1\tFR\t75\tParis\t48.8\t2.3\r\n202312240830\t" + Bob + "\t2\r\n");
  for (const char *name : {"One.dbe", "Two.dbe"}) WriteFile(lists + name, "");
  KeepShownResults(campaign);
  const std::vector<std::string> before = Results();
  TIni settings = TIni::FromFile(campaign + "Preferences.ini");
  settings.WriteString("Tracking", "IDCMP", "1"); // it is sent from here
  settings.SaveTo(campaign + "Preferences.ini");
  Merge("202412240930\t" + Anne + "\t-1\r\n");
  const std::vector<std::string> results = Results(), recipients = Lines("Recipients/Recipients.txt");
  EXPECT_EQ(RebuildResults(campaign, {lists}), (TMergeCounters{5, 1, 3, 0}));
  EXPECT_EQ(Results(), results);
  EXPECT_EQ(Results().size(), before.size() + 1);
  EXPECT_EQ(Lines("Recipients/Recipients.txt"), recipients);
  EXPECT_EQ(ReadFile(lists + "One.dbe"), "");
}

/// A tool copies the folder, and both had fetched them before it did.
TEST_F(ResultsMerge, HitsThatTwoComputersHaveFetchedCountOnceInARebuild) {
  const std::string hits = "202412240830\t" + Bob + "\t-1\t#1\r\n202412240830\t" + Bob + "\t-1\t#2\r\n";
  Merge(hits);
  const std::vector<std::string> results = Results();
  WriteFile(campaign + ResultsFile::Archive + "209901010000-0000.txt",
            hits + "202412240930\t" + Bob + "\t1\tFR\t75\tParis\t48.8\t2.3\t#3\r\n");
  EXPECT_EQ(RebuildResults(campaign, {lists}), (TMergeCounters{3, 1, 2, 0}));
  EXPECT_THAT(Results(), IsSupersetOf(results));
  EXPECT_EQ(Counted("N0"), 2) << "two in one minute are two";
}

TEST_F(ResultsMerge, ARebuildCountsTheSameInWhateverOrderTheFilesStand) {
  Merge("202412240830\t" + Bob + "\t1\r\n");
  Merge("202412240930\t" + Bob + "\t1\r\n");
  const std::vector<std::string> results = Results();
  const std::string archive = campaign + ResultsFile::Archive;
  MovePath(std::ranges::max(GetFiles(archive, "*.txt")), archive + "0.txt"); // the clock of another country
  RebuildResults(campaign, {lists});
  EXPECT_EQ(Results(), results);
}

/// Another message takes the place of one that people have.
TEST(LinkCounters, NumbersAndMeaningOfLinksThatWereSentStay) {
  const auto linksOf = [](const std::vector<TTrackedLink> &links) {
    TIni ini;
    ini.WriteInteger("General", "TrackedLinksSep", 0xA4);
    ini.WriteInteger("General", "TrackedLinksCount", static_cast<int64_t>(links.size()));
    for (size_t i = 0; i < links.size(); ++i)
      ini.WriteString("TrackedLinksEntries", "N" + std::to_string(i), TTrackedLinks::EntryToText(links[i]));
    return TLinkCounters(ini);
  };
  TLinkCounters links = linksOf({{"http://a.fr/new", true, false, 0, 0},
                                 {"http://a.fr/bye", true, true, 1, 0},
                                 {"http://a.fr/shop", true, false, 2, 0}});
  links.GoOnAfter(linksOf({{"http://a.fr/shop", true, false, 0, 5}, {"http://a.fr/bye", true, false, 1, 3}}));
  EXPECT_THAT(links.Items(), testing::IsSupersetOf({TTrackedLink{"http://a.fr/shop", true, false, 0, 5},
                                                    {"former-1", false, false, 1, 3},
                                                    {"http://a.fr/new", true, false, 2, 0},
                                                    {"http://a.fr/bye", true, true, 3, 0}}));
}

} // namespace
