/*
 * Answers web requests for explaining pages, for the latest version and for update files. AddTo
 * binds the paths to three handlers: Page looks its name up in the Pages table and frames the
 * translated text, while LatestVersion and UpdateFile read from the folder "Updates" below the
 * data folder. Files are looked up at each request, so the company can replace them while the
 * service runs.
 */
#include "service/ServicePages.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "service/Backup.h"
#include "service/PageFrame.h"
#include "shared/Version.h"
#include <algorithm>
#include <fmt/format.h>
#include <fstream>

namespace {

// Title and text are keys that TPageTexts translates, not the words themselves. The views own
// nothing: they must point to literals or to other data that lasts as long as the table.
struct TPage {
  std::string_view name, title, text;
  std::string_view script = ""; // what the page does with window.external
};

/// A button of the dialog that would tell more: here is nothing more.
constexpr std::string_view WithoutMore =
    "if (window.external && external.btnvisible) external.btnvisible('cancel', false);";

// The first column is what the address must contain. Two names may share their texts; a name that
// isn't here gives 404.
constexpr TPage Pages[] = {
    {"tracking", "qsServicePage_Tracking", "qsServicePage_TrackingText"},
    {"tracking-needs-routing", "qsServicePage_Tracking", "qsServicePage_TrackingText"},
    {"routing-offer", "qsServicePage_Routing", "qsServicePage_RoutingText", WithoutMore},
    {"analytics", "qsServicePage_Analytics", "qsServicePage_AnalyticsText"},
    {"news", "qsServicePage_News", "qsServicePage_NewsText", "function SlideBlock() {} var next = 1, prev = -1;"},
    {"versions", "qsServicePage_News", "qsServicePage_NewsText"},
    {"previews", "qsServicePage_Previews", "qsServicePage_PreviewsText", WithoutMore},
    {"backup", "qsServicePage_Backup", "qsServicePage_BackupText"},
    {"account", "qsServicePage_Account", "qsServicePage_AccountText"},
    {"domain", "qsServicePage_Domain", "qsServicePage_DomainText"}};

} // namespace

void TServicePages::AddTo(TWebServer &server) const {
  // The handlers keep `this`, so this object, and the texts and settings that it refers to, must
  // outlive the server's work.
  server.Route(
      "GET", "/pages/([a-z-]+)",
      [this](const httplib::Request &request, httplib::Response &response) { Page(request, response); },
      RouteFor::Everybody);
  // The parentheses matter: Page takes its name from the first group, here "account" or "domain",
  // just as with /pages/.
  for (const char *path : {"/(account)", "/account/(domain)"})
    server.Route(
        "GET", path, [this](const httplib::Request &request, httplib::Response &response) { Page(request, response); },
        RouteFor::Everybody);
  server.Route("GET", "/qv/update",
               [this](const httplib::Request &, httplib::Response &response) { LatestVersion(response); });
  server.Route(
      "GET", "/qv/updates/([A-Za-z0-9._+~-]+)",
      [this](const httplib::Request &request, httplib::Response &response) { UpdateFile(request, response); },
      RouteFor::Everybody);
}

void TServicePages::Page(const httplib::Request &request, httplib::Response &response) const {
  const std::string name = request.matches[1];
  const auto page =
      std::find_if(std::begin(Pages), std::end(Pages), [&](const TPage &known) { return known.name == name; });
  if (page == std::end(Pages)) {
    response.status = 404;
    return;
  }
  if (name == "news") { // a company writes its own beside the data
    const auto own = ReadFileIfExists(AddEndSlash(settings_.Data) + "News.html");
    if (own) return response.set_content(*own, "text/html; charset=utf-8");
    // The built-in news don't count as published, so this comes after the company's own file was
    // looked for and before the table's text is used.
    if (request.has_param("published")) {
      response.status = 404;
      return;
    }
  }
  const std::string_view language =
      TPageTexts::LanguageOf(request.get_param_value("lng"), request.get_header_value("Accept-Language"));
  // Three cases for the backup page: none means that there is no problem any more, an empty string
  // means a problem without words of its own, for which the general error text stands in, and
  // other text is shown as it is. The other pages ignore it.
  const std::optional<std::string> noted = BackupProblem(AddEndSlash(settings_.Data), language);
  const bool isSavedAgain = name == "backup" && !noted; // somebody looks once more
  const std::string title = texts_.Html(language, isSavedAgain ? "qsServicePage_BackupAgain" : page->title);
  const std::string problem =
      noted && !noted->empty() ? *noted : std::string(texts_.Plain(language, "qsSystemErrorFull"));
  response.set_content(
      FramedPage(language, title,
                 fmt::format("<p>{}</p>\n<script>{}</script>",
                             isSavedAgain ? texts_.Html(language, "qsServicePage_BackupAgainText")
                                          : texts_.Html(language, page->text, name == "backup" ? problem : ""),
                             page->script)),
      "text/html; charset=utf-8");
}

void TServicePages::LatestVersion(httplib::Response &response) const {
  const auto latest = ReadFileIfExists(AddEndSlash(settings_.Data) + "Updates/latest.ini");
  const std::string own = "version=" + ProductVersion() + "." + std::to_string(ProgramVersion.Build) + "\r\n";
  response.set_content(latest.value_or(own), "text/plain; charset=utf-8");
}

void TServicePages::UpdateFile(const httplib::Request &request, httplib::Response &response) const {
  const std::string path = AddEndSlash(settings_.Data) + "Updates/" + std::string(request.matches[1]);
  const int64_t size = FileSize(path);
  // Shared with the content provider below, which httplib calls after this method has returned;
  // the file closes when the last holder goes.
  const auto file = std::make_shared<std::ifstream>(path, std::ios::binary);
  // The route's pattern also matches "." and "..", and some platforms open a folder as a stream,
  // so folders are refused along with missing and empty files.
  if (size == 0 || !*file || DirectoryExists(path)) {
    response.status = 404;
    return;
  }
  response.set_content_provider(static_cast<size_t>(size), "application/octet-stream",
                                [file](size_t offset, size_t length, httplib::DataSink &sink) {
                                  // At most 64 KB for each call; httplib calls again with the next
                                  // offset until all is sent. A file of 150000 bytes goes as
                                  // 65536, 65536 and 18928.
                                  std::string part(std::min<size_t>(length, 1 << 16), '\0');
                                  file->seekg(static_cast<std::streamoff>(offset));
                                  file->read(part.data(), static_cast<std::streamsize>(part.size()));
                                  // Nothing read, as when the file has shrunk meanwhile, gives
                                  // false and ends the transfer, since the promised size can't be
                                  // reached.
                                  return file->gcount() > 0 &&
                                         sink.write(part.data(), static_cast<size_t>(file->gcount()));
                                });
}
