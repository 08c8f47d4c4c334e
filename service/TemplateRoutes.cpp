/*
 * Offers the mail templates on disk in two ways: to programs as a catalogue in XML with archives
 * to download, and to browsers as pages with pictures. Items are addressed by keys that KeyOf
 * derives from a secret and the names; Find turns a key back into an item by comparing it with
 * those of all categories and templates, so nothing about keys is stored. Folders are read again
 * for each request. Apart from that, News keeps a list of readers in a file, which Catalogue
 * consults to tell a program whether its user is on it.
 */
#include "service/TemplateRoutes.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "engine/blocks/Md5.h"
#include "message/MailDates.h"
#include "service/PageFrame.h"
#include "shared/Archive.h"
#include "shared/Charsets.h"
#include "shared/Dates.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include <algorithm>
#include <fmt/format.h>

namespace {

// Archive and News send this as plain text without setting an error status, so a caller has to
// look at the content.
constexpr std::string_view refused = "authentication failed";
// Part of file names: Catalogue reads the list that News writes, and the password of the list lies
// beside it under the same name.
constexpr const char *newsList = "Template news";

std::string LanguageOf(const httplib::Request &request) {
  return std::string(
      TPageTexts::LanguageOf(request.get_param_value("lng"), request.get_header_value("Accept-Language")));
}

// The extension serves as the type, so png gives image/png; only jpg differs from its registered
// name, image/jpeg.
std::string ContentType(const std::string &picture) {
  const std::string extension = ExtensionOf(picture);
  return "image/" + (extension == "jpg" ? std::string("jpeg") : extension);
}

/// With `name` on one of its pages, and its files: the program takes the first page that it finds.
std::string ZipOf(const std::string &folder, const std::string &name, const std::string &page) {
  // The chosen page comes first, under the template's name. An entry has either its content or, as
  // those below, the path of a file.
  std::vector<TArchiveEntry> entries{{name + ".html", {}, page}};
  for (const std::string &file : GetFiles(folder, "*.*", true)) {
    // Cutting off the folder leaves a relative name only when `folder` ends with a slash.
    const std::string inside = file.substr(folder.size());
    // Only pages at the top are left out, as they are the other versions of the chosen one:
    // index.htm is dropped, while parts/index.htm stays.
    const bool isPage = inside.find('/') == std::string::npos && ExtensionOf(inside).starts_with("htm");
    if (!isPage) entries.push_back({inside, {}, file});
  }
  const std::string archive = GetPrefixTempFileName("template");
  // The archive is built in a temporary file and returned from memory. Both ways out delete the
  // file, so that neither a download nor a failure leaves one behind.
  try {
    CompressStreams(archive, entries);
    std::string bytes = ReadFile(archive);
    DeleteFile(archive);
    return bytes;
  } catch (...) {
    DeleteFile(archive);
    throw;
  }
}

} // namespace

void TTemplateRoutes::AddTo(TWebServer &server) {
  // Takes methods with and without const alike. The handlers hold `this`, so this object must live
  // as long as the server may call them.
  const auto bind = [this](auto method) {
    return [this, method](const httplib::Request &request, httplib::Response &response) {
      (this->*method)(request, response);
    };
  };
  server.Route("POST", "/qv/templates", bind(&TTemplateRoutes::Catalogue));
  // The pattern admits just 32 digits with capital letters, the form in which KeyOf must deliver
  // its keys. Handlers get the key as matches[1].
  server.Route("POST", R"(/qv/templates/([0-9A-F]{32})\.zip)", bind(&TTemplateRoutes::Archive));
  server.Route("POST", "/qv/templates/news", bind(&TTemplateRoutes::News));
  server.Route("GET", "/pages/templates", bind(&TTemplateRoutes::Shop), RouteFor::Everybody);
  server.Route("GET", "/pages/templates/([0-9A-F]{32})", bind(&TTemplateRoutes::Details), RouteFor::Everybody);
  server.Route("GET", R"(/pages/templates/([0-9A-F]{32})\.png)", bind(&TTemplateRoutes::PictureFile),
               RouteFor::Everybody);
}

// The paths of the categories, each ending with a slash. With `own` only those in the assets
// folder count; otherwise those in the data folder are added.
std::vector<std::string> TTemplateRoutes::Categories(bool own) const {
  std::vector<std::string> bases{AssetsFolder() + "OnlineTemplates/"}, categories;
  if (!own) bases.push_back(settings_.Data + "Templates/");
  for (const std::string &base : bases) {
    if (!DirectoryExists(base)) continue;
    for (const TSubFolder &folder : GetFolders(base)) {
      if (folder.name.starts_with('.')) continue;
      // A category of the data folder takes the place of one with the same name, whatever the
      // case: with Spring in the assets and spring in the data, the list has one entry, at the
      // position of the first and with the path of the second. Their templates aren't mixed.
      const auto known = std::ranges::find_if(
          categories, [&](const std::string &category) { return EqualNoCase(LastFolder(category), folder.name); });
      const std::string path = base + folder.name + "/";
      if (known == categories.end()) categories.push_back(path);
      else *known = path;
    }
  }
  return categories;
}

// Only the name of the category's folder goes in, not its path, so a key stays the same when the
// data folder's version replaces one of the same spelling. An empty template name stands for the
// category itself: "Spring/" as against "Spring/Blue". Another secret or a renamed folder makes
// the former addresses invalid.
std::string TTemplateRoutes::KeyOf(const TFound &item) const {
  const auto digest = [](const std::string &text) { return MD5DigestToStr(MD5String(text)); };
  return digest(secret_ + digest(secret_ + LastFolder(item.Category) + "/" + item.Name));
}

// A key can't be reversed, so each candidate's key is computed until one fits. The result may be a
// category, with an empty Name; who needs a template must check that.
std::optional<TTemplateRoutes::TFound> TTemplateRoutes::Find(std::string_view key) const {
  for (const std::string &category : Categories()) {
    if (KeyOf({category, ""}) == key) return TFound{category, ""};
    for (const TTemplateOnDisk &each : TemplatesIn(category, ""))
      if (KeyOf({category, each.Name}) == key) return TFound{category, each.Name};
  }
  return {};
}

std::string TTemplateRoutes::NameOf(const TFound &item, std::string_view language) const {
  // Without a translated text the folder's name serves, for a category as for a template, so that
  // a new folder shows up without any entry in the texts.
  const std::string text = texts_.Plain(language, TemplateNameKey(item.Category, item.Name));
  return !text.empty() ? text : item.Name.empty() ? LastFolder(item.Category) : item.Name;
}

TCoolNames TTemplateRoutes::NamesOf(const TFound &item) const {
  TCoolNames names;
  for (const std::string_view language : Languages) names.emplace_back(ConvertLng(language), NameOf(item, language));
  return names;
}

std::string TTemplateRoutes::Address(const TFound &item, std::string_view end) const {
  return fmt::format("{}/pages/templates/{}{}", settings_.ProgramsUrl, KeyOf(item), end);
}

TTemplateDefinition TTemplateRoutes::Describe(const TFound &item, const TTemplateOnDisk &files,
                                              const std::string &language) const {
  int64_t changed = 0;
  // The latest change of any file counts, since all of them go into the archive. For a time of
  // 1700000000123456789, FromUnixTime gets 1700000000123 and the archive's address v=1700000000.
  for (const std::string &file : GetFiles(item.Category + item.Name, "*.*", true))
    changed = std::max(changed, FileTime(file));
  TTemplateDefinition described;
  described.Names = NamesOf(item);
  described.Id = item.Name;
  described.Kind = "free";
  described.Date = FormatDateTime("yyyy-mm-dd", TDateTime::FromUnixTime(changed / 1'000'000));
  // What has changed has another address, so that no copy hides it.
  described.ZipUrl = fmt::format("{}/qv/templates/{}.zip?lng={}&v={}", settings_.ProgramsUrl, KeyOf(item), language,
                                 changed / 1'000'000'000);
  described.DetailsUrl = Address(item, "?from=program");
  if (!files.Picture.empty())
    described.SnapshotUrl =
        Address(item, fmt::format(".png?lng={}&v={}", language, FileTime(files.Picture) / 1'000'000'000));
  return described;
}

void TTemplateRoutes::Catalogue(const httplib::Request &request, httplib::Response &response) {
  const std::string language = LanguageOf(request);
  const std::string email = request.get_param_value("email");
  TTemplateCatalogue catalogue;
  // A refused login still gets the catalogue, with this flag unset; Archive checks the login again
  // before it gives out a template.
  catalogue.Authentication = logins_.Accepts(email, request.get_param_value("password"));
  const std::string readers = ReadFileIfExists(settings_.Data + "Lists/" + newsList + ".txt").value_or("");
  catalogue.InfoMail = std::ranges::any_of(ParseTokens(readers, "\r\n"), [&](const std::string &line) {
    return EqualNoCase(StringToList(line, '\t')[0], email);
  });
  for (const std::string &folder : Categories()) {
    TCatalogueCategory category{.Id = LastFolder(folder), .Names = NamesOf({folder, ""})};
    if (FileExists(folder + "Icon.png")) category.ImageUrl = Address({folder, ""}, ".png");
    // Without a page for this language Archive would answer 404, so such a template isn't offered,
    // nor is a category in which none remains.
    for (const TTemplateOnDisk &each : TemplatesIn(folder, language))
      if (!PageOf(each, folder, language).empty())
        category.Templates.push_back(Describe({folder, each.Name}, each, language));
    if (!category.Templates.empty()) catalogue.Categories.push_back(std::move(category));
  }
  response.set_content(SerializeOnlineTemplates(catalogue), "text/xml; charset=utf-8");
}

void TTemplateRoutes::Archive(const httplib::Request &request, httplib::Response &response) {
  if (!logins_.Accepts(request.get_param_value("email"), request.get_param_value("password")))
    return response.set_content(std::string(refused), "text/plain");
  const auto item = Find(std::string(request.matches[1]));
  // A category's key leads to no page and ends in the same 404 as an unknown key.
  const std::string page =
      item && !item->Name.empty() ? PageOf({item->Name, "", ""}, item->Category, LanguageOf(request)) : "";
  if (page.empty()) {
    response.status = 404;
    return;
  }
  response.set_content(ZipOf(FolderOf(page), item->Name, page), "application/zip");
}

void TTemplateRoutes::News(const httplib::Request &request, httplib::Response &response) {
  const std::string address = Trim(request.get_param_value("login"));
  // Without logins everybody is accepted, but nobody can be written to without an address.
  if (!IsEmail(address) || !logins_.Accepts(address, request.get_param_value("password")))
    return response.set_content(std::string(refused), "text/plain");
  const std::string folder = settings_.Data + "Lists/", list = folder + newsList + ".txt",
                    password = folder + newsList + ".password";
  // Held from reading to writing: of two requests at the same time, the later one would otherwise
  // write back a list without the other's change.
  const std::lock_guard lock(newsMutex_);
  std::string lines;
  // The address is taken out in any case and added again only for "1". So signing up twice leaves
  // one line, and any other value signs off.
  for (const std::string &line : ParseTokens(ReadFileIfExists(list).value_or(""), "\r\n"))
    if (!EqualNoCase(StringToList(line, '\t')[0], address)) lines += line + "\r\n";
  if (request.get_param_value("infomail") == "1") lines += address + "\r\n";
  ForcePath(folder);
  // Made once and then kept, so later changes to the list leave its password as it is.
  if (!FileExists(password)) WritePrivateFile(password, NewSecretName() + "\n");
  WritePrivateFile(list, lines);
  response.set_content("OK", "text/plain");
}

void TTemplateRoutes::Shop(const httplib::Request &request, httplib::Response &response) const {
  const std::string language = LanguageOf(request);
  std::string body = "<p>" + texts_.Html(language, "qsServicePage_TemplatesText") + "</p>";
  for (const std::string &category : Categories(true)) {
    body += "<h2>" + HtmlToText(NameOf({category, ""}, language)) + "</h2>\n<div class=\"designs\">\n";
    for (const TTemplateOnDisk &each : TemplatesIn(category, language)) {
      const TFound item{category, each.Name};
      const std::string key = KeyOf(item);
      body += fmt::format("<a href=\"/pages/templates/{0}?lng={1}\"><img src=\"/pages/templates/{0}.png?lng={1}\" "
                          "alt=\"\">{2}</a>\n",
                          key, language, HtmlToText(NameOf(item, language)));
    }
    body += "</div>\n";
  }
  response.set_content(FramedPage(language, texts_.Html(language, "qsServicePage_Templates"), body),
                       "text/html; charset=utf-8");
}

// The key goes into the page as it came, which the route's pattern allows: it lets through only
// digits and the letters A to F.
void TTemplateRoutes::Details(const httplib::Request &request, httplib::Response &response) const {
  const std::string language = LanguageOf(request), key = request.matches[1];
  const auto item = Find(key);
  if (!item || item->Name.empty()) {
    response.status = 404;
    return;
  }
  std::string body = "<p>" + texts_.Html(language, "qsServicePage_TemplateText") + "</p>\n";
  if (!PictureOf(*item, language).empty())
    body += fmt::format("<img class=\"large\" src=\"/pages/templates/{}.png?lng={}\" alt=\"\">", key, language);
  response.set_content(FramedPage(language, HtmlToText(NameOf(*item, language)), body), "text/html; charset=utf-8");
}

// For a category the path is returned whether or not there is an icon; PictureFile finds that out
// by reading. For a template an empty result means that it has no picture or is gone.
std::string TTemplateRoutes::PictureOf(const TFound &item, std::string_view language) {
  if (item.Name.empty()) return item.Category + "Icon.png";
  for (const TTemplateOnDisk &each : TemplatesIn(item.Category, language))
    if (each.Name == item.Name) return each.Picture;
  return "";
}

void TTemplateRoutes::PictureFile(const httplib::Request &request, httplib::Response &response) const {
  const auto item = Find(std::string(request.matches[1]));
  const std::string picture = item ? PictureOf(*item, LanguageOf(request)) : "";
  const auto bytes = picture.empty() ? std::nullopt : ReadFileIfExists(picture);
  // An unknown key, an item without a picture and a missing file all end here.
  if (!bytes) {
    response.status = 404;
    return;
  }
  response.set_header("Last-Modified", HttpDateTime(FileTime(picture) / 1'000'000'000));
  // Browsers may keep a picture for a day. The catalogue's addresses of template pictures contain
  // the file's time, so there a changed picture is fetched at once.
  response.set_header("Cache-Control", "max-age=86400");
  response.set_content(*bytes, ContentType(picture));
}
