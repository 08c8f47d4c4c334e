/*
 * Writes small files to a temporary disk, offers them to a campaign's folder of included pictures
 * and checks which are copied, under what name, and which are refused. How a reference arrives
 * decides how strict the check is: a picture chosen by a person, one in a source being edited and
 * one merely named by HTML go through different methods. Copies are compared by content, so a name
 * is reused for the same picture and changed for another. The cache, which notes where copies come
 * from, is tested on the same folders.
 */
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/QualityCache.h"
#include "editor/IncludedPictures.h"
#include "shared/StoredPaths.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

namespace {

// Both begin with the PNG signature, which is enough to be taken for a picture; the words after it
// only make the two differ.
const std::string Red = "\x89PNG\r\n\x1a\n red", Blue = "\x89PNG\r\n\x1a\n blue";

class Pictures : public testing::Test {
protected:
  Pictures() { ForcePath(campaign); }
  // Writes outside the campaign and gives the file's address. A second call with the same name
  // replaces the file, which is how two different pictures of one name are made.
  std::string File(const std::string &name, const std::string &content) {
    ForcePath(disk / "out/");
    WriteFile(disk / ("out/" + name), content);
    return FileUrl(disk / ("out/" + name));
  }
  std::string Included(const std::string &name) const { return FileUrl(campaign + "Html/Included/" + name); }

  TTemporaryFolder disk;
  const std::string campaign = disk / "Spring/";
  // The members are built in this order: the campaign's path needs the disk, and the pictures need
  // that path.
  const TIncludedPictures pictures{campaign};
};

TEST_F(Pictures, OfOneNameStayTwo) {
  EXPECT_EQ(pictures.Take(File("image001.png", Red)), Included("image001.png"));
  // The same content again gives the same copy. Other content under this name gets a new one, and
  // the first copy stays as it is.
  EXPECT_EQ(pictures.Take(File("image001.png", Red)), Included("image001.png"));
  const std::string second = pictures.Take(File("image001.png", Blue));
  EXPECT_NE(second, Included("image001.png"));
  EXPECT_EQ(ReadFile(*PathOfReference(second)), Blue);
  EXPECT_EQ(ReadFile(campaign + "Html/Included/image001.png"), Red);
  // The cache is asked for the name it noted for the second copy, and the file of that name in its
  // folder has to hold the unchanged original.
  const TQualityCache untouched(campaign);
  EXPECT_EQ(ReadFile(untouched.GetQualityFolder() + untouched.GetQualityNameInCache(*PathOfReference(second))), Blue);
}

TEST_F(Pictures, NothingElseComesIn) {
  // The content decides, not the ending or the declared type. A picture inside the address has no
  // name of its own and becomes image.png.
  EXPECT_EQ(pictures.Take(File("secret.png", "password")), "");
  EXPECT_EQ(pictures.Take("file:///etc/passwd"), "");
  EXPECT_EQ(pictures.Take("data:image/png;base64,cGFzc3dvcmQ="), "");
  EXPECT_EQ(pictures.Take("data:image/png;base64,iVBORw0KGgo="), Included("image.png"));
  const std::string other = File("notes.txt", "password"), style = File("a.css", "p{}");
  // A refused picture is replaced by about:blank so that its path doesn't stay in the message. The
  // plain link is left alone, as it loads nothing, and the style sheet is taken.
  EXPECT_EQ(pictures.TakeObjects("<IMG src='" + other + "'><a href=\"" + other + "\"><link href=\"" + style + "\">"),
            "<IMG src='about:blank'><a href=\"" + other + "\"><link href=\"" + Included("a.css") + "\">");
}

TEST_F(Pictures, HtmlNamesNoneOfThisPerson) {
  // Lies within the person's real home, unlike the disk, because the rules for named files depend
  // on that.
  const TTemporaryFolder home(std::getenv("HOME"));
  const auto write = [](const std::string &path) {
    ForcePath(FolderOf(path));
    WriteFile(path, Red);
    return FileUrl(path);
  };
  const std::string passport = write(home / "Pictures/passport.png");
  EXPECT_EQ(pictures.TakeNamed(passport), "");
  const std::string source = "<img src=\"" + passport + "\">";
  EXPECT_EQ(pictures.TakeObjects(source), source) << "which stops the message";
  // The link itself lies outside the home, so the file it leads to has to be what counts.
  std::filesystem::create_symlink(home / "Pictures/passport.png", disk / "link.png");
  EXPECT_EQ(pictures.TakeNamed(FileUrl(disk / "link.png")), "");
  EXPECT_EQ(pictures.TakeNamed(write(disk / "lu30.tmp/copied.png")), Included("copied.png")) << "of an office program";
  const std::string ofMessage = write(home / "Summer/Html/Included/sun.png"), old = write(disk / "old/passport.png");
  // Set back by two hours, as a file just written could otherwise pass for one that a program has
  // put there for this paste.
  std::filesystem::last_write_time(disk / "old/passport.png",
                                   std::filesystem::file_time_type::clock::now() - std::chrono::hours(2));
  for (const std::string &named : {ofMessage, old}) EXPECT_EQ(pictures.TakeNamed(named), "") << named;
  EXPECT_EQ(pictures.TakeObjects("<img src=\"" + ofMessage + "\">"), "<img src=\"" + Included("sun.png") + "\">")
      << "in a source that a person edits";
  // The bare path, so that a detour can be put before it.
  const std::string place = ofMessage.substr(std::string("file://").size());
  // On Linux /proc/self/root leads to the root folder, so these paths reach the same picture that
  // was accepted above under its direct path. The detour is still in the result, which means that
  // the reference was not taken.
  for (const char *detour :
       {"/proc/self/root", "//proc/self/root", "/./proc/self/root", "/dev/../proc/self/root", "/."})
    EXPECT_THAT(pictures.TakeObjects("<img src=\"file://" + (detour + place) + "\">"), testing::HasSubstr(detour))
        << "a stranger doesn't know whose home it is";
}

TEST_F(Pictures, TheChosenOneComesInWhateverElseBearsItsName) {
  ForcePath(campaign + "Html/Included/");
  WriteFile(campaign + "Html/Included/logo.png", Red);
  // Run twice on purpose: the first call finds logo.png taken by another picture and makes
  // logo-2.png, the second recognises that copy instead of making a third.
  for (int times = 2; times-- > 0;) EXPECT_EQ(pictures.CheckFileName(File("logo.png", Blue)), Included("logo-2.png"));
  EXPECT_EQ(ReadFile(campaign + "Html/Included/logo-2.png"), Blue);
  EXPECT_EQ(ReadFile(campaign + "Html/Included/logo.png"), Red);
}

TEST_F(Pictures, UntouchedCopiesAreKnownByTheirFiles) {
  const std::string file = *PathOfReference(pictures.Take(File("a.png", Red)));
  const TQualityCache cache(campaign);
  // Notes that smaller.gif was made from a.png, and with which changes; both can then be asked for
  // by the name of the copy.
  cache.AddQualityCacheEntry(campaign + "Html/Included/smaller.gif", "a.png", TQualityCache::GetTransforms(true, 2));
  WriteFile(campaign + "Html/Included/smaller.gif", "GIF8");
  EXPECT_EQ(cache.GetQualityNameInCache("smaller.gif"), "a.png");
  EXPECT_EQ(cache.Transformations("smaller.gif"), 5);
  DeleteFile(campaign + "Html/Included/smaller.gif");
  // Cleaning drops the entries whose files are gone, so the file has to be deleted first.
  cache.CleanQualityCacheEntries();
  EXPECT_EQ(cache.GetQualityNameInCache("smaller.gif"), "");
}

TEST_F(Pictures, TheListOfAStrangersCampaignReachesNoOtherFile) {
  File("letter.odt", "mine");
  const TQualityCache cache(campaign);
  ForcePath(cache.GetQualityFolder());
  // The list is written by hand, with a path that climbs out of the campaign where a file name
  // belongs. Such an entry must neither be found nor lead the cleaning to delete the file it
  // points to.
  WriteFile(cache.GetQualityFolder() + "Infos.data", "[Entries]\r\n../../../../out/letter.odt=a.png¤0¤\r\n");
  EXPECT_EQ(cache.GetQualityNameInCache("a.png"), "");
  cache.CleanQualityCacheEntries();
  EXPECT_TRUE(FileExists(disk / "out/letter.odt"));
}

TEST_F(Pictures, OfOneNameAreTheSameWhateverTheirNotes) {
  // A JPEG's comment segment: its length of 6 counts the two length bytes and the four letters.
  // The size is given to the string as well, because the text begins with a zero byte, at which it
  // would otherwise end.
  const std::string start = "\xFF\xD8", pixels = "\xFF\xDB table \xFF\xD9",
                    note = "\xFF\xFE" + std::string("\0\x06Lyon", 6);
  const std::string photo = File("photo.jpg", start + note + pixels);
  EXPECT_EQ(pictures.CheckFileName(photo), Included("photo.jpg"));
  EXPECT_EQ(ReadFile(campaign + "Html/Included/photo.jpg"), start + pixels);
  // The file still has its note while the copy has lost it, so they differ byte by byte. Compared
  // that way, the second call would make another copy.
  EXPECT_EQ(pictures.CheckFileName(photo), Included("photo.jpg")) << "the same one";
}

} // namespace
