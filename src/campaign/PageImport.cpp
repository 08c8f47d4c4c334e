#include "campaign/PageImport.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "message/HtmlReferences.h"
#include "message/PhysicalUrl.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/TextImport.h"
#include "shared/Urls.h"
#include <algorithm>

namespace {

bool HasFrames(std::string_view html) {
  bool found = false;
  THTMLPARSER::Parse(html, [&](const THTMLITEM &item) { found |= item.Opens(HtmlTag::FRAMESET); });
  return found;
}

std::string WithoutLocalFiles(std::string_view html) {
  return ChangeAddressesOf(html, [](std::string_view address, AddressPlace) -> std::optional<std::string> {
    if (KindOfReference(address) != ReferenceKind::LocalFile) return {};
    return "about:blank"; // not nothing: in a style a quote behind it would begin another address
  });
}

std::string WithFilesInCampaign(std::string_view html, const std::string &campaignFolder) {
  return ChangeAddressesOf(html, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
    const auto file = PathOfReference(address);
    if (!file || !FileExists(*file) || IsLink(place)) return {};
    return FileUrl(CopyFile2Campaign(campaignFolder, CampaignPart::Included, *file));
  });
}

/// A folder's address ends with "/", else the references of its page would be taken for those of the folder above.
bool MayBeFolder(std::string_view url) {
  static constexpr std::string_view pages[] = {"js", "css", "htm", "html", "asp", "php", "cfm", "aspx"};
  return url.find('?') == std::string_view::npos && !url.ends_with('/') &&
         std::find(std::begin(pages), std::end(pages), UrlToExt(url)) == std::end(pages);
}

} // namespace

bool GetHtmlMessage(TMessageContent &content, std::string_view url, const TDownload &download, TAsk &ask) {
  if (const auto file = PathOfReference(url)) {
    const auto bytes = ReadFileIfExists(FindWhateverCase(*file));
    return bytes && ImportPage(content, FileUrl(*file), *bytes, ask);
  }
  std::string address = IsExternal(url) ? std::string(url) : "http://" + std::string(url);
  if (MayBeFolder(address))
    if (const auto bytes = download(address + "/")) return ImportPage(content, address + "/", *bytes, ask);
  const auto bytes = download(address);
  return bytes && ImportPage(content, address, *bytes, ask);
}

bool ImportPage(TMessageContent &content, const std::string &url, std::string_view bytes, TAsk &ask) {
  if (HasFrames(bytes)) {
    ask.Ask({.text = Loc("qsImportformUrlFrameSetError"),
             .caption = Loc("qsImportHtmlCaption"),
             .picture = Picture::Stopped});
    return false;
  }
  const auto html = StreamConvertCodePageToUnicode(bytes, true, ask);
  if (!html) return false;

  // Looked at in the form in which it will be committed, so that nothing shows up later that wasn't there.
  TMessageContent page = content;
  page.OnChange = nullptr;
  page.SetSourceUrl(url);
  page.SetSource(*html);
  const bool fromDisk = PathOfReference(url).has_value();
  const std::string source =
      fromDisk ? WithFilesInCampaign(page.GetSource(), content.CampaignFolder) : WithoutLocalFiles(page.GetSource());
  content.SetSourceUrl(url);
  content.SetSource(source);
  return true;
}
