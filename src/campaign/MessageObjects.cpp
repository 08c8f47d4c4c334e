#include "campaign/MessageObjects.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "message/MergeFields.h"
#include "message/ObjectCache.h"
#include "message/PhysicalUrl.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>

namespace {

bool IsOneOf(std::string_view extension, std::initializer_list<std::string_view> extensions) {
  return std::find(extensions.begin(), extensions.end(), extension) != extensions.end();
}

} // namespace

TMessageObject::TPreview TMessageObject::Preview() const {
  if (!Bytes) return None;
  const std::string extension = UrlToExt(Address);
  if (IsOneOf(extension, {"jpg", "jpeg", "gif", "png", "bmp"})) return Picture;
  return IsOneOf(extension, {"js", "css", "htm", "html", "asp", "php", ""}) ? Text : None;
}

std::vector<TMessageObject> MessageObjects(const TMessageContent &content) {
  TObjectCache cache(content.CampaignFolder);
  cache.ReadNames();
  std::vector<TMessageObject> objects;
  for (const std::string &address : content.ObjList()) {
    TMessageObject object;
    object.Address = address;
    object.IsEmbedded = content.EmbedList().contains(address);
    object.IsOutside = IsExternal(address);
    object.CanSwitch = object.IsOutside && FieldsOf(address).empty();
    if (const auto path = PathOfReference(address)) {
      object.Name = FileNameOf(*path);
      object.File = *path;
      if (!BeginsNoCase(*path, content.CampaignFolder + CampaignFolder::Included)) object.Place = FolderOf(*path);
    } else {
      object.Name = ExternalFileName(address);
      object.Place = ExternalFilePath(address);
      object.File = cache.FileOf(address);
    }
    if (FileExists(object.File)) object.Bytes = FileSize(object.File);
    objects.push_back(std::move(object));
  }
  return objects;
}
