// ZIP archives. Writing replaces the archive only when the new one is whole. Extracting takes archives from
// anyone: nothing lands outside the folder, links are left out, and what is larger than the limits, the free
// space or its own announcement is refused. Either all files are extracted or none.
//
// Names in an archive are relative, with "/". The person can stop both by the progress: that throws EAbort.
#pragma once
#include "base/Errors.h"
#include "shared/Ask.h"
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

/// The archive is damaged, is none, or can't be trusted.
class EArchiveError : public ETovarelle {
public:
  using ETovarelle::ETovarelle;
};

/// As "Options.Ini" [Options] "CompressType" counts them.
enum class CompressionMethod { Stored = 0, Deflate = 1, Best = 2 };

/// A text in memory, which must live until the archive is written, or a file.
struct TArchiveEntry {
  std::string name;
  std::string_view content = {};
  std::string file = {};
};

/// Every file below the folder under its path in the folder, and every empty folder, whose name ends with "/".
std::vector<TArchiveEntry> ArchiveEntriesOf(const std::string &folder);

struct TArchiveOptions {
  CompressionMethod method = CompressionMethod::Deflate;
  std::string comment = {};
  /// Reads the new archive again and compares names, sizes and check sums with the sources before it takes its place.
  bool prove = false;
  /// An archive that somebody else has put at its place meanwhile stays: throws EFileError.
  bool isNew = false;
};
void CompressStreams(const std::string &archive, const std::vector<TArchiveEntry> &entries,
                     const TArchiveOptions &options = {}, TProgress *progress = nullptr);

struct TExtraction {
  /// "Html/*.png" takes files directly in that folder, "Content.txt" those in any folder, "*.*" all.
  std::vector<std::string> masks = {"*.*"};
  bool keepPaths = true;
  int64_t maxBytes = int64_t{8} << 30;
  int64_t maxFiles = 100'000;
  int namesCodePage = 850; // of names that aren't UTF-8; old archives don't say it
};
/// Names as they are stored, "/" for "\\", that aren't UTF-8.
std::vector<std::string> ForeignNamesIn(const std::string &archive);
/// Gives the names of the extracted files, relative to the folder, which is made when it is missing.
std::vector<std::string> ExtractArchive(const std::string &archive, const std::string &folder,
                                        const TExtraction &what = {}, TProgress *progress = nullptr);

/// The content of one small file, named whatever its case; empty without it.
std::string ReadFromArchive(const std::string &archive, const std::string &name);

std::string ReadArchiveComment(const std::string &archive);
