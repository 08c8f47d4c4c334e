/*
 * Turns what was typed as a picture's source into the path of a file: a local one, the copy that
 * the campaign has, or one fetched now. The members hold the address and the callback of the
 * latest request, and each new request replaces them. When a fetched answer belongs to a former
 * address, the search starts again for the latest one.
 */
#include "composition/PictureSource.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "composition/pictures/PicturesFX.h"
#include "message/PhysicalUrl.h"
#include "message/PictureFormats.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

void TPictureSource::Find(const std::string &source, std::function<void(const std::string &file)> then) {
  // Worked out before wanted_ is assigned, as the source may be wanted_ itself when the search
  // starts again.
  const std::string address = AddressOfSource(source);
  wanted_ = address;
  then_ = std::move(then);
  if (const auto path = PathOfReference(address)) {
    const std::string file = FindWhateverCase(*path);
    return then_(FileExists(file) ? file : "");
  }
  // Anything that is neither a path nor an address of a known kind ends here, without a download.
  if (!IsExternal(address) || !IsValidExternalUrl(address)) return then_("");
  if (const std::string copy = session_.Campaign.Content.CacheFile(address); FileExists(copy)) return then_(copy);
  download_.InitGet(address, [this, folder = session_.Campaign.Folder](const TGetUrl &fetched) {
    // The folder was copied when the download began. If another campaign is open by now, nothing
    // is stored and nobody is called.
    if (folder != session_.Campaign.Folder) return;
    std::string file;
    try {
      // The content is looked at too, as a server may answer with a page instead of a picture.
      if (!IsStatusError(fetched.Status) && IsPictureContent(fetched.Content))
        file = CopyFile2Campaign(folder, fetched.Url, fetched.Content);
    } catch (const EFileError &) {
      // As if it couldn't be fetched.
    }
    // Something else may have been typed meanwhile, which has had to wait.
    if (fetched.Url == wanted_) then_(file);
    else Find(wanted_, std::move(then_));
  });
}

bool IsValidExternalUrl(std::string_view address) {
  return BeginsNoCase(address, "http:") || BeginsNoCase(address, "https:") || BeginsNoCase(address, "ftp:") ||
         BeginsNoCase(address, "file:");
}

std::string ShownSource(const std::string &address) {
  const auto path = PathOfReference(address);
  return path ? *path : address;
}

std::string AddressOfSource(const std::string &source) {
  const std::string trimmed = Trim(source);
  // One slash begins a path, but two begin an address without its scheme, which stays as it is.
  return trimmed.starts_with('/') && !trimmed.starts_with("//") ? FileUrl(trimmed) : trimmed;
}
