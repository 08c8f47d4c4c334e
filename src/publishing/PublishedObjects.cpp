#include "publishing/PublishedObjects.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/MessageObjects.h"
#include "editor/PastedHtml.h"
#include "message/ObjectCache.h"
#include "publishing/SiteUploads.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <set>

namespace {

constexpr std::string_view PictureNames[] = {"png", "jpg", "jpeg", "gif", "bmp", "webp"};
/// What servers hand out as it is.
constexpr std::string_view PlainNames[] = {"css", "js",  "htm",  "html", "txt",  "svg",   "ico", "mp3",
                                           "wav", "mid", "midi", "ttf",  "woff", "woff2", "otf", "swf"};

template <class TNames> bool IsOneOf(std::string_view extension, const TNames &names) {
  return std::find(std::begin(names), std::end(names), extension) != std::end(names);
}

/// The names that the message already uses in a folder of a site, in lower case: an object must not take the place of
/// another.
class TTakenNames {
public:
  TTakenNames(const TMessageContent &content, const std::string &folder) {
    for (const std::string &address : content.ObjList())
      if (BeginsNoCase(address, folder)) names_.insert(LowerText(WebString(address.substr(folder.size()))));
  }
  /// "a.png", "a_1.png" ...
  std::string Take(const std::string &name) {
    const std::string stem = ExtractFilenameNoExt(name), extension = name.substr(stem.size());
    std::string free = name;
    for (int number = 1; !names_.insert(LowerText(free)).second; ++number)
      free = stem + "_" + std::to_string(number) + extension;
    return free;
  }

private:
  std::set<std::string> names_;
};

struct TPublishing {
  std::string address;
  TSiteFile file;
};

void Replace(TSession &session, const TPublishing &object) {
  TCampaign &campaign = session.Campaign;
  TObjectCache(campaign.Folder).Put(object.file.WebAddress, ReadFile(object.file.LocalFile));
  campaign.ReplaceEverywhere(object.address, object.file.WebAddress);
  campaign.Content.SetEmbedded(object.file.WebAddress, false);
}

} // namespace

std::string SafeRemoteName(std::string_view name, std::string_view content) {
  std::string safe = GetFileName(TrimCtrlChars(name)), extension = ExtensionOf(safe);
  const std::string kind = PictureExtension(content);
  const bool fits = kind.empty() ? IsOneOf(extension, PlainNames) : IsOneOf(extension, PictureNames);
  // Some servers look at each part between dots.
  std::string stem = fits ? ExtractFilenameNoExt(safe) : safe;
  if (!fits) extension = kind;
  std::replace(stem.begin(), stem.end(), '.', '_');
  if (Trim(stem).empty()) stem = "object";
  return extension.empty() ? stem : stem + "." + extension;
}

TPublishedObjects PublishObjects(TSession &session, const TUploadFtpSite &site,
                                 const std::vector<std::string> &addresses) {
  const TMessageContent &content = session.Campaign.Content;
  const std::string subFolder = session.Campaign.Preferences.CampaignId;
  const std::string target = site.HostWebFolder + (subFolder.empty() ? "" : AddEndSlash(subFolder));
  TTakenNames taken(content, target);
  TPublishedObjects result;
  std::vector<TPublishing> objects;
  for (const TMessageObject &object : MessageObjects(content)) {
    const bool isThere = !target.empty() && BeginsNoCase(object.Address, target);
    if (isThere || std::find(addresses.begin(), addresses.end(), object.Address) == addresses.end()) continue;
    const std::string name = WebString(object.IsOutside ? UrlToFilename(object.Address) : object.Name);
    // A message from elsewhere may name any file of this machine.
    if (!object.Bytes || !IsInside(object.File, session.Campaign.Folder)) {
      result.Failed.emplace_back(name, Loc("qsObjectNotHere"));
      continue;
    }
    try {
      objects.push_back({object.Address, {object.File, taken.Take(SafeRemoteName(name, ReadFile(object.File)))}});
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
      result.Failed.emplace_back(files[i].RemoteName, files[i].Error);
    }
  }
  session.MessageBuilds.BuildMessage(true);
  return result;
}
