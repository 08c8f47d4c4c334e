#include "campaign/PageImport.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/ForeignFiles.h"
#include "message/HtmlReferences.h"
#include "message/PhysicalUrl.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Folders.h"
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

/// A style sheet inside the page, with addresses that hold there. Nothing in it can end the element.
std::string StyleElement(std::string_view sheet, std::string_view media, const std::string &address) {
  const auto path = PathOfReference(address);
  const std::string base = path ? FileUrl(FolderOf(*path)) : address;
  const std::string start = media.empty() ? "<style>" : "<style media=\"" + AddressInHtml(media, true) + "\">";
  return ChangeAddressesOf(start + Replace(DecodeMixed(sheet), "</", "<\\/") + "</style>",
                           [&](std::string_view reference, AddressPlace place) {
                             return std::optional(AddressAt(place, PhysicalUrl(reference, base), true));
                           });
}

/// Mail programs read no style sheets but those inside the message.
std::string WithStylesInside(std::string_view html, const TDownload &download, const std::string &filesFrom) {
  return THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    if (!item.Opens(HtmlTag::LINK) || !EqualNoCase(TrimView(item.StringbyName("rel")), "stylesheet")) return;
    const std::string address(item.StringbyName("href"));
    const auto file = PathOfReference(address);
    std::optional<std::string> sheet;
    if (file && ExtensionOf(*file) == "css") {
      if (const std::string own = ForeignFile(filesFrom, *file, CampaignPart::Included); !own.empty())
        sheet = ReadFile(own);
    }
    if (!file && IsExternal(address) && download) sheet = download(address);
    // Anything else is the page by which a server says that there is none, or one that nobody else should read.
    if (sheet && IsStyleSheetContent(*sheet)) item.Replace(StyleElement(*sheet, item.StringbyName("media"), address));
  });
}

std::string WithoutLocalFiles(std::string_view html) {
  return ChangeAddressesOf(html, [](std::string_view address, AddressPlace) -> std::optional<std::string> {
    if (KindOfReference(address) != ReferenceKind::LocalFile) return {};
    return "about:blank"; // not nothing: in a style a quote behind it would begin another address
  });
}

/// The home folder and those in it: "Downloads", "Documents" ... What lies there together does so by chance.
bool IsGatheringFolder(const std::string &folder) {
  const std::string home = GetSysFolder(ShellFolder::Home);
  return folder == home || FolderOf(folder.substr(0, folder.size() - 1)) == home ||
         folder == GetSysFolder(ShellFolder::Documents) || folder == GetSysFolder(ShellFolder::Pictures);
}

/// What the page shows of a folder in which it lies among other things. Browsers save its own in "<its name>_files/".
std::vector<std::string> FilesBesideByChance(std::string_view html, const std::string &page) {
  const std::string folder = FolderOf(page), own = folder + ExtractFilenameNoExt(page);
  std::vector<std::string> files;
  if (!IsGatheringFolder(folder)) return files;
  ChangeAddressesOf(html, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
    const auto path = PathOfReference(address);
    if (!path || IsLink(place)) return {};
    const std::string file = ForeignFile(folder, *path, CampaignPart::Included);
    const bool isOwn = file.starts_with(own) && file.find('/', own.size()) != file.npos;
    if (!file.empty() && !isOwn && std::ranges::find(files, file) == files.end()) files.push_back(file);
    return {};
  });
  return files;
}

/// None when the person leaves the import.
std::optional<bool> MayTake(const std::vector<std::string> &files, TAsk &ask) {
  if (files.empty()) return true;
  const TAct act = AskAct(ask, {.text = LocFormat("qsPageShowsFiles", NamesOfFiles(files)),
                                .caption = Loc("qsImportHtmlCaption"),
                                .acts = {"qsImportWithoutFiles", "qsImportTakeFiles"}}); // Enter takes none
  return act ? std::optional(act == "qsImportTakeFiles") : std::nullopt;
}

/// `refused`: the person wants to keep these for himself.
std::string WithFilesInCampaign(std::string_view html, const std::string &campaignFolder, const std::string &filesFrom,
                                const std::vector<std::string> &refused, std::vector<std::string> &leftOut) {
  return ChangeAddressesOf(html, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
    const auto file = PathOfReference(address);
    if (!file || !FileExists(*file) || IsLink(place)) return {};
    const std::string own = ForeignFile(filesFrom, *file, CampaignPart::Included);
    if (std::ranges::find(refused, own) != refused.end()) return "about:blank";
    if (!own.empty()) return FileUrl(CopyFile2Campaign(campaignFolder, CampaignPart::Included, own));
    if (std::ranges::find(leftOut, *file) == leftOut.end()) leftOut.push_back(*file);
    return "about:blank";
  });
}

/// A folder's address ends with "/", else the references of its page would be taken for those of the folder above.
bool MayBeFolder(std::string_view url) {
  static constexpr std::string_view pages[] = {"js", "css", "htm", "html", "asp", "php", "cfm", "aspx"};
  return url.find('?') == std::string_view::npos && !url.ends_with('/') &&
         std::find(std::begin(pages), std::end(pages), UrlToExt(url)) == std::end(pages);
}

} // namespace

bool GetHtmlMessage(TMessageContent &content, std::string_view url, const TDownload &download, TAsk &ask,
                    const std::string &filesFrom, const std::function<bool()> &agrees) {
  if (const auto file = PathOfReference(url)) {
    const auto bytes = ReadFileIfExists(FindWhateverCase(*file));
    return bytes && ImportPage(content, FileUrl(*file), *bytes, ask, download, filesFrom, agrees);
  }
  std::string address = IsExternal(url) ? std::string(url) : "http://" + std::string(url);
  if (MayBeFolder(address))
    if (const auto bytes = download(address + "/"))
      return ImportPage(content, address + "/", *bytes, ask, download, "", agrees);
  const auto bytes = download(address);
  return bytes && ImportPage(content, address, *bytes, ask, download, "", agrees);
}

bool ImportPage(TMessageContent &content, const std::string &url, std::string_view bytes, TAsk &ask,
                const TDownload &download, const std::string &filesFrom, const std::function<bool()> &agrees) {
  if (HasFrames(bytes)) {
    ask.Ask({.text = Loc("qsImportformUrlFrameSetError"),
             .caption = Loc("qsImportHtmlCaption"),
             .picture = Picture::Stopped});
    return false;
  }
  const auto html = StreamConvertCodePageToUnicode(bytes, true, ask);
  if (!html || (agrees && !agrees())) return false;

  // Looked at in the form in which it will be committed, so that nothing shows up later that wasn't there.
  TMessageContent page = content;
  page.OnChange = nullptr;
  page.SetSourceUrl(url);
  page.SetSource(*html);
  const auto path = PathOfReference(url);
  const std::string from = path && filesFrom.empty() ? FolderOf(*path) : filesFrom;
  std::vector<std::string> leftOut, refused;
  std::string source;
  if (path) {
    source = WithStylesInside(page.GetSource(), download, from);
    if (filesFrom.empty()) refused = FilesBesideByChance(source, *path);
    const std::optional<bool> takesThem = MayTake(refused, ask);
    if (!takesThem) return false;
    if (*takesThem) refused.clear();
    source = WithFilesInCampaign(source, content.CampaignFolder, from, refused, leftOut);
  } else {
    source = WithoutLocalFiles(WithStylesInside(WithoutLocalFiles(page.GetSource()), download, ""));
  }
  content.SetSourceUrl(url);
  content.SetSource(source);
  TellLeftOut(ask, leftOut);
  return true;
}
