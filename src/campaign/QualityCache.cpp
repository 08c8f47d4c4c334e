#include "campaign/QualityCache.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <QCryptographicHash>
#include <mutex>
#include <vector>

namespace {

constexpr std::string_view Separator = "¤";

struct TUse {
  std::string File;
  int Transformations = 0;
  std::string Digest; // empty: the file wasn't there yet
};

/// A campaign may come from a stranger: its list may name no file but those beside it.
bool IsNameOfCopy(const std::string &name) { return !name.empty() && FileNameOf(name) == name && name != ".."; }

std::string DigestOf(const std::string &path) {
  if (!FileExists(path)) return "";
  const std::string bytes = ReadFile(path);
  return QCryptographicHash::hash(QByteArrayView(bytes.data(), qsizetype(bytes.size())), QCryptographicHash::Md5)
      .toHex()
      .toStdString();
}

std::vector<TUse> ReadUses(std::string_view value) {
  std::vector<TUse> uses;
  const auto next = [&value] {
    const size_t at = std::min(value.find(Separator), value.size());
    const std::string part(value.substr(0, at));
    value.remove_prefix(std::min(at + Separator.size(), value.size()));
    return part;
  };
  while (!value.empty()) {
    std::string file = next();
    const int transformations = int(converttoint(next()));
    uses.push_back({std::move(file), transformations, next()});
  }
  return uses;
}

std::string WriteUses(const std::vector<TUse> &uses) {
  std::string value;
  for (const auto &[file, transformations, digest] : uses) {
    if (!value.empty()) value += Separator;
    value += file + std::string(Separator) + std::to_string(transformations) + std::string(Separator) + digest;
  }
  return value;
}

/// The list is read, changed and written by one at a time: pictures are worked on in the background.
std::mutex &ListMutex() {
  static std::mutex mutex;
  return mutex;
}

} // namespace

TQualityCache::TQualityCache(const std::string &campaignFolder)
    : included_(campaignFolder + CampaignFolder::Included), folder_(included_ + "QualityCache/") {}

bool TQualityCache::CopyToQualityCache(const std::string &file) const {
  if (!FileExists(file)) return false;
  if (!GetQualityNameInCache(file).empty()) return true;
  MakeLastFolder(folder_);
  AddQualityCacheEntry(file, KeepFile(folder_, FileNameOf(file), ReadFile(file)), 0);
  return true;
}

void TQualityCache::AddQualityCacheEntry(const std::string &file, const std::string &cacheName, int transformations,
                                         TMadeSize size) const {
  const std::lock_guard lock(ListMutex());
  MakeLastFolder(folder_);
  TIni infos = TIni::FromFile(InfosFile());
  for (const auto &[name, value] : std::vector(infos.Values("Entries"))) {
    std::vector<TUse> uses = ReadUses(value);
    if (std::erase_if(uses, [&](const TUse &use) { return use.File == FileNameOf(file); }) == 0) continue;
    if (uses.empty()) infos.EraseKey("Entries", name);
    else infos.WriteString("Entries", name, WriteUses(uses));
  }
  std::vector<TUse> uses = ReadUses(infos.ReadString("Entries", FileNameOf(cacheName)));
  uses.insert(uses.begin(), {FileNameOf(file), transformations, DigestOf(included_ + FileNameOf(file))});
  infos.WriteString("Entries", FileNameOf(cacheName), WriteUses(uses));
  if (size.Width > 0)
    infos.WriteString("Sizes", FileNameOf(file), std::to_string(size.Width) + "x" + std::to_string(size.Height));
  else infos.EraseKey("Sizes", FileNameOf(file));
  infos.SaveTo(InfosFile());
}

TMadeSize TQualityCache::SizeOf(const std::string &file) const {
  const std::string size = TIni::FromFile(InfosFile()).ReadString("Sizes", FileNameOf(file));
  const size_t by = size.find('x');
  if (by == std::string::npos) return {};
  return {int(converttoint(size.substr(0, by))), int(converttoint(size.substr(by + 1)))};
}

std::pair<std::string, int> TQualityCache::Find(const std::string &file) const {
  const std::string asked = FileNameOf(file), digest = DigestOf(included_ + asked);
  // Only one that is gone is known by its name alone.
  const auto isOf = [&](const TUse &use) {
    if (digest.empty() || use.Digest.empty()) return use.File == asked;
    return use.Digest == digest && EqualNoCase(use.File, asked);
  };
  const TIni infos = TIni::FromFile(InfosFile());
  for (const auto &[name, value] : infos.Values("Entries"))
    for (const TUse &use : ReadUses(value))
      if (isOf(use) && IsNameOfCopy(name) && FileExists(folder_ + name)) return {name, use.Transformations};
  return {};
}

void TQualityCache::CleanQualityCacheEntries() const {
  const std::lock_guard lock(ListMutex());
  if (!FileExists(InfosFile())) return;
  TIni infos = TIni::FromFile(InfosFile());
  for (const auto &[name, value] : std::vector(infos.Values("Entries"))) {
    std::vector<TUse> uses = ReadUses(value);
    std::erase_if(uses, [&](const TUse &use) { return !FileExists(included_ + use.File); });
    if (!uses.empty() && FileExists(folder_ + name)) {
      infos.WriteString("Entries", name, WriteUses(uses));
      continue;
    }
    infos.EraseKey("Entries", name);
    if (IsNameOfCopy(name) && FileExists(folder_ + name)) DeleteFile(folder_ + name);
  }
  infos.SaveTo(InfosFile());
}
