/*
 * Stores an edited list of FTP sites and carries the new names into the web copies. Where a site
 * leads elsewhere now and another company's copy lies on it, StoreChangedSites splits it in two:
 * the former site and the changed one. From then on two name lists are kept, one for the copies of
 * others and one for the rest. Sites are saved before the copies that name them.
 */
#include "session/ChangedSites.h"
#include "session/Senders.h"
#include "session/Session.h"
#include "session/WebCopies.h"
#include "shared/Strings.h"
#include <algorithm>
#include <set>

std::string NameNow(const TSiteNames &renamed, std::string_view name) {
  const auto found = std::ranges::find_if(renamed, [&](const auto &both) { return EqualNoCase(both.first, name); });
  return found == renamed.end() ? std::string(name) : found->second;
}

/// Who is asked for his login each time says there whose it is.
static bool LeadsElsewhere(const TUploadFtpSite &site, const TUploadFtpSite &former) {
  const bool isOtherLogin = site.UserName != former.UserName && !site.NeedsLogin() && !former.NeedsLogin();
  return !site.IsSamePlace(former) || isOtherLogin;
}

static std::string Add(TUploadSites &sites, const TUploadFtpSite &site) {
  TUploadFtpSite &added = sites.TSiteList::AddSite(site.NickName);
  const std::string name = added.NickName;
  // AddSite may have settled on another name than the one asked for; the assignment overwrites it,
  // so it is put back afterwards.
  added = site;
  return added.NickName = name;
}

TSiteNames StoreChangedSites(TSession &session, TUploadSites sites, TSiteNames renamed) {
  session.WebCopies.TakeOthers();
  const std::vector<TWebCopyInfos> copies = session.WebCopies.Items();
  const std::set<std::string> ofOthers =
      TSenders(session).WebCopiesOfOthers(session.Campaign.Content.HeaderInfos.FromMail);
  TSiteNames namesOfOthers = renamed;
  for (const TUploadFtpSite &former : session.UploadSites.Sites) {
    const auto isThere = [&](const TWebCopyInfos &copy) {
      return EqualNoCase(copy.FTPNickName, former.NickName) && ofOthers.contains(copy.ID);
    };
    const int index = sites.ExistsNickName(NameNow(renamed, former.NickName));
    if (index < 0 || std::ranges::none_of(copies, isThere)) continue;
    // A copy, since the erase and the additions below move the elements.
    const TUploadFtpSite changed = sites.Sites[static_cast<size_t>(index)];
    if (!LeadsElsewhere(changed, former)) continue;
    // Taken out first to free its name; then the former site is added before the changed one and
    // has the first claim to a name.
    sites.Sites.erase(sites.Sites.begin() + index);
    const std::string kept = Add(sites, former), own = Add(sites, changed);
    for (TSiteNames *names : {&renamed, &namesOfOthers})
      for (auto &[before, now] : *names)
        if (EqualNoCase(now, changed.NickName)) now = own;
    // NameNow takes the first match, so a pair at the front wins over an older one for the same
    // site. If "Web" is split into "Web" and "Web2", copies of others stay with "Web" and the rest
    // go to "Web2".
    namesOfOthers.insert(namesOfOthers.begin(), {former.NickName, kept});
    renamed.insert(renamed.begin(), {former.NickName, own});
  }
  sites.Save(session.Folders.ApplicationData(), &session.Ask);
  // Reached only when Save hasn't thrown; until then the session holds the former sites.
  session.UploadSites = std::move(sites);
  if (renamed.empty()) return renamed;
  for (TWebCopyInfos copy : copies) {
    copy.FTPNickName = NameNow(ofOthers.contains(copy.ID) ? namesOfOthers : renamed, copy.FTPNickName);
    session.WebCopies.Replace(copy);
  }
  session.WebCopies.Save(session.Folders.ApplicationData());
  return renamed;
}
