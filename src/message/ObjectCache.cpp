#include "message/ObjectCache.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/Paths.h"
#include "engine/blocks/Md5.h"
#include "shared/Charsets.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <filesystem>

namespace {
constexpr const char *folder = "Html/Cache/";
constexpr size_t longestName = 200; // bytes; file systems take 255, and a file is written under a longer name first
} // namespace

std::string TObjectCache::NameOf(std::string_view address) {
  const std::string name = GetFileName(address);
  if (name.size() <= longestName) return name;
  size_t cut = longestName - 33;
  while ((static_cast<unsigned char>(name[cut]) & 0xC0) == 0x80) --cut; // no half character
  return name.substr(0, cut) + "_" + Replace(StringToMD5(address), "/", "-");
}

std::string TObjectCache::FileOf(std::string_view address) const {
  const std::string name = NameOf(address), path = campaignFolder_ + folder + name;
  if (areMany_ && !names_) {
    names_.emplace();
    std::error_code missing; // without the folder nothing was fetched
    for (const auto &entry : std::filesystem::directory_iterator(campaignFolder_ + folder, missing))
      names_->insert(LowerText(entry.path().filename().string()));
  }
  return names_ && !names_->contains(LowerText(name)) ? path : FindWhateverCase(path);
}

bool TObjectCache::Has(std::string_view address) const { return FileExists(FileOf(address)); }

std::string TObjectCache::Put(std::string_view address, std::string_view content) const {
  const std::string path = campaignFolder_ + folder + NameOf(address);
  MakeFolderIn(campaignFolder_, folder);
  WriteFile(path, content);
  return path;
}
