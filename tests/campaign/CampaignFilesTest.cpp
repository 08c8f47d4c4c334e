/*
 * Checks what becomes of files on their way into a campaign folder. The picture tests assemble
 * tiny JPEG, PNG, WebP, GIF and SVG files by hand, copy them with CopyFile2Campaign and compare
 * the results byte for byte: personal notes must go, while pixels, colours and a needed
 * orientation stay. The other tests cover names that clash, web addresses too long for a file
 * name, and campaign folders whose own names are in another letter case.
 */
#include "campaign/CampaignFiles.h"
#include "base/Files.h"
#include "message/ObjectCache.h"
#include "shared/FileTrees.h"
#include "shared/StoredPaths.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using namespace std::string_literals;

/// Everybody who gets the message could read where a photo was taken.
TEST(CampaignFiles, PhotosOfTheMessageTellNothingOfWhoTookThem) {
  // A JPEG segment is 0xFF, a marker and a two-byte length, high byte first, that counts itself:
  // "Lyon" gets 6. The high byte is fixed at zero, so the content may have at most 253 bytes.
  const auto segment = [](char marker, std::string_view content) {
    return "\xFF"s + marker + '\0' + static_cast<char>(content.size() + 2) + std::string(content);
  };
  const auto exif = [&](char orientation) {
    // A little-endian block with two entries, the pointer to the GPS data (0x8825) and the
    // orientation (0x0112). The s suffix keeps the zero bytes, at which a plain literal would end.
    return segment('\xE1', "Exif\0\0II\x2A\0\x08\0\0\0\x02\0"
                           "\x25\x88\x04\0\x01\0\0\0GPS!"
                           "\x12\x01\x03\0\x01\0\0\0"s +
                               orientation + "\0\0\0\0\0\0\0"s);
  };
  const std::string start = "\xFF\xD8" + segment('\xE0', "JFIF\0\x01"s);
  const std::string notes = segment('\xE1', "http://ns.adobe.com/xap/1.0/\0<Lyon>"s) +
                            segment('\xED', "Photoshop 3.0\0Lyon"s) + segment('\xE2', "MPF\0"s) +
                            segment('\xFE', "Lyon");
  // The colour profile has the same marker as the "MPF" note above, so the content must decide and
  // not the marker. Inside a scan, 0xFF followed by 0 or by 0xD0 to 0xD7 doesn't end the pixel
  // data, and a second scan may follow other segments.
  const std::string pixels = segment('\xE2', "ICC_PROFILE\0red"s) + segment('\xEE', "Adobe\0d"s) +
                             segment('\xDB', "table") + segment('\xDA', "scan") + "a\xFF\0b\xFF\xD0\xFF\xD7" +
                             segment('\xC4', "next") + segment('\xDA', "scan") + "c\xFF\xD9"s;
  // All that may remain of the notes of a turned photo: a block with the orientation, 6, as its
  // single entry. Without it the picture would be shown on its side.
  const std::string isTurned =
      segment('\xE1', "Exif\0\0MM\0\x2A\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0"s);

  TTemporaryFolder disk;
  const std::string photo = disk / "photo.jpg", campaign = disk / "c/";
  ForcePath(campaign);
  // Orientation 1 means upright, so the whole block can go. The bytes behind the end marker go as
  // well, since phones may append a film there.
  WriteFile(photo, start + exif(1) + notes + pixels + "\xFF\xD8 a film of Lyon");
  const std::string upright = CopyFile2Campaign(campaign, CampaignPart::Included, photo);
  EXPECT_EQ(ReadFile(upright), start + pixels);
  EXPECT_EQ(CopyFile2Campaign(campaign, CampaignPart::Included, photo), upright) << "the same again";
  EXPECT_EQ(ReadFile(CopyFile2Campaign(campaign, "turned.jpg", start + notes + exif(6) + pixels)),
            start + isTurned + pixels);
  EXPECT_EQ(ReadFile(CopyFile2Campaign(campaign, CampaignPart::Attached, photo)), ReadFile(photo)) << "a file as it is";
  // Drops the last three bytes, which are the final "c" and the end marker. A photo that breaks
  // off is copied unchanged.
  const std::string cut = start + pixels.substr(0, pixels.size() - 3);
  EXPECT_EQ(ReadFile(CopyFile2Campaign(campaign, "cut.jpg", cut)), cut);
}

/// Programs that make photos smaller write the notes into these files, too.
TEST(CampaignFiles, NorDoPicturesOfOtherFormats) {
  TTemporaryFolder disk;
  const std::string campaign = disk / "c/";
  ForcePath(campaign);
  const auto kept = [&](const char *name, const std::string &file) {
    return ReadFile(CopyFile2Campaign(campaign, name, file));
  };
  const auto chunk = [](const std::string &name, const std::string &content, const std::string &sum = "sum.") {
    return "\0\0\0"s + static_cast<char>(content.size()) + name + content + sum;
  };
  const auto exif = [](char orientation) {
    return "MM\0\x2A\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0"s + orientation + "\0\0\0\0\0\0"s;
  };
  const std::string start = "\x89PNG\r\n\x1A\n" + chunk("IHDR", "size") + chunk("iCCP", "red"),
                    pixels = chunk("IDAT", "pixels") + chunk("IEND", "");
  EXPECT_EQ(kept("a.png", start + chunk("eXIf", exif(1) + "GPS Lyon") + chunk("tEXt", "Lyon") + chunk("zTXt", "Lyon") +
                              chunk("iTXt", "Lyon") + chunk("tIME", "noon") + pixels + "a film"),
            start + pixels);
  EXPECT_EQ(kept("turned.png", start + chunk("eXIf", exif(6) + "GPS Lyon") + pixels),
            start + chunk("eXIf", exif(6), "\xD6gKi") + pixels);

  const std::string
      colours = "GIF89a\x01\0\x01\0\x80\0\0RGBrgb"s,
      film = "!\xFF\x0BNETSCAPE2.0\x03\x01\0\0\0!\xF9\x04\0\0\0\0\0,\0\0\0\0\x01\0\x01\0\0\x02\x02\x44\x01\0;"s;
  // The length is stored low byte first. Content of odd length gets a zero byte that the length
  // doesn't count: "odd" is stored as 3 and takes four bytes.
  const auto piece = [](const std::string &name, const std::string &content) {
    return name + static_cast<char>(content.size()) + "\0\0\0"s + content + std::string(content.size() % 2, '\0');
  };
  const auto webp = [&](char flags, const std::string &pieces) {
    const std::string all = "WEBP" + piece("VP8X", flags + "\0\0\0size"s) + piece("VP8 ", "odd") + pieces;
    return "RIFF"s + static_cast<char>(all.size()) + "\0\0\0"s + all;
  };
  // The flags announce what the file contains: 0x1C is alpha (0x10), Exif (0x08) and XMP (0x04).
  // With both notes gone, 0x10 must remain. The turned picture below keeps 0x08 because its
  // orientation stays.
  EXPECT_EQ(kept("a.webp", webp(0x1C, piece("EXIF", exif(1) + "Lyon") + piece("XMP ", "Lyon")) + "a film"),
            webp(0x10, ""));
  EXPECT_EQ(kept("turned.webp", webp(0x08, piece("EXIF", "Exif\0\0"s + exif(6) + "Lyon"))),
            webp(0x08, piece("EXIF", exif(6))));
  // The > inside the quoted name must not be taken for the end of the tag. Two blanks remain where
  // an attribute was cut out between its neighbours.
  EXPECT_EQ(kept("a.svg",
                 "<?xml version='1.0'?><!-- Anna --><svg xmlns='x' sodipodi:docname=\"for > Anna.svg\" width='9'>"
                 "<metadata><a>Lyon</a></metadata><desc/><rect data-name='Lyon' height='4'/><text>a</text></svg>"),
            "<?xml version='1.0'?><svg xmlns='x'  width='9'><rect  height='4'/><text>a</text></svg>");
  // The XMP block and the NETSCAPE block are both application extensions. Just the first is a
  // note; the second makes the animation repeat and has to stay.
  EXPECT_EQ(kept("a.gif", colours + "!\xFE\x04Lyon\0!\xFF\x0BXMP DataXMP\x04Lyon\0"s + film), colours + film);
}

TEST(CampaignFiles, DifferentFilesOfOneNameAreAllKept) {
  TTemporaryFolder disk;
  const std::string campaign = disk / "c/";
  for (const char *folder : {"1/", "2/", "3/", "c/"}) ForcePath(disk / folder);
  WriteFile(disk / "1/Prix.pdf", "first");
  WriteFile(disk / "2/prix.pdf", "second");
  WriteFile(disk / "3/Prix.pdf", "first");
  std::vector<std::string> attached;
  const auto copy = [&](const char *file) {
    // The copy is made before the list grows, so CopyAttachment sees the attachments of the
    // earlier calls.
    return attached.emplace_back(CopyAttachment(campaign, disk / file, attached));
  };
  EXPECT_EQ(copy("1/Prix.pdf"), campaign + "Attached/Prix.pdf");
  EXPECT_EQ(copy("2/prix.pdf"), campaign + "Attached/prix-2.pdf") << "the same name for Windows";
  EXPECT_EQ(copy("3/Prix.pdf"), campaign + "Attached/Prix.pdf") << "the same file again";
  EXPECT_EQ(ReadFile(campaign + "Attached/prix-2.pdf"), "second");
  // A file that already lies in the folder is returned as it is, without a third copy.
  EXPECT_EQ(CopyFile2Campaign(campaign, CampaignPart::Attached, campaign + "Attached/prix-2.pdf"),
            campaign + "Attached/prix-2.pdf");

  EXPECT_EQ(CopyFile2Campaign(campaign, "C:\\Images\\a.png", "1"), campaign + "Html/Included/a.png");
  EXPECT_EQ(CopyFile2Campaign(campaign, "a.png", "2"), campaign + "Html/Included/a-2.png");
  // For a web address, new content replaces the old under the same name, whereas a-2.png above was
  // added beside a.png.
  for (const char *content : {"old", "new"})
    EXPECT_EQ(CopyFile2Campaign(campaign, "http://x.example/a.png?b", content),
              campaign + "Html/Cache/http___x.example_a.png_b");
  EXPECT_EQ(ReadFile(campaign + "Html/Cache/http___x.example_a.png_b"), "new");

  // Signed addresses are longer than any file name.
  const std::string signature(400, 's');
  const std::string first = "https://x.example/é.png?a=" + signature, second = first + "2";
  CopyFile2Campaign(campaign, first, "1");
  CopyFile2Campaign(campaign, second, "2");
  // The two addresses differ in their last character alone, so merely cutting them off would give
  // both one name. Reading "12" shows that neither file replaced the other and that FileOf finds
  // what CopyFile2Campaign wrote.
  const TObjectCache cache(campaign);
  EXPECT_EQ(ReadFile(cache.FileOf(first)) + ReadFile(cache.FileOf(second)), "12");
}

TEST(CampaignFiles, NamesInOtherLetterCaseBecomeTheUsualOnes) {
  TTemporaryFolder disk;
  ForcePath(disk / "spring/HTML/INCLUDED/");
  // Needs a disk that tells letter case apart; otherwise both names would mean one folder.
  ForcePath(disk / "Spring/");
  WriteFile(disk / "spring/HTML/content.HTML", "x");
  WriteFile(disk / "spring/HTML/INCLUDED/Own Name.png", "x");
  WriteFile(disk / "spring/preferences.INI", "x");
  EXPECT_FALSE(PrepareCampaignFolder(disk / "Spring/")) << "nothing is taken from its neighbour";
  EXPECT_TRUE(PrepareCampaignFolder(disk / "spring/"));
  // Names that belong to the campaign's layout are corrected, but a picture's own name keeps its
  // capitals, as pages may refer to it.
  EXPECT_EQ(FilesBelow(disk / "spring"),
            (TFiles{{"Html/Content.html", "x"}, {"Html/Included/Own Name.png", "x"}, {"Preferences.ini", "x"}}));
  EXPECT_FALSE(PrepareCampaignFolder(disk / "missing/"));
}
