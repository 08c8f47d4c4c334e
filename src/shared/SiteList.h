// A list of servers that people keep by names of their own, such as mail accounts or FTP sites, in an XML file.
//
//   class TPOPSites : public TSiteList<TPOPSite> { ... };
//
// Several programs may have the file: a save keeps what others have changed there. Each server has a name of its own, by
// which others name it, such as web copies; and `KnownAs`, which isn't stored: the name that it has in the file.
#pragma once
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "shared/JoinItems.h"
#include "shared/Strings.h"
#include "shared/Xml.h"
#include <algorithm>
#include <iterator>
#include <set>
#include <string>
#include <utility>
#include <vector>

template <class TSite> class TSiteList : public TXmlDomObject {
public:
  std::vector<TSite> Sites;

  /// -1 when there is none of that name; letter case doesn't count.
  int ExistsNickName(std::string_view name) const {
    for (size_t i = 0; i < Sites.size(); ++i)
      if (EqualNoCase(Sites[i].NickName, name)) return static_cast<int>(i);
    return -1;
  }
  /// A new one with this name, or "name (1)" when others have it.
  TSite &AddSite(const std::string &base) {
    const std::string name = FreeName(base);
    TSite &site = Sites.emplace_back();
    site.NickName = name;
    return site;
  }
  /// Whoever was given the name of another is numbered, and not the one that had it before.
  void NumberNames() {
    std::set<std::string> taken;
    for (const TSite &site : Sites)
      if (!site.KnownAs.empty() && site.NickName == site.KnownAs) taken.insert(LowerText(site.NickName));
    for (TSite &site : Sites) {
      if (!site.KnownAs.empty() && site.NickName == site.KnownAs) continue;
      if (Trim(site.NickName).empty()) site.NickName = site.HostName;
      if (taken.contains(LowerText(site.NickName))) site.NickName = FreeName(site.NickName);
      taken.insert(LowerText(site.NickName));
    }
  }
  /// The name after the last save of the site that had this one before.
  std::string NameNow(const std::string &name) const {
    const auto found = std::ranges::find_if(renamed_, [&](const auto &both) { return EqualNoCase(both.first, name); });
    return found == renamed_.end() ? name : found->second;
  }

protected:
  bool LoadFrom(const std::string &path, const char *rootName) {
    const bool isWhole = Read(path, rootName);
    stored_ = Sites;
    return isWhole;
  }
  void SaveTo(const std::string &path, const char *rootName) {
    const TFolderLock lock(FolderOf(path));
    if (FileExists(path)) {
      std::vector<TSite> own = std::exchange(Sites, {}), added;
      std::ranges::copy_if(own, std::back_inserter(added), [](const TSite &site) { return site.KnownAs.empty(); });
      std::erase_if(own, [](const TSite &site) { return site.KnownAs.empty(); });
      Read(path, rootName);
      Sites = JoinItems(
          stored_, own, Sites, [](const TSite &site) { return site.KnownAs; }, IsSameXml<TSite>);
      Sites.insert(Sites.end(), added.begin(), added.end());
    }
    NumberNames();
    TXmlClassManager::Save(path, *this, rootName);
    renamed_.clear();
    for (TSite &site : Sites) {
      if (!site.KnownAs.empty() && site.KnownAs != site.NickName) renamed_.emplace_back(site.KnownAs, site.NickName);
      site.KnownAs = site.NickName;
    }
    stored_ = Sites;
  }

private:
  bool Read(const std::string &path, const char *rootName) {
    Sites.clear();
    const bool isWhole = TXmlClassManager::Load(path, *this, rootName);
    NumberNames(); // files of earlier versions may have one twice
    for (TSite &site : Sites) site.KnownAs = site.NickName;
    return isWhole;
  }
  std::string FreeName(const std::string &base) const {
    std::string name = base;
    for (int number = 1; ExistsNickName(name) >= 0; ++number) name = base + " (" + std::to_string(number) + ")";
    return name;
  }
  std::vector<TSite> stored_; // as the file was last seen
  std::vector<std::pair<std::string, std::string>> renamed_;
};
