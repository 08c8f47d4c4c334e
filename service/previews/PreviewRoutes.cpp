/*
 * Connects web addresses with the preview queue and the check of sender domains. AddTo registers a
 * handler for each address; those for previews share a wrapper that checks the id first, then call
 * the queue and put its answer into plain text or a PNG. The handlers keep a pointer to this
 * object, so it and what it refers to must outlive the server's use of them.
 */
#include "service/previews/PreviewRoutes.h"
#include "service/SessionFiles.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <fmt/format.h>

namespace {

constexpr auto longestWait = std::chrono::seconds(20); // programs ask again after 30
constexpr size_t longestDomain = 253;

void SetText(httplib::Response &response, const std::string &text) {
  response.set_content(text, "text/plain; charset=utf-8");
}

std::string IdOf(const httplib::Request &request) { return request.get_param_value("id"); }
int CaptureOf(const httplib::Request &request) {
  // A negative number becomes 0, as the value goes into file names.
  return std::max(0, static_cast<int>(converttoint(request.get_param_value("capture"))));
}

} // namespace

void TPreviewRoutes::AddTo(TWebServer &server) {
  const auto add = [&server](const char *method, const char *name, auto answer) {
    server.Route(method, std::string("/qv/previews/") + name,
                 [answer](const httplib::Request &request, httplib::Response &response) {
                   // Only the general form of an id is tested here. One without a hyphen passes,
                   // and TPreviewQueue::Folder then throws EBadUpload.
                   if (IsSessionId(IdOf(request))) answer(request, response);
                   else response.status = 400;
                 });
  };
  add("GET", "captures", [this](const auto &request, auto &response) { Captures(request, response); });
  add("GET", "ready", [this](const auto &request, auto &response) { Ready(request, response); });
  add("GET", "status", [this](const auto &request, auto &response) {
    // The number of the enumerator is what programs read, so the values of PreviewState mustn't
    // change.
    SetText(response, std::to_string(static_cast<int>(previews_.State(IdOf(request)))));
  });
  add("GET", "picture",
      [this](const auto &request, auto &response) { Picture(request, response, TPreviewQueue::Size::Full); });
  add("GET", "thumbnail",
      [this](const auto &request, auto &response) { Picture(request, response, TPreviewQueue::Size::Small); });
  add("POST", "confirm", [this](const auto &request, auto &response) {
    previews_.Confirm(IdOf(request), CaptureOf(request));
    // The id is sent back even if the picture isn't made yet and nothing was confirmed.
    SetText(response, std::to_string(CaptureOf(request)));
  });
  add("POST", "close", [this](const auto &request, auto &response) {
    previews_.Close(IdOf(request));
    SetText(response, "0");
  });
  add("POST", "end", [this](const auto &request, auto &response) {
    previews_.End(IdOf(request));
    SetText(response, "0");
  });
  // Outside the wrapper, because this question has no id.
  server.Route("GET", "/qv/dns",
               [this](const httplib::Request &request, httplib::Response &response) { Domain(request, response); });
}

void TPreviewRoutes::Captures(const httplib::Request &request, httplib::Response &response) {
  const auto language =
      TPageTexts::LanguageOf(request.get_param_value("lng"), request.get_header_value("Accept-Language"));
  std::string lines;
  // The result doesn't matter, the waiting does: Captures reads the list of programs without
  // waiting, and soon after the start it could still be empty.
  previews_.CanShow(); // after that it knows its programs
  for (const TPreviewCapture &capture : previews_.Captures(IdOf(request)))
    lines += fmt::format("{}\t{}\r\n", capture.Id, texts_.Html(language, capture.Name));
  SetText(response, lines);
}

void TPreviewRoutes::Ready(const httplib::Request &request, httplib::Response &response) {
  // May hold the request for the full 20 seconds. Ids 0 and 2 give "0", a line break and "2", with
  // none at the end; if nothing is unconfirmed, the answer is empty.
  SetText(response, fmt::format("{}", fmt::join(previews_.Ready(IdOf(request), longestWait), "\r\n")));
}

void TPreviewRoutes::Picture(const httplib::Request &request, httplib::Response &response, TPreviewQueue::Size size) {
  TPreviewQueue::TPicture picture = previews_.Picture(IdOf(request), CaptureOf(request), size);
  // Missing and not yet made both have an empty body, so only the status tells a program to stop
  // asking.
  if (picture.IsMissing) response.status = 410;
  response.set_content(std::move(picture.Png), "image/png");
}

void TPreviewRoutes::Domain(const httplib::Request &request, httplib::Response &response) {
  // Lower case first, since the test below knows small letters only. The underscore is allowed, as
  // names in DNS may have it.
  const std::string domain = LowerText(request.get_param_value("domain"));
  const bool isDomain = !domain.empty() && domain.size() <= longestDomain &&
                        domain.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-._") == std::string::npos;
  if (!isDomain) return void(response.status = 400);
  const std::optional<TSenderDomainResults> results = domains_.Check(domain);
  // No result is different from a result of three zeros: the check gave no answer, so the program
  // isn't told that records are absent.
  if (!results) return void(response.status = 503);
  // With "d" the truth values are printed as 1 and 0 instead of words.
  SetText(response, fmt::format("{:d} {:d} {:d}", results->HasSpf, results->LetsServersSend, results->HasDkimKey));
}
