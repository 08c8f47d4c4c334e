#include "campaign/PageImport.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/ForeignFiles.h"
#include "message/CellNotes.h"
#include "message/HtmlReferences.h"
#include "message/HtmlTokens.h"
#include "message/PageForAll.h"
#include "message/PhysicalUrl.h"
#include "message/UnseenByStyles.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/TextImport.h"
#include "shared/Urls.h"
#include <algorithm>
#include <filesystem>
#include <map>
#include <set>

namespace {

/// Catalogues and logs, taken by mistake: the program would work over them for minutes, and no mail program shows them.
bool IsTooLong(std::string_view html) {
  constexpr size_t largest = 10 << 20;
  constexpr std::ptrdiff_t mostTags = 200'000;
  return html.size() > largest || std::ranges::count(html, '<') > mostTags;
}

/// By its first lines. Web archives begin like that, too.
bool IsMail(std::string_view text) {
  bool hasField = false;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    const bool goesOn = hasField ? line.starts_with(' ') || line.starts_with('\t') : line.starts_with("From ");
    if (goesOn) continue;
    const std::string_view name = line.substr(0, line.find(':'));
    const bool isField = !name.empty() && name.size() < line.size() &&
                         std::ranges::all_of(name, [](char c) { return c > ' ' && c != '<'; });
    if (!isField || hasField) return isField;
    hasField = true;
  }
  return false;
}

/// Else people would get the bytes of another file to read.
bool IsPage(std::string_view bytes) {
  const bool isUtf16 = bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF");
  return isUtf16 || (bytes.find('<') != bytes.npos && bytes.find('\0') == bytes.npos && !IsMail(bytes));
}

/// Word saves each picture twice, as a shape for old Outlooks and as others see it, and the two come apart when people edit the
/// page. All mail programs show the second one.
std::string WithPlainPictures(std::string_view html) {
  constexpr std::string_view shape = "<!--[if gte vml 1]>", endOfShape = "<![endif]-->", picture = "<![if !vml]>",
                             endOfPicture = "<![endif]>";
  std::string plain;
  for (size_t at; (at = PosFromNoCase(shape, html)) != html.npos;) {
    const size_t end = PosFromNoCase(endOfShape, html, at);
    if (end == html.npos) break;
    std::string_view rest = html.substr(end + endOfShape.size());
    plain += html.substr(0, at);
    const size_t blanks = std::min(rest.find_first_not_of(" \t\r\n"), rest.size());
    const bool hasPicture = BeginsNoCase(rest.substr(blanks), picture);
    const size_t close = hasPicture ? PosFromNoCase(endOfPicture, rest) : rest.npos;
    if (hasPicture && close == rest.npos) return plain.append(html.substr(at)); // none of the others has an end
    if (close == rest.npos) {
      plain += html.substr(at, html.size() - rest.size() - at);
    } else {
      plain += rest.substr(blanks + picture.size(), close - blanks - picture.size());
      rest.remove_prefix(close + endOfPicture.size());
    }
    html = rest;
  }
  return plain.append(html);
}

bool HasFrames(std::string_view html) {
  bool found = false;
  THTMLPARSER::Parse(html, [&](const THTMLITEM &item) { found |= item.Opens(HtmlTag::FRAMESET); });
  return found;
}

/// A style sheet inside the page, with addresses that hold there. Nothing in it can end the element.
std::string StyleElement(std::string_view sheet, std::string_view media, const std::string &address,
                         const std::string &pageFolder) {
  const auto path = PathOfReference(address);
  const std::string base = path ? FileUrl(FolderOf(*path)) : address;
  const std::string start = media.empty() ? "<style>" : "<style media=\"" + AddressInHtml(media, true) + "\">";
  return ChangeAddressesOf(
      start + Replace(DecodeMixed(sheet), "</", "<\\/") + "</style>",
      [&](std::string_view reference, AddressPlace place) {
        std::string there = PhysicalUrl(reference, base);
        // The page, which looks from its own folder, names a missing one where it belongs.
        if (path && KindOfReference(there) == ReferenceKind::SitePath && !there.starts_with('/'))
          there =
              std::filesystem::path(base + there).lexically_normal().lexically_relative(FileUrl(pageFolder)).string();
        return std::optional(AddressAt(place, there, true));
      });
}

/// Mail programs read no style sheets but those inside the message.
std::string WithStylesInside(std::string_view html, const TDownload &download, const std::string &filesFrom,
                             const std::string &pageFolder) {
  constexpr size_t mostSheets = 50; // a stranger's page may name any number, and one again and again
  size_t room = 10 << 20;           // bytes
  std::set<std::string> known;
  return THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    if (!item.Opens(HtmlTag::LINK) || !EqualNoCase(TrimView(item.StringbyName("rel")), "stylesheet")) return;
    const std::string address(item.StringbyName("href"));
    if (!known.insert(address).second) return item.Replace("");
    if (known.size() > mostSheets) return;
    const auto file = PathOfReference(address);
    std::optional<std::string> sheet;
    if (file && ExtensionOf(*file) == "css") {
      if (const std::string own = ForeignFile(filesFrom, *file, CampaignPart::Included); !own.empty())
        sheet = ReadFile(own);
    }
    if (!file && IsExternal(address) && download) sheet = download(address);
    // Anything else is the page by which a server says that there is none, or one that nobody else should read.
    if (!sheet || !IsStyleSheetContent(*sheet) || sheet->size() > room) return;
    room -= sheet->size();
    item.Replace(StyleElement(*sheet, item.StringbyName("media"), address, pageFolder));
  });
}

std::string WithoutLocalFiles(std::string_view html) {
  return ChangeAddressesOf(html, [](std::string_view address, AddressPlace) -> std::optional<std::string> {
    if (KindOfReference(address) != ReferenceKind::LocalFile) return {};
    return "about:blank"; // not nothing: in a style a quote behind it would begin another address
  });
}

/// Where things lie together by chance: the home folder, those in it, and any other that holds more than the page shows
/// and what pages are made of. Messengers save what comes among private photos.
bool IsGatheringFolder(const std::string &folder, const std::set<std::string> &shown) {
  const std::string home = GetSysFolder(ShellFolder::Home);
  if (folder == home || FolderAbove(folder) == home || folder == GetSysFolder(ShellFolder::Documents) ||
      folder == GetSysFolder(ShellFolder::Pictures))
    return true;
  constexpr int mostOfAPage = 2000;
  int seen = 0;
  std::error_code error;
  const std::filesystem::path real = std::filesystem::canonical(folder, error); // as `shown` names its files
  for (std::filesystem::recursive_directory_iterator entry(real, error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string file = entry->path().string();
    if (++seen > mostOfAPage) return true;
    if (FileNameOf(file).starts_with('.')) entry.disable_recursion_pending();
    else if (!entry->is_directory(error) && !shown.contains(file) &&
             !IsOneOf(ExtensionOf(file),
                      {"htm", "html", "css", "js", "txt", "woff", "woff2", "ttf", "eot", "ini", "db"}))
      return true;
  }
  return bool(error);
}

/// Browsers save what a page shows in a folder named after it, in their language. A page that calls itself "Pic.html" has
/// none in "Pictures".
bool IsSavedWith(const std::string &page, const std::string &file) {
  const std::string begin = FolderOf(page) + ExtractFilenameNoExt(page);
  return std::ranges::any_of(
      std::initializer_list<std::string_view>{"_files/", "-files/", ".files/", "_fichiers/", "-Dateien/", "_archivos/"},
      [&](std::string_view end) { return file.starts_with(begin + std::string(end)); });
}

/// By what its own element says: in a few pixels or not at all.
bool IsHidden(const THTMLITEM &item) {
  return IsTinySize(TrimView(item.StringbyName("width"))) || IsTinySize(TrimView(item.StringbyName("height"))) ||
         IsUnseen(item.StringbyName("style"), true);
}

/// Browsers save these beside the page, too. No mail runs or shows them, so nobody misses them.
bool IsOfBrowsers(const std::string &file) {
  return IsOneOf(ExtensionOf(file), {"js", "mjs", "download", "htm", "html", "json", "webmanifest", "woff", "woff2"}) ||
         IsOneOf(FileNameOf(file), {"css", "css2"}); // of fonts
}

/// `refused`: the person wants to keep these for himself.
std::string WithFilesInCampaign(std::string_view html, const std::string &campaignFolder, const std::string &filesFrom,
                                const std::vector<std::string> &refused, std::vector<std::string> &leftOut) {
  const auto take = [&](const std::string &file) -> std::string {
    const std::string own = ForeignFile(filesFrom, file, CampaignPart::Included);
    if (std::ranges::find(refused, own) != refused.end()) return TMessageContent::AddressOfLost(FileNameOf(file));
    if (!own.empty()) return FileUrl(CopyFile2Campaign(campaignFolder, CampaignPart::Included, own));
    const bool isMissed = !IsOfBrowsers(file) || !IsInside(file, filesFrom);
    if (!isMissed) return "about:blank";
    if (std::ranges::find(leftOut, file) == leftOut.end()) leftOut.push_back(file);
    return TMessageContent::AddressOfLost(FileNameOf(file));
  };
  std::map<std::string, std::string> taken;
  return ChangeAddressesOf(html, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
    const auto file = PathOfReference(address);
    if (!file || !FileExists(*file) || IsLink(place)) return {};
    if (IsInside(*file, campaignFolder + CampaignFolder::Included)) return {};
    const auto [known, isNew] = taken.try_emplace(*file);
    if (isNew) known->second = take(*file);
    return known->second;
  });
}

/// Browsers save the picture that they show, and leave the addresses of its other sizes as they were. One that leads nowhere
/// would hide the picture.
std::string WithoutLostSizes(std::string_view html) {
  return THTMLPARSER::Rewrite(html, [](THTMLITEM &item) {
    const TTAGPARAM *sizes = item.Kind == HtmlItemKind::OpeningTag ? item.Find("srcset") : nullptr;
    if (!sizes || sizes->Value.empty()) return;
    bool isLost = false;
    ChangeAddressesOf("<img srcset=" + std::string(item.Source.substr(sizes->From, sizes->Length)) + ">",
                      [&](std::string_view address, AddressPlace) -> std::optional<std::string> {
                        const auto file = PathOfReference(address);
                        isLost |= file ? !FileExists(*file) : KindOfReference(address) == ReferenceKind::SitePath;
                        return {};
                      });
    if (isLost) item.ChangeParam(*sizes, "");
  });
}

/// Phones would cut wide pictures off. Within tables and flexible boxes the width of others hangs on theirs.
std::string WithFluidPictures(std::string_view html) {
  constexpr int64_t ofPhones = 320, flattest = 4; // a line may be one stretched dot
  constexpr int64_t small = 10 << 10;             // bytes
  if (PosFromNoCase("flex", html) != html.npos || PosFromNoCase("grid", html) != html.npos) return std::string(html);
  int tables = 0;
  return THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    if (item.Opens(HtmlTag::TABLE)) ++tables;
    else if (item.Closes(HtmlTag::TABLE)) tables -= tables > 0;
    if (tables > 0 || !item.Opens(HtmlTag::IMG)) return;
    const std::string_view style = TrimRightChars(TrimView(item.StringbyName("style")), ";");
    const std::string_view width = TrimView(item.StringbyName("width")), height = TrimView(item.StringbyName("height"));
    const int64_t pixels = converttoint(width), high = converttoint(height);
    const auto file = PathOfReference(item.StringbyName("src"));
    const bool isSmall = width.empty() ? !file || FileSize(*file) <= small : width.ends_with('%') || pixels <= ofPhones;
    if (isSmall || PosFromNoCase("width", style) != style.npos || PosFromNoCase("height", style) != style.npos ||
        (!height.empty() && (width.empty() || pixels > flattest * high)))
      return;
    const std::string fluid = std::string(style) + (style.empty() ? "" : ";") + "max-width:100%;height:auto";
    item.Find("style") ? item.ChangeParam("style", fluid) : item.AddParam("style", fluid);
  });
}

/// A folder's address ends with "/", else the references of its page would be taken for those of the folder above.
bool MayBeFolder(std::string_view url) {
  static constexpr std::string_view pages[] = {"js", "css", "htm", "html", "asp", "php", "cfm", "aspx"};
  return url.find('?') == std::string_view::npos && !url.ends_with('/') &&
         std::find(std::begin(pages), std::end(pages), UrlToExt(url)) == std::end(pages);
}

} // namespace

std::vector<std::string> FilesBesideByChance(std::string_view html, const std::string &page, std::string_view whole) {
  constexpr int64_t spacer = 1024; // bytes: nothing to hide
  std::error_code error;
  const std::string own = std::filesystem::canonical(page, error).string(), folder = FolderOf(page);
  std::vector<std::string> files;
  std::set<std::string> shown, hidden;
  std::map<std::string, std::string> known; // a page may show one picture again and again, which is read for it
  const auto fileOf = [&](const std::string &path) -> const std::string & {
    const auto [each, isNew] = known.try_emplace(path);
    if (isNew) each->second = ForeignFile(folder, path, CampaignPart::Included);
    return each->second;
  };
  const auto fileAt = [&](std::string_view address, AddressPlace place) {
    const auto path = PathOfReference(address);
    return path && !IsLink(place) ? fileOf(*path) : "";
  };
  THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    ChangeAddresses(item, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
      const std::string file = fileAt(address, place);
      if (file.empty()) return {};
      if (shown.insert(file).second && !IsSavedWith(own, file)) files.push_back(file);
      if (IsHidden(item) && FileSize(file) > spacer) hidden.insert(file);
      return {};
    });
  });
  if (!files.empty())
    ChangeAddressesOf(whole, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
      if (const std::string file = fileAt(address, place); !file.empty()) shown.insert(file);
      return {};
    });
  if (!files.empty() && !IsGatheringFolder(folder, shown))
    std::erase_if(files, [&](const std::string &file) { return !hidden.contains(file); });
  return files;
}

std::optional<bool> MayTakeFiles(const std::vector<std::string> &files, TAsk &ask) {
  if (files.empty()) return true;
  std::string names; // all of them: one may be hidden behind the others
  for (const std::string &file : files) names += (names.empty() ? "" : ", ") + ShownName(FileNameOf(file));
  const TAct act = AskAct(ask, {.text = LocFormat("qsPageShowsFiles", names),
                                .caption = Loc("qsImportHtmlCaption"),
                                .acts = {"qsImportWithoutFiles", "qsImportTakeFiles"}}); // Enter takes none
  return act ? std::optional(act == "qsImportTakeFiles") : std::nullopt;
}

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
  const char *const refusal = !IsPage(bytes)     ? "qsNoPage"
                              : IsTooLong(bytes) ? "qsPageTooLong"
                              : HasFrames(bytes) ? "qsImportformUrlFrameSetError"
                                                 : nullptr;
  if (refusal) {
    ask.Ask({.text = Loc(refusal), .caption = Loc("qsImportHtmlCaption"), .picture = Picture::Stopped});
    return false;
  }
  const auto html = StreamConvertCodePageToUnicode(bytes, true, ask);
  if (!html || (agrees && !agrees())) return false;

  // Looked at in the form in which it will be committed, so that nothing shows up later that wasn't there.
  TMessageContent page = content;
  page.OnChange = nullptr;
  page.SetSourceUrl(url);
  page.SetSource(WithPlainPictures(WithoutNotes(PageForAll(*html))));
  const auto path = PathOfReference(url);
  const std::string from = path && filesFrom.empty() ? FolderOf(*path) : filesFrom;
  std::vector<std::string> leftOut, refused;
  std::string source;
  if (path) {
    source = WithoutLostSizes(WithStylesInside(page.GetSource(), download, from, FolderOf(*path)));
    if (filesFrom.empty()) refused = FilesBesideByChance(source, *path);
    const std::optional<bool> takesThem = MayTakeFiles(refused, ask);
    if (!takesThem) return false;
    if (*takesThem) refused.clear();
    source = WithFilesInCampaign(source, content.CampaignFolder, from, refused, leftOut);
  } else {
    source = WithoutLocalFiles(WithStylesInside(WithoutLocalFiles(page.GetSource()), download, "", ""));
  }
  content.SetSourceUrl(path ? "" : url); // what comes to lie beside a page on the disk later isn't the campaign's
  content.SetSource(WithFluidPictures(source));
  std::vector<std::string> missing;
  for (const std::string &address : content.MissingObjects()) {
    if (IsExternal(address)) continue;
    const std::string name = HTTPDecode(address, true);
    const bool mayCome = !path || IsInside(MakeFilename(name, FolderOf(*path)), from);
    (mayCome ? missing : leftOut).push_back(name);
  }
  TellLeftOut(ask, leftOut);
  if (!missing.empty()) ask.Tell(LocFormat("qsPageLacksFiles", NamesInLine(missing)));
  return true;
}
