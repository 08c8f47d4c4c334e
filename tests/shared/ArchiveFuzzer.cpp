// An archive, or lines that name its entries: nothing lands outside the folder.
#include "shared/Archive.h"
#include "shared/Strings.h"
#include "support/FuzzedFiles.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  static const TTemporaryFolder disk(MemoryDisk());
  std::filesystem::remove_all(disk / "room");
  std::filesystem::create_directories(disk / "room");
  const std::string_view bytes = BytesOf(data, size);
  std::string path = disk / "a.zip";
  try {
    if (bytes.starts_with("PK")) {
      path = FileWith(bytes, "a.zip");
    } else {
      std::vector<TArchiveEntry> entries;
      for (const std::string &line : StringToList(bytes, '\n')) entries.push_back({.name = line, .content = "a"});
      std::filesystem::remove(path);
      CompressStreams(path, entries, {.method = CompressionMethod::Stored});
    }
    ReadArchiveComment(path);
    ReadFromArchive(path, "Preferences.ini");
    ForeignNamesIn(path);
    ExtractArchive(path, disk / "room/in/", {.maxBytes = 50'000'000});
  } catch (const ETovarelle &) {
  }
  for (const auto &entry : std::filesystem::directory_iterator(disk / "room"))
    Expect(entry.path().filename() == "in", "a file lies outside the folder");
  return 0;
}
