/*
 * Checks that a campaign survives being packed, moved and restored, whatever comes in between. The
 * tests build a small campaign on a temporary disk, archive it, which removes its folder, and
 * compare the files before and after. Colleagues and people who press stop are played by progress
 * objects, whose Step is called while the packing goes on. The last test kills child processes at
 * random moments and looks at what they left on the disk. What a test compares are mostly maps of
 * file names and contents.
 */
#include "campaign/CampaignArchive.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "campaign/OpenFolder.h"
#include "campaign/QualityCache.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/StoredPaths.h"
#include "support/TemporaryFolder.h"
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <gtest/gtest.h>
#include <random>
#include <sys/wait.h>

namespace {

/// A campaign whose parts all tell its state.
TFiles MakeCampaign(const std::string &folder, const std::string &state, size_t size = 10) {
  // Each file begins with the state, so a mixture of two campaigns would show in the comparison
  // and the first letter tells which one is there. The size only decides how long packing takes.
  MakeCampaignFolders(folder);
  for (const char *name : {CampaignFile::Html, CampaignFile::Text, CampaignFile::Recipients, "Html/Included/Été.jpg"})
    WriteFile(folder + name, state + std::string(size, 'x'));
  WriteFile(folder + CampaignFile::Preferences, "[Others]\r\nCampaignID=07E9010A0B10\r\nStatID=" + state + "\r\n");
  return FilesBelow(folder);
}

/// Runs the work and kills it at some moment between its beginning and somewhat after its usual end.
class TKilling {
public:
  // The first call isn't killed and sets the range to one and a half times its duration. If it
  // took 40 ms, the later ones are killed after 0 to 60 ms, so about a third of them should have
  // finished by then. The work runs in a child process: only what it does on the disk is seen
  // here.
  void Kill(const std::function<void()> &work) {
    const auto start = std::chrono::steady_clock::now();
    const pid_t child = fork();
    if (child == 0) {
      work();
      // Ends the child at once, without the exit handlers and the output buffers that it has
      // inherited from the test.
      _exit(0);
    }
    if (longest_.count() > 0) {
      usleep(std::uniform_int_distribution<useconds_t>(0, static_cast<useconds_t>(longest_.count()))(random_));
      // A child that has already ended keeps its number until waitpid, so the signal can't hit
      // another process.
      kill(child, SIGKILL);
    }
    // Only after this is the child surely gone, and the caller can look at the disk without
    // anything changing.
    waitpid(child, nullptr, 0);
    if (longest_.count() == 0) // the first one runs to its end, to tell how long it takes here
      longest_ =
          std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now() - start) * 3 / 2;
  }

private:
  std::mt19937 random_{7};
  std::chrono::microseconds longest_{0};
};

} // namespace

class CampaignArchive : public testing::Test {
protected:
  CampaignArchive() {
    ForcePath(campaigns);
    ForcePath(archives);
  }
  const TTemporaryFolder disk{MemoryDisk()};
  const std::string campaigns = disk / "Campaigns/", archives = disk / "Archives/", folder = campaigns + "Spring/",
                    archive = archives + "Spring.tvz";
};

TEST_F(CampaignArchive, GoesAndComesBackAsItWas) {
  const TFiles files = MakeCampaign(folder, "a");
  const int64_t size = ArchiveCampaign({.Folder = folder, .Archive = archive});
  EXPECT_EQ(size, FileSize(archive));
  // Archiving moves: once the archive is there, the campaign's folder is gone.
  EXPECT_TRUE(GetFolders(campaigns).empty());
  // Another program checks the archive too, so a mistake made alike in packing and unpacking would
  // show.
  EXPECT_EQ(std::system(("python3 -m zipfile -t " + archive + " > /dev/null").c_str()), 0);
  EXPECT_EQ(ReadArchiveComment(archive), "[QV_Infos]\r\nCampaignID=07E9010A0B10");
  EXPECT_EQ(IdOfArchive(archive), "07E9010A0B10");
  CompressStreams(disk / "bare.tvz", {{.name = "preferences.ini", .content = "[Others]\nCampaignID=07E9010A0B10"}});
  EXPECT_EQ(IdOfArchive(disk / "bare.tvz"), "07E9010A0B10") << "without a comment as the settings in it say";

  TUnpackedCampaign(archive, campaigns).MoveTo(folder);
  EXPECT_EQ(FilesBelow(folder), files);
  EXPECT_TRUE(DirectoryExists(folder + CampaignFolder::Attached)) << "empty folders too";
  // The one entry is the restored campaign. A work folder left behind would make it two.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(campaigns), {}), 1) << "nothing else is left";
}

/// Somebody has cut off what nobody may see, or has deleted the picture of another customer.
TEST_F(CampaignArchive, TakesNoCopyOfAPictureThatIsGone) {
  MakeCampaign(folder, "a");
  const TQualityCache copies(folder);
  for (const char *picture : {"shown.jpg", "gone.jpg"}) {
    const std::string file = folder + CampaignFolder::Included + picture;
    // The content is the picture's own name, so that the archive shows which copy was taken.
    WriteFile(file, picture);
    ASSERT_TRUE(copies.CopyToQualityCache(file));
    copies.AddQualityCacheEntry(file, picture, 0);
  }
  // Only the picture goes, its copy stays in the cache. The archive must take the copy of
  // "shown.jpg" and leave out this one.
  DeleteFile(folder + CampaignFolder::Included + "gone.jpg");
  ArchiveCampaign({.Folder = folder, .Archive = archive});
  EXPECT_EQ(ReadFromArchive(archive, "Html/Included/QualityCache/shown.jpg"), "shown.jpg");
  EXPECT_EQ(ReadFromArchive(archive, "Html/Included/QualityCache/gone.jpg"), "");
}

TEST_F(CampaignArchive, TellsNobodyWhereItsPageAndListLayAndWhoTests) {
  // A page may come from a disk or from the web, and both kinds of address can give something
  // away. The second round meets the archive of the first, hence Replace.
  for (const std::string page : {"file:///home/me/Customers/Alpha/alpha.html", "https://alpha.example/?token=secret"}) {
    MakeCampaign(folder, "a");
    WriteFile(folder + CampaignFile::Preferences,
              "[Others]\r\nVersion=3\r\nSourceURL=" + page +
                  "\r\nTestEmails=boss@agency.example\r\nLastImportFile=/home/me/Customers/Alpha/people.csv\r\n");
    ArchiveCampaign({.Folder = folder, .Archive = archive, .Replace = true});
    // Of four settings only the version may remain: the page, the test addresses and the imported
    // file are dropped whole.
    EXPECT_EQ(ReadFromArchive(archive, CampaignFile::Preferences), "[Others]\r\nVersion=3\r\n");
  }
}

TEST_F(CampaignArchive, TellsNobodyWhereItLay) {
  // The accent, the "&" and the spaces are written differently in a path, in an address and in
  // HTML, so each spelling has to be recognized.
  const std::string own = disk / "Pérez & Co/Spring/", picture = own + "Html/Included/a b.png",
                    offer = own + "Attached/offer.pdf";
  MakeCampaign(own, "a");
  for (const std::string &file : {picture, offer}) WriteFile(file, "x");
  TCampaignDocument document;
  document.Content.CampaignFolder = own;
  document.Content.SetSource("<img src='" + FileUrl(picture) + "'>");
  document.Content.Change([&](TMessageRecords &message) { message.Attachments = {offer}; });
  WriteFile(own + CampaignFile::Html, document.Content.GetSource());
  TIni included;
  document.Content.SaveIncludedIni(included);
  included.SaveTo(own + CampaignFile::Included);
  ArchiveCampaign({.Folder = own, .Archive = archive});
  for (const char *file : {CampaignFile::Html, CampaignFile::Included}) {
    const std::string text = ReadFromArchive(archive, file);
    EXPECT_NE(text.find("/Spring/Html/Included/a%20b.png"), text.npos) << text;
    // "rez" is the part of the customer's name that stays the same in each spelling: "é" may
    // become %C3%A9, but these letters don't change.
    EXPECT_EQ(text.find("rez"), text.npos) << text;
  }

  // Restored under another name, so that the paths have to follow the new folder and can't fit by
  // chance.
  TUnpackedCampaign(archive, campaigns).MoveTo(campaigns + "Other/");
  document.Load(campaigns + "Other/");
  EXPECT_NE(document.Content.GetSource().find(FileUrl(campaigns + "Other/Html/Included/a b.png")), std::string::npos);
  EXPECT_EQ(document.Content.Attachments, std::vector{campaigns + "Other/Attached/offer.pdf"});
}

TEST_F(CampaignArchive, ReplacesOnlyWhatItMay) {
  MakeCampaign(folder, "a");
  WriteFile(archive, "older");
  // Without Replace an archive that is there is refused. With it, a campaign that doesn't exist
  // must not cost the old archive either.
  EXPECT_THROW(ArchiveCampaign({.Folder = folder, .Archive = archive}), EFileError);
  EXPECT_THROW(ArchiveCampaign({.Folder = disk / "none", .Archive = archive, .Replace = true}), EFileError);
  EXPECT_EQ(ReadFile(archive), "older");
  {
    // As long as somebody holds the campaign open, it can't be archived, and its folder stays.
    const TOpenFolder colleague(folder);
    EXPECT_THROW(ArchiveCampaign({.Folder = folder, .Archive = archive, .Replace = true}), ETovarelle);
    EXPECT_TRUE(DirectoryExists(folder));
  }
  // Somebody writes into the campaign while it is packed.
  struct TColleague : TProgress {
    std::string path;
    // Writes at each step and lets the packing go on. The new file isn't in what has been packed,
    // so removing the folder would lose it.
    bool Step(int64_t, int64_t) override {
      WriteFile(path, "meanwhile");
      return true;
    }
    void Say(std::string_view) override {}
  } colleague;
  colleague.path = folder + "Late.txt";
  EXPECT_THROW(ArchiveCampaign({.Folder = folder, .Archive = archive, .Replace = true}, &colleague), ETovarelle);
  // After all the failures the old archive is unchanged, and no half-made one lies beside it.
  EXPECT_EQ(FilesBelow(archives), (TFiles{{"Spring.tvz", "older"}}));
  ArchiveCampaign({.Folder = folder, .Archive = archive, .Replace = true});
  EXPECT_FALSE(DirectoryExists(folder));

  // A campaign with another state takes the same place. Unpacking mustn't touch it, MoveTo
  // replaces it as a whole, and then the first letter is "a" again.
  const TFiles there = MakeCampaign(folder, "b");
  {
    TUnpackedCampaign other(archive, campaigns);
    EXPECT_EQ(FilesBelow(folder), there) << "until it takes the place";
    other.MoveTo(folder);
  }
  EXPECT_EQ(ReadFile(folder + CampaignFile::Text)[0], 'a');
}

TEST_F(CampaignArchive, LeavesWhatAColleagueHasMadeUnderItsNameMeanwhile) {
  const TFiles files = MakeCampaign(folder, "a");
  struct TColleague : TProgress {
    std::string path;
    bool stops = false;
    // Puts a file of hers under the archive's name while the packing runs, after the first check
    // has found the name free.
    bool Step(int64_t, int64_t) override {
      WriteFile(path, "hers");
      return !stops;
    }
    void Say(std::string_view) override {}
  } colleague;
  colleague.path = archive;
  // Once the packing goes on to its end and finds the name taken, once it is stopped. Neither way
  // may remove her file or the campaign. The exceptions differ, so the test takes their common
  // base.
  for (const bool stops : {false, true}) {
    DeleteFile(archive);
    colleague.stops = stops;
    EXPECT_THROW(ArchiveCampaign({.Folder = folder, .Archive = archive}, &colleague), std::exception);
    EXPECT_EQ(FilesBelow(archives), (TFiles{{"Spring.tvz", "hers"}}));
    EXPECT_EQ(FilesBelow(folder), files);
  }
  DeleteFile(archive);
  ArchiveCampaign({.Folder = folder, .Archive = archive});
  ForcePath(folder); // as long as nothing is in it yet
  // With false nothing may be replaced, not even an empty folder.
  EXPECT_THROW(TUnpackedCampaign(archive, campaigns).MoveTo(folder, false), EFileError);
  EXPECT_TRUE(FilesBelow(folder).empty());
}

TEST_F(CampaignArchive, AnOpenFolderKnowsWhereItWent) {
  MakeCampaign(folder, "a");
  const TOpenFolder open(folder);
  EXPECT_FALSE(open.IsGone());
  EXPECT_TRUE(IsOpenSomewhere(folder));
  const std::string other = campaigns + "Summer/";
  MovePath(folder, other);
  // The open folder is followed through the move and knows its new path. The old name alone
  // doesn't count: a new campaign put there below changes nothing.
  EXPECT_TRUE(open.IsGone());
  EXPECT_EQ(open.MovedTo(), other);
  MakeCampaign(folder, "b"); // another one with its name
  EXPECT_TRUE(open.IsGone());
  DelTree(other);
  // The folder it follows has been deleted, so there is no path left to tell, and the answer is
  // empty.
  EXPECT_EQ(open.MovedTo(), "");
}

TEST_F(CampaignArchive, AStoppedOneStaysWhereItIs) {
  struct TStopping : TProgress {
    int steps = 0;
    // Allows as many steps as were set, then says stop: with 2 it returns true, true, false.
    bool Step(int64_t, int64_t) override { return steps-- > 0; }
    void Say(std::string_view) override {}
  } progress;
  // Larger files than in the other tests, so that the packing has enough steps at which it can be
  // stopped.
  const TFiles files = MakeCampaign(folder, "a", 300'000);
  int stopped = 0;
  // Stops later each time, after 0, 1, 2, 3, 4, 6, 8, 11 steps and so on, until one run gets
  // through. The early steps are tried one by one, the later ones with growing gaps.
  for (int steps = 0;; steps += steps / 4 + 1, ++stopped) {
    progress.steps = steps;
    try {
      ArchiveCampaign({.Folder = folder, .Archive = archive}, &progress);
      break;
    } catch (const EAbort &) {
    }
    ASSERT_EQ(FilesBelow(folder), files) << "stopped at step " << steps;
    ASSERT_TRUE(FilesBelow(archives).empty());
  }
  // Shows that the loop has really stopped some runs: if the first ones got through, the checks
  // above would have proved nothing.
  EXPECT_GT(stopped, 5);
}

TEST_F(CampaignArchive, OldArchivesNameTheirFilesInOtherCharsets) {
  // Writes the same archive with its names in three charsets. "é" is 0x82 in cp850 and 0xE9 in
  // cp1252, and neither archive says which it uses. Only for UTF-8 is there a mark, the bit 0x800.
  // The names have backslashes, as old archives do.
  WriteFile(disk / "make.py", R"(
import sys, zipfile
for charset in ['cp850', 'cp1252', 'utf-8']:
  class Info(zipfile.ZipInfo):
    def _encodeFilenameFlags(self): return self.filename.encode(charset), 0x800 if charset == 'utf-8' else 0
  with zipfile.ZipFile(sys.argv[1] + charset + '.tvz', 'w') as archive:
    for name in ['Html\\Included\\été.jpg', 'Html\\Content.html', 'Html\\Included.ini', 'Header.ini']:
      info = Info('x')
      info.filename = name
      text = '[Objects]\r\n1=C:\\old\\Html\\Included\\été.jpg' if 'ini' in name else 'x'
      archive.writestr(info, text.encode('cp1252'))
)");
  ASSERT_EQ(std::system(("python3 " + (disk / "make.py ") + archives).c_str()), 0);
  for (const char *charset : {"cp850", "cp1252", "utf-8"}) {
    const TUnpackedCampaign campaign(archives + charset + ".tvz", campaigns);
    // The name has to come out in UTF-8 and with folders in place of the backslashes, whatever the
    // charset was.
    EXPECT_TRUE(FileExists(campaign.Folder() + "Html/Included/été.jpg")) << charset;
  }
}

TEST_F(CampaignArchive, KilledAnywhereTheCampaignIsWhole) {
  constexpr size_t size = 100'000;
  // On a busy machine the first run tells badly how long the others take.
  const auto goesOn = [](int round, int oneEnd, int otherEnd) {
    return round < 15 || (round < 300 && oneEnd * otherEnd == 0);
  };
  const TFiles a = MakeCampaign(folder, "a", size);
  ArchiveCampaign({.Folder = folder, .Archive = archive});
  const std::string packed = ReadFile(archive);
  int moved = 0, stayed = 0;
  TKilling killing;
  for (int i = 0; goesOn(i, moved, stayed); ++i) {
    DelTree(folder);
    DeleteFile(archive);
    const TFiles files = MakeCampaign(folder, "a", size);
    killing.Kill([&] { ArchiveCampaign({.Folder = folder, .Archive = archive}); });
    // The folder decides which case it is: if it is there, the archiving hasn't finished and all
    // the files must be in it. If it is gone, the archive must be whole and give them back.
    ++(DirectoryExists(folder) ? stayed : moved);
    if (DirectoryExists(folder)) ASSERT_EQ(FilesBelow(folder), files);
    else {
      ASSERT_EQ(GetFolders(campaigns).size(), 0u) << "no half one is offered";
      TUnpackedCampaign(archive, campaigns).MoveTo(folder);
      ASSERT_EQ(FilesBelow(folder), files);
    }
  }
  EXPECT_GT(moved * stayed, 0) << "killed before and after";

  // A killed round may have left no archive, so the whole one from the beginning is put back.
  WriteFile(archive, packed);
  int before = 0, after = 0;
  // Forgets the measured time: the next work takes a different time and has to measure its own
  // first run.
  killing = {};
  for (int i = 0; goesOn(i, before, after); ++i) {
    DelTree(folder);
    const TFiles b = MakeCampaign(folder, "b", size);
    killing.Kill([&] { TUnpackedCampaign(archive, campaigns).MoveTo(folder); });
    const TFiles now = FilesBelow(folder);
    // Either the old campaign or the restored one, whole. A missing folder or a mixture of both
    // would equal neither.
    ASSERT_TRUE(now == a || now == b);
    ++(now == b ? before : after);
  }
  EXPECT_GT(before * after, 0);

  // Between two disks a file can't simply be renamed, it has to be copied and then deleted, and
  // the kill can fall between the two.
  const TTemporaryFolder other; // on another disk
  int here = 0, there = 0;
  killing = {};
  for (int i = 0; goesOn(i, here, there); ++i) {
    DeleteFile(other / "Spring.tvz");
    WriteFile(archive, packed);
    killing.Kill([&] { MovePath(archive, other / "Spring.tvz"); });
    ++(FileExists(archive) ? here : there);
    // Under either name there is the whole archive or nothing: half a copy must not be seen under
    // the final name. Both may be there at once, but not neither.
    for (const std::string &path : {archive, other / "Spring.tvz"})
      ASSERT_TRUE(!FileExists(path) || ReadFile(path) == packed);
    ASSERT_TRUE(FileExists(archive) || FileExists(other / "Spring.tvz"));
  }
  EXPECT_GT(here * there, 0);
  WriteFile(archive, packed);
  for (const std::string &parent : {campaigns, archives}) {
    // Clears away the work folders of the killed runs. What is left is one entry in each place,
    // the campaign and its archive.
    TWorkFolder::DropLeft(parent);
    TFolderLock{parent}; // the next one removes what is left of one that was killed
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(parent), {}), 1) << parent;
  }
}
