// A list of servers that people keep by names of their own, such as mail accounts or FTP sites, in an XML file.
//
//   class TPOPSites : public TSiteList<TPOPSite> { ... };
//
// Several programs may have the file: a save keeps what others have changed there.
#pragma once
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "shared/JoinItems.h"
#include "shared/Strings.h"
#include "shared/Xml.h"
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
    std::string name = base;
    for (int number = 1; ExistsNickName(name) >= 0; ++number) name = base + " (" + std::to_string(number) + ")";
    TSite &site = Sites.emplace_back();
    site.NickName = name;
    return site;
  }

protected:
  bool LoadFrom(const std::string &path, const char *rootName) {
    Sites.clear();
    const bool isWhole = TXmlClassManager::Load(path, *this, rootName);
    stored_ = Sites;
    return isWhole;
  }
  void SaveTo(const std::string &path, const char *rootName) {
    const TFolderLock lock(FolderOf(path));
    if (FileExists(path)) {
      std::vector<TSite> own = std::exchange(Sites, {});
      TXmlClassManager::Load(path, *this, rootName);
      Sites = JoinItems(
          stored_, own, Sites, [](const TSite &site) { return site.NickName; }, IsSameXml<TSite>);
    }
    TXmlClassManager::Save(path, *this, rootName);
    stored_ = Sites;
  }

private:
  std::vector<TSite> stored_; // as the file was last seen
};
