/*
 * Keeps copies of pictures in a folder of their own and an INI file that says which copy belongs
 * to which picture. The copy's name is the key, so finding the copy of a picture means going
 * through the entries. The class holds nothing but the folder: each method reads the INI file
 * anew, and those that change it write it back at once.
 */
#include "editor/QualityCache.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Strings.h"

namespace {

constexpr std::string_view Separator = "¤";

struct TEntry {
  std::string File;
  int Transformations = 0;
};

// Splits "logo.png¤3" into "logo.png" and 3. The separator's own size is skipped, as it is more
// than one byte in UTF-8.
TEntry ReadEntry(const std::string &value) {
  const size_t at = std::min(value.find(Separator), value.size());
  return {value.substr(0, at), int(converttoint(value.substr(std::min(at + Separator.size(), value.size()))))};
}

} // namespace

TQualityCache::TQualityCache(const std::string &campaignFolder)
    : folder_(campaignFolder + CampaignFolder::Included + "QualityCache/") {}

bool TQualityCache::CopyToQualityCache(const std::string &file, bool force, const std::string &name) const {
  if (!FileExists(file)) return false;
  const std::string known = GetQualityNameInCache(file);
  if (!known.empty() && !force) return true;
  std::string copy = !known.empty() ? known : name.empty() ? FileNameOf(file) : name;
  // Runs only for a picture without a copy: if "logo.png" is taken, it tries "logo-1.png",
  // "logo-2.png" and so on. A known copy is overwritten under its name.
  for (int i = 1; known.empty() && FileExists(folder_ + copy); ++i)
    copy = ExtractFilenameNoExt(FileNameOf(file)) + "-" + std::to_string(i) + "." + ExtensionOf(file);
  ForcePath(folder_);
  CopyFile(file, folder_ + copy);
  AddQualityCacheEntry(file, copy, 0);
  return true;
}

void TQualityCache::AddQualityCacheEntry(const std::string &file, const std::string &cacheName,
                                         int transformations) const {
  ForcePath(folder_);
  TIni infos = TIni::FromFile(InfosFile());
  infos.WriteString("Entries", FileNameOf(cacheName),
                    FileNameOf(file) + std::string(Separator) + std::to_string(transformations));
  infos.SaveTo(InfosFile());
}

std::string TQualityCache::GetQualityNameInCache(const std::string &file) const {
  const TIni infos = TIni::FromFile(InfosFile());
  // An entry whose copy has vanished from the disk doesn't count, so CopyToQualityCache makes a
  // new one.
  for (const auto &[name, value] : infos.Values("Entries"))
    if (EqualNoCase(ReadEntry(value).File, FileNameOf(file)) && FileExists(folder_ + name)) return name;
  return "";
}

int TQualityCache::Transformations(const std::string &cacheName) const {
  return ReadEntry(TIni::FromFile(InfosFile()).ReadString("Entries", FileNameOf(cacheName))).Transformations;
}

void TQualityCache::DelQualityCacheEntry(const std::string &cacheName) const {
  TIni infos = TIni::FromFile(InfosFile());
  infos.EraseKey("Entries", FileNameOf(cacheName));
  infos.SaveTo(InfosFile());
}

void TQualityCache::CleanQualityCacheEntries() const {
  const std::string included = FolderOf(folder_.substr(0, folder_.size() - 1));
  TIni infos = TIni::FromFile(InfosFile());
  // Goes through a copy of the list, because erasing changes the original. Only entries are
  // removed, no files.
  for (const auto &[name, value] : std::vector(infos.Values("Entries")))
    if (!FileExists(folder_ + name) || !FileExists(included + ReadEntry(value).File)) infos.EraseKey("Entries", name);
  infos.SaveTo(InfosFile());
}
