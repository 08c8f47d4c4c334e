// The untouched copy of every picture that travels with the message, so that a person can go back to it however often the
// picture was made smaller: "Html/Included/QualityCache/" in the campaign.
//
// "Infos.data" there is an INI file: [Entries] name of the copy = name of the picture's file "¤" transformations "¤" digest.
// Transformations are 1 for reduced colours plus 2 for mirrored left to right plus 4 for top to bottom. The digest (MD5) tells
// another picture that got the same name later. Former files of the picture follow in the same way, the newest first: the
// saved campaign or a step taken back may still show them.
// [Sizes] picture's file = "640x480", for one that was made in that size.
#pragma once
#include <string>
#include <string_view>
#include <utility>

/// In pixels; none for a picture that is as it came.
struct TMadeSize {
  int Width = -1, Height = -1;
};

class TQualityCache {
public:
  explicit TQualityCache(const std::string &campaignFolder);
  const std::string &GetQualityFolder() const { return folder_; }

  /// Copies the picture unless it has a copy already. False when there is no such file.
  bool CopyToQualityCache(const std::string &file) const;
  /// Notes that a copy belongs to that file now.
  void AddQualityCacheEntry(const std::string &file, const std::string &cacheName, int transformations,
                            TMadeSize size = {}) const;
  TMadeSize SizeOf(const std::string &file) const;
  /// The name of the file's copy; empty when it has none.
  std::string GetQualityNameInCache(const std::string &file) const { return Find(file).first; }
  /// What the file's picture went through.
  int Transformations(const std::string &file) const { return Find(file).second; }
  /// Removes copies whose files are all gone. Only for a campaign that was just opened: later on, taking back a step may
  /// bring such a file back.
  void CleanQualityCacheEntries() const;

  static int GetTransforms(bool reduce, int mirrorBits) { return int(reduce) + 2 * (mirrorBits & 3); }

private:
  std::string InfosFile() const { return folder_ + "Infos.data"; }
  std::pair<std::string, int> Find(const std::string &file) const;
  std::string included_, folder_;
};
