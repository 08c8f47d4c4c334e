// A list of servers that people keep by names of their own, such as mail accounts or FTP sites, in an XML file.
//
//   class TPOPSites : public TSiteList<TPOPSite> { ... };
#pragma once
#include "shared/SharedItems.h"
#include "shared/Strings.h"
#include "shared/Xml.h"
#include <string>
#include <utility>
#include <vector>

template <class TSite> class TSiteList : public TXmlDomObject, public TSharedItems<TSite> {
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
    const std::string name = FreeName(base, Sites);
    TSite &site = Sites.emplace_back();
    site.NickName = name;
    return site;
  }

protected:
  bool LoadFrom(const std::string &path, const char *rootName) {
    rootName_ = rootName;
    return this->Open(path);
  }
  void SaveTo(const std::string &path, const char *rootName, TAsk *ask) {
    rootName_ = rootName;
    this->Store(path, ask);
  }

private:
  std::vector<TSite> &Own() override { return Sites; }
  bool Read(const std::string &path, std::vector<TSite> &sites) override {
    std::vector<TSite> own = std::exchange(Sites, {});
    const bool isWhole = TXmlClassManager::Load(path, *this, rootName_);
    sites = std::exchange(Sites, std::move(own));
    return isWhole;
  }
  void Write(const std::string &path) override { TXmlClassManager::Save(path, *this, rootName_); }
  std::string KeyOf(const TSite &site) const override { return site.NickName; }
  bool IsSame(const TSite &one, const TSite &other) const override { return IsSameXml(one, other); }
  void SetFreeKey(TSite &site, const std::vector<TSite> &taken) const override {
    site.NickName = FreeName(site.NickName, taken);
  }
  static std::string FreeName(const std::string &base, const std::vector<TSite> &taken) {
    std::string name = base;
    const auto isTaken = [&](const TSite &site) { return EqualNoCase(site.NickName, name); };
    for (int number = 1; std::ranges::any_of(taken, isTaken); ++number)
      name = base + " (" + std::to_string(number) + ")";
    return name;
  }

  const char *rootName_ = "";
};
