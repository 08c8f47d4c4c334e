/*
 * Tests two jobs that a workstation does a single time: collecting the addresses of older
 * campaigns into a hash file, and taking soft bounces out of the bounce list. Both work on plain
 * files in three temporary folders for data, lists and campaigns, so each test writes the files as
 * an earlier state would have left them, runs the job and reads the result. Running a job again,
 * or after an interruption, is part of what is tested.
 */
#include "launch/OnceJobs.h"
#include "base/Files.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "engine/hashing/HashFile.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace testing;

namespace {
struct TNoProgress : TProgress {
  bool Step(int64_t, int64_t) override { return true; }
  void Say(std::string_view) override {}
};
} // namespace

class OnceJobs : public Test {
protected:
  OnceJobs() {
    for (const std::string &folder : {data, lists, campaigns}) ForcePath(folder);
  }
  void Build() {
    TNoProgress progress;
    BuildOnceEmailsHash(data, campaigns, progress);
  }
  std::vector<std::string> Known() const {
    std::vector<std::string> people;
    // AddressesOfWorkstation returns a function that hands each address to a visitor as a view, so
    // the addresses are copied here.
    AddressesOfWorkstation(data)([&](std::string_view address) { people.emplace_back(address); });
    return people;
  }
  TTemporaryFolder disk;
  const std::string data = disk / "data/", lists = disk / "lists/", campaigns = disk / "campaigns/";
};

TEST_F(OnceJobs, PeopleOfOlderCampaignsJoinThoseThatASendHasNoted) {
  THashFile noted;
  noted.InsertStr("sent@x.example");
  noted.SaveToFile(data + "hfeml1.dat");
  // A file under the older name, which the job has to remove once the new one is complete.
  WriteFile(data + "hfeml.dat", "old");
  for (const char *name : {"Spring", "Summer"}) ForcePath(campaigns + name + "/Recipients");
  ForcePath(campaigns + "Empty");
  WriteFile(campaigns + "Spring/Recipients/Recipients.txt", "Email;Name\r\n A@x.example ;Ann\r\nb@x.example;Bob\r\n");
  WriteFile(campaigns + "Summer/Recipients/Recipients.txt",
            "Name\tEmail\r\nAnn\ta@X.example\r\nJosé\tJOSÉ@x.example\r\n");
  Build();
  EXPECT_THAT(Known(), UnorderedElementsAre("sent@x.example", "a@x.example", "b@x.example", "josé@x.example"));
  EXPECT_FALSE(FileExists(data + "hfeml.dat"));

  WriteFile(campaigns + "Spring/Recipients/Recipients.txt", "Email\r\nlater@x.example\r\n");
  Build();
  EXPECT_EQ(Known().size(), 4u) << "once";
}

TEST_F(OnceJobs, ListsOfOtherPlacesAndThoseWithoutAnEndAreNotRead) {
  for (const char *name : {"Device", "Pipe", "Beside", "Own"}) ForcePath(campaigns + name + "/Recipients");
  const auto listOf = [&](const char *name) { return campaigns + name + "/Recipients/Recipients.txt"; };
  WriteFile(disk / "private.txt", "Email\r\nprivate@x.example\r\n");
  WriteFile(listOf("Own"), "Email\r\nown@x.example\r\n");
  // Reading this link would never reach an end. The assertions stop the test when a trap can't be
  // laid, as it would otherwise pass without testing anything.
  ASSERT_EQ(symlink("/dev/zero", listOf("Device").c_str()), 0);
  // Opening a pipe for reading blocks until somebody writes to it, so a job that opened this one
  // would hang.
  ASSERT_EQ(mkfifo(listOf("Pipe").c_str(), 0600), 0);
  // An ordinary, finite file, refused only because it lies outside the campaign.
  ASSERT_EQ(symlink((disk / "private.txt").c_str(), listOf("Beside").c_str()), 0);
  Build();
  EXPECT_THAT(Known(), ElementsAre("own@x.example"));
}

TEST_F(OnceJobs, SoftBouncesGoOnceAndAreKept) {
  const std::string bounces = lists + ListName::Bounces;
  const auto addresses = [&] {
    TDataList list;
    LoadList(list, bounces);
    std::string all;
    for (const TRow row : list.Rows()) all += std::string(row.GetField(0)) + " ";
    return all;
  };
  WriteFile(bounces, "Email\tCID\tBounceCause\tBounceDate\r\nsoft@x.example\t07D8021D0B28\t452\t20260101\r\n"
                     "hard@x.example\t07D8021D0B28\t550\t20260101\r\nmail@x.example\t\xA4POP\xA4\t452\t20260101\r\n"
                     "typed@x.example\t\t452\t20260101\r\n");
  // Without BouncesDef.dat no code is known as soft, so nothing may be removed or backed up.
  RemoveKDWSoftBouncesOnce(data, lists);
  EXPECT_FALSE(FileExists(data + "softbackup.dat")) << "no such cause";
  // The literal is broken after some \xA4 because a hexadecimal escape swallows all hex digits
  // that follow: \xA4550 or \xA4c would be read as one character.
  const std::string causes = "[Causes]\r\n0=rc_NoMailbox\xA4hard\xA4"
                             "550\xA4ncfg\r\n1=rc_soft\xA4soft\xA4"
                             "452,4.2.2\xA4"
                             "cfg\r\n";
  WriteFile(data + "BouncesDef.dat", causes);
  WriteFile(data + "Options.Ini", "[BouncesCauses]\r\nrc_soft=1\xA4"
                                  "30\r\n");
  // The full list, needed below to go back to the moment before the row was taken out.
  const std::string before = ReadFile(bounces);
  RemoveKDWSoftBouncesOnce(data, lists);
  EXPECT_EQ(addresses(), "hard@x.example mail@x.example typed@x.example ");
  EXPECT_THAT(ReadFile(data + "softbackup.dat"), StartsWith("soft@x.example\t07D8021D0B28\t452\t"));
  EXPECT_THAT(ReadFile(data + "BouncesDef.dat") + ReadFile(data + "Options.Ini"), Not(HasSubstr("rc_soft")));

  // Killed after the rows were written down, and after they had left the list.
  for (const bool left : {false, true}) {
    // Both are read again in each round, so the second round starts from what the first one
    // repaired.
    const std::string kept = ReadFile(data + "softbackup.dat"), shortened = ReadFile(bounces);
    DeleteFile(data + "softbackup.dat");
    // The rows are under the temporary name, as if the process had ended before the file got its
    // final one.
    WriteFile(data + "softbackup.dat.new", kept);
    WriteFile(bounces, left ? shortened : before);
    // The causes are put back too, because they are what tells the job that its work isn't
    // finished.
    WriteFile(data + "BouncesDef.dat", causes);
    RemoveKDWSoftBouncesOnce(data, lists);
    EXPECT_EQ(ReadFile(data + "softbackup.dat"), kept);
    EXPECT_EQ(addresses(), "hard@x.example mail@x.example typed@x.example ");
  }
}
