#include "publishing/PublishedObjects.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/MessageObjects.h"
#include "engine/blocks/Md5.h"
#include "message/ObjectCache.h"
#include "publishing/RemoteNames.h"
#include "publishing/SiteUploads.h"
#include "session/WebCopyLink.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <filesystem>

namespace {

/// The names that the message already uses in a folder of a site: an object must not take the place of another.
TRemoteNames TakenIn(const TMessageContent &content, const std::string &folder) {
  TRemoteNames names;
  for (const std::string &address : content.ObjList())
    if (BeginsNoCase(address, folder)) names.Take(WebString(address.substr(folder.size())));
  return names;
}

/// A message from elsewhere may name any file of this machine, and the campaign's list of recipients. Links on the disk
/// are followed.
bool IsPicture(const std::string &file, const std::string &campaignFolder) {
  const auto real = [](const std::string &path) { return std::filesystem::weakly_canonical(path).string(); };
  return IsInside(real(file), real(campaignFolder + CampaignFolder::Included)) ||
         IsInside(real(file), real(campaignFolder + CampaignFolder::Cache));
}

/// Mails that were sent show what lies on the site: another picture must not take its place there. The same one may. Nobody
/// knows which mails do: copies of the campaign show it too.
std::string NameOnSite(const std::string &name, const std::string &content) {
  const std::string safe = SafeRemoteName(name, content);
  const std::string stem = ExtractFilenameNoExt(safe);
  return stem + "_" + Replace(StringToMD5(content), "/", "-").substr(0, 8) + safe.substr(stem.size());
}

struct TPublishing {
  std::string address, name;
  TSiteFile file;
};

void Replace(TSession &session, const TPublishing &object) {
  TCampaign &campaign = session.Campaign;
  TObjectCache(campaign.Folder).Put(object.file.WebAddress, ReadFile(object.file.LocalFile));
  campaign.ReplaceEverywhere(object.address, object.file.WebAddress);
  campaign.Content.SetEmbedded(object.file.WebAddress, false);
}

} // namespace

TPublishedObjects PublishObjects(TSession &session, const TUploadFtpSite &site,
                                 const std::vector<std::string> &addresses) {
  const TMessageContent &content = session.Campaign.Content;
  // A campaign from elsewhere may bear any id: it must lead to no other folder of the site.
  const std::string subFolder = AsFolderName(session.Campaign.Preferences.CampaignId);
  const std::string target = WebAddressOf(site) + (subFolder.empty() ? "" : AddEndSlash(subFolder));
  TRemoteNames taken = TakenIn(content, target);
  TPublishedObjects result;
  std::vector<TPublishing> objects;
  for (const TMessageObject &object : MessageObjects(content)) {
    const bool isThere = !target.empty() && BeginsNoCase(object.Address, target);
    if (isThere || std::find(addresses.begin(), addresses.end(), object.Address) == addresses.end()) continue;
    const std::string name = WebString(object.IsOutside ? UrlToFilename(object.Address) : object.Name);
    if (!object.Bytes || !IsPicture(object.File, session.Campaign.Folder)) {
      result.Failed.emplace_back(name, Loc("qsObjectNotHere"));
      continue;
    }
    try {
      const std::string content = ReadFile(object.File);
      if (!MayLieOnSite(name, content)) result.Failed.emplace_back(name, Loc("qsObjectIsNoPicture"));
      else objects.push_back({object.Address, name, {object.File, taken.Take(NameOnSite(name, content))}});
    } catch (const EFileError &error) {
      result.Failed.emplace_back(name, error.what());
    }
  }
  if (objects.empty()) return result;

  std::vector<TSiteFile> files;
  for (const TPublishing &object : objects) files.push_back(object.file);
  result.GaveUp = !UploadFilesToFtp(session, site, subFolder, files);
  for (size_t i = 0; i < objects.size(); ++i) {
    objects[i].file = files[i];
    if (!files[i].WebAddress.empty()) {
      Replace(session, objects[i]);
      ++result.Published;
    } else if (!files[i].Error.empty()) {
      result.Failed.emplace_back(objects[i].name, files[i].Error);
    }
  }
  session.MessageBuilds.BuildMessage(true);
  return result;
}
