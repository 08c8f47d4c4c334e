// Archives and proves 200 MB: pictures, which don't get smaller, and lists. "zip -r" and "unzip -t" do the same for comparison.
// Then it tells how long a thousand archives take to be listed.
#include "base/Files.h"
#include "campaign/CampaignArchive.h"
#include "campaign/CampaignFiles.h"
#include "shared/FileTrees.h"
#include "support/Seconds.h"
#include "support/TemporaryFolder.h"
#include <cstdio>
#include <cstdlib>
#include <random>

int main() {
  const TTemporaryFolder disk;
  const std::string folder = disk / "Campaigns/Large/", archive = disk / "Archives/Large.tvz";
  MakeCampaignFolders(folder);
  WriteFile(folder + CampaignFile::Html, "<p>x");
  WriteFile(folder + CampaignFile::Preferences, "[Others]\r\nCampaignID=07E9010A0B10\r\n");
  // A fixed seed: each run packs the same bytes, so the times can be compared.
  std::mt19937_64 random(7);
  for (int i = 0; i < 100; ++i) {
    std::string picture(1'000'000, '\0');
    // Fills eight bytes at a time. The size has to be a multiple of eight, as 1,000,000 = 125,000
    // * 8 is, or the last number would be written past the end.
    for (size_t at = 0; at < picture.size(); at += 8) *reinterpret_cast<uint64_t *>(&picture[at]) = random();
    WriteFile(folder + "Html/Included/" + std::to_string(i) + ".jpg", picture);
  }
  std::string list;
  // Grows to 100 MB, which with the 100 pictures of 1 MB makes the 200 MB.
  for (int i = 0; list.size() < 100'000'000; ++i)
    list += "recipient" + std::to_string(random() % 1'000'000) + "@client" + std::to_string(i % 997) +
            ".example\tDurand " + std::to_string(i % 9999) + "\tVilleneuve-Saint-Georges\r\n";
  WriteFile(folder + CampaignFile::Recipients, list);

  const auto run = [&](const std::string &command) { return std::system((command + " > /dev/null").c_str()); };
  // zip has to come first, because archiving takes the folder away. It runs inside the folder, so
  // that the names in its archive are relative.
  const double zip = Seconds([&] { run("cd '" + folder + "' && zip -qr '" + disk / "a.zip" + "' ."); });
  const double unzip = Seconds([&] { run("unzip -tq '" + disk / "a.zip" + "'"); });
  const double restoreFrom = Seconds([&] { ArchiveCampaign({.Folder = folder, .Archive = archive}); });
  const double restore = Seconds([&] { TUnpackedCampaign(archive, disk / "Campaigns/").MoveTo(folder); });
  std::printf("archived and proven in %.1f s (zip -r %.1f s and unzip -t %.1f s), restored in %.1f s\n", restoreFrom,
              zip, unzip, restore);

  // The restored campaign is there again and makes way for a tiny one: from here on the number of
  // archives counts, not their size.
  DelTree(folder);
  MakeCampaignFolders(folder);
  WriteFile(folder + CampaignFile::Html, "<p>x");
  ArchiveCampaign({.Folder = folder, .Archive = disk / "Archives/0.tvz"});
  const std::string bare = disk / "Archives/bare.tvz";
  // The same settings, but packed without the comment from which the id can be read.
  CompressStreams(bare, {{.name = CampaignFile::Preferences, .content = "[Others]\nCampaignID=07E9010A0B10\n"}});
  // Both rounds use the same thousand names, so the second one has to overwrite the copies of the
  // first. The copying isn't timed.
  for (const std::string &model : {disk / "Archives/0.tvz", bare}) {
    for (int i = 0; i < 1000; ++i)
      std::filesystem::copy_file(model, disk / ("many" + std::to_string(i) + ".tvz"),
                                 std::filesystem::copy_options::overwrite_existing);
    const double ids = Seconds([&] {
      for (int i = 0; i < 1000; ++i) IdOfArchive(disk / ("many" + std::to_string(i) + ".tvz"));
    });
    std::printf("1,000 archives %s comment: %.2f s\n", model == bare ? "without" : "with", ids);
  }
}
