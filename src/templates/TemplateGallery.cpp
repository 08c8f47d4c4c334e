#include "templates/TemplateGallery.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "exchange/NewFolder.h"
#include "session/Session.h"
#include "shared/Charsets.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <functional>

namespace {

/// Begins what stands for an online category where others have a folder. It never reaches the disk.
constexpr std::string_view onlineMark = "¤OnlineTemplates¤";

std::string TextOr(const std::string &key, const std::string &missing) {
  const std::string text = Loc(key, false, false);
  return text == key ? missing : text;
}

std::string _readNLPath(const TSettings &settings, std::string_view key) {
  const std::string path = settings.ReadString(key, "Path");
  return path.starts_with('/') ? AddEndSlash(path) : "";
}

bool IsSameFolder(std::string_view a, std::string_view b) { return EqualNoCase(AddEndSlash(a), AddEndSlash(b)); }

template <class TItem> void SortByText(std::vector<TItem> &items, std::string TItem::*text) {
  std::ranges::stable_sort(items, {}, [text](const TItem &item) { return FoldText(item.*text); });
}

} // namespace

bool TThemeGroupObject::IsOnline() const { return Path.starts_with(onlineMark); }

std::vector<std::string> TTemplateGallery::BaseFolders() const {
  const std::string own = AssetsFolder() + "Templates/";
  std::vector<std::string> folders{own};
  if (!DirectoryExists(own + std::string(MyTemplatesFolder)))
    folders.push_back(FolderOf(TrimRightChars(GetMyTemplatesFolder(), "/")));
  for (const char *key : {"\\Brix Software\\Newsletters", "\\Tovarelle Software\\Newsletters"}) {
    const std::string pack = _readNLPath(session_.Settings, key);
    const bool isKnown = std::ranges::any_of(folders, [&](const auto &known) { return IsSameFolder(known, pack); });
    if (!pack.empty() && !isKnown) folders.push_back(pack);
  }
  return folders;
}

bool TTemplateGallery::IsWorkFolder(const std::string &folder) const {
  const TFolders defaults = TFolders::Defaults();
  for (const TFolders *folders : {&session_.Folders, &defaults})
    for (const std::string *each :
         {&folders->Campaigns, &folders->Archives, &folders->Blacklists, &folders->Crm, &folders->Sub})
      if (IsSameFolder(folder, *each)) return true;
  return false;
}

void TTemplateGallery::ReadFolders() {
  localCategories_.clear();
  for (const std::string &base : BaseFolders()) try {
      if (!DirectoryExists(base)) continue;
      for (const TSubFolder &folder : GetFolders(base))
        if (!folder.name.starts_with('.') && !IsWorkFolder(base + folder.name)) AddCategory(base + folder.name + "/");
    } catch (const EFileError &) {
      // What can't be read has nothing to choose from.
    }
  if (std::ranges::none_of(localCategories_, &TThemeGroupObject::IsOwn)) AddCategory(GetMyTemplatesFolder());
  SortByText(localCategories_, &TThemeGroupObject::Name);
}

void TTemplateGallery::AddCategory(const std::string &folder) {
  TThemeGroupObject category{.Path = folder};
  const std::string name = LastFolder(folder);
  category.Name = category.IsOwn() ? Loc("qsMyTemplates") : TextOr(TemplateNameKey(folder), name);
  try {
    if (DirectoryExists(folder)) ConvertOldNames(folder);
  } catch (const EFileError &) { // a folder of others, which can be read all the same
  }
  try {
    if (!category.IsOwn() && TemplatesIn(folder, "").empty()) return;
  } catch (const EFileError &) {
    return;
  }
  if (const std::string icon = FindWhateverCase(folder + "Icon.png"); FileExists(icon)) category.Icon = icon;
  const auto known = std::ranges::find(localCategories_, category.Name, &TThemeGroupObject::Name);
  if (known == localCategories_.end()) localCategories_.push_back(std::move(category));
  else *known = std::move(category);
}

bool TTemplateGallery::HasOldCategories() const {
  return std::ranges::any_of(localCategories_, [](const TThemeGroupObject &category) {
    return !category.IsOwn() && !EqualNoCase(LastFolder(category.Path), "Free");
  });
}

std::vector<TThemeGroupObject> TTemplateGallery::NewCategories() const {
  std::vector<TThemeGroupObject> online;
  if (catalogue_)
    for (const TCatalogueCategory &category : catalogue_->Categories) {
      const std::string name = GetCoolname(category.Names, InterfaceLanguage());
      online.push_back({.Path = std::string(onlineMark) + category.Id,
                        .Name = name.empty() ? category.Id : name,
                        .ImageUrl = category.ImageUrl});
    }
  SortByText(online, &TThemeGroupObject::Name);
  const auto own = std::ranges::find_if(localCategories_, &TThemeGroupObject::IsOwn);
  if (own != localCategories_.end()) online.insert(online.begin(), *own);
  return online;
}

std::vector<TGalleryTemplate> TTemplateGallery::TemplatesOf(const TThemeGroupObject &category) const {
  std::vector<TGalleryTemplate> templates;
  if (category.IsOnline()) {
    if (!catalogue_) return {};
    const auto found = std::ranges::find(catalogue_->Categories, OnlineId(category), &TCatalogueCategory::Id);
    if (found == catalogue_->Categories.end()) return {};
    for (const TTemplateDefinition &each : found->Templates)
      templates.push_back({.Name = each.Id, .Title = GetCoolname(each.Names, InterfaceLanguage()), .Online = each});
    return templates;
  }
  std::vector<TTemplateOnDisk> found;
  try {
    found = TemplatesIn(category.Path, InterfaceLanguage());
  } catch (const EFileError &) {
    return {};
  }
  for (TTemplateOnDisk &each : found) {
    if (!category.IsOwn() && each.Picture.empty()) continue;
    const std::string name = each.Name;
    const std::string title = category.IsOwn() ? name : TextOr(TemplateNameKey(category.Path, name), name);
    templates.push_back({.Name = name, .Title = title, .OnDisk = std::move(each)});
  }
  SortByText(templates, &TGalleryTemplate::Title);
  return templates;
}

std::string TTemplateGallery::OnlineId(const TThemeGroupObject &category) {
  return category.IsOnline() ? category.Path.substr(onlineMark.size()) : "";
}

std::string TTemplateGallery::IdOf(const TThemeGroupObject &category, const TGalleryTemplate &chosen) {
  return AddEndSlash(category.Path) + chosen.Name;
}

std::string TTemplateGallery::PageOf(const TThemeGroupObject &category, const TGalleryTemplate &chosen) {
  return ::PageOf(chosen.OnDisk, category.Path, InterfaceLanguage());
}

namespace {

/// Of a file in the folder of a template that gets another name: its pages bear that name, too.
std::string RenamedFile(const std::string &file, const std::string &from, const std::string &name) {
  const std::string stem = ExtractFilenameNoExt(file), extension = ExtensionOf(file);
  if (file.find('/') != std::string::npos || !extension.starts_with("htm")) return file;
  if (EqualNoCase(stem, from)) return name + "." + extension;
  const bool hasLanguage = stem.size() > 3 && stem[2] == '_' && EqualNoCase(stem.substr(3), from);
  return hasLanguage ? stem.substr(0, 3) + name + "." + extension : file;
}

/// For what is no loss when it fails.
void Try(const std::function<void()> &work) {
  try {
    work();
  } catch (const EFileError &) {
  }
}

} // namespace

void TTemplateGallery::Rename(const std::string &category, const std::string &from, const std::string &name) {
  const std::string former = category + from, leaving = MakeTempFileName(category);
  const std::string picture = ThumbnailOf(from, category, ""), newPicture = ThumbnailOf(name, category, "");
  TNewFolder folder(category + name); // made whole beside the former one, which goes only then
  for (const std::string &file : GetFiles(former, "*.*", true)) {
    const std::string target = folder.Path() + RenamedFile(file.substr(former.size() + 1), from, name);
    ForcePath(FolderOf(target));
    CopyFile(file, target);
  }
  MovePath(former, leaving);
  try {
    folder.TakePlace();
  } catch (const EFileError &) {
    MovePath(leaving, former);
    throw;
  }
  Try([&] { DelTree(leaving); });
  Try([&] { // else it is drawn anew
    if (FileExists(picture)) MovePath(picture, newPicture);
  });
}

void TTemplateGallery::Delete(const std::string &category, const std::string &name) {
  // One folder in the category, nothing else.
  if (name.empty() || name.starts_with('.') || name.find('/') != name.npos || EqualNoCase(name, ThumbnailFolder))
    return;
  DelTree(category + name);
  DeleteFile(ThumbnailOf(name, category, ""));
}
