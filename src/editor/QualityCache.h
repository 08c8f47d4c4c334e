// The untouched copy of every picture that travels with the message, so that a person can go back to it however often the
// picture was made smaller: "Html/Included/QualityCache/" in the campaign.
//
// "Infos.data" there is an INI file: [Entries] name of the copy = name of the picture's file "¤" transformations, which are
// 1 for reduced colours plus 2 for mirrored left to right plus 4 for top to bottom.
#pragma once
#include <string>
#include <string_view>

class TQualityCache {
public:
  explicit TQualityCache(const std::string &campaignFolder);
  const std::string &GetQualityFolder() const { return folder_; }

  /// Copies the picture unless it has a copy already, with `force` anew. `name` is that of the copy, the file's own when
  /// empty; a name that another picture's copy bears is made free. False when there is no such file.
  bool CopyToQualityCache(const std::string &file, bool force = false, const std::string &name = "") const;
  /// Notes that a copy belongs to that file now.
  void AddQualityCacheEntry(const std::string &file, const std::string &cacheName, int transformations) const;
  /// The name of the file's copy; empty when it has none.
  std::string GetQualityNameInCache(const std::string &file) const;
  int Transformations(const std::string &cacheName) const;
  void DelQualityCacheEntry(const std::string &cacheName) const;
  /// Forgets copies whose files are gone.
  void CleanQualityCacheEntries() const;

  static int GetTransforms(bool reduce, int mirrorBits) { return int(reduce) + 2 * (mirrorBits & 3); }

private:
  std::string InfosFile() const { return folder_ + "Infos.data"; }
  std::string folder_;
};
