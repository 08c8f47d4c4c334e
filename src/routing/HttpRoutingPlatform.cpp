/*
 * Turns each operation on a session into one HTTP request and its reply into a verdict, ini values
 * or a clock. Confirm, Withdraw and LeaveOut go through Ask, which posts a body and compares the
 * answer with known texts; Doubtful, HowItWent and AnswerPage read the ini that Told fetches. The
 * only state is the constant server address, so no call here depends on an earlier one. A reply
 * other than 200 comes back as false, NoAnswer or an empty value.
 */
#include "routing/HttpRoutingPlatform.h"
#include "routing/RoutingServer.h"
#include "routing/RoutingSessions.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <sstream>

namespace {
constexpr const char *FormType = "application/x-www-form-urlencoded";
} // namespace

// The path is put straight behind Url, so it brings its own slash and, where needed, its query.
void THttpRoutingPlatform::Address(THttpParams &params, const std::string &path, std::stop_token stop) const {
  AddressRoutingServer(params, server_.Url + path, server_.Secret);
  params.Timeout = server_.TimeOut;
  params.Proxy = server_.Proxy;
  params.Stop = std::move(stop);
}

bool THttpRoutingPlatform::Submit(const TRoutingSubmission &submission, const TOnProgress &onProgress,
                                  std::stop_token stop) {
  TMultipartPostHttpParams params;
  Address(params, "/submit", std::move(stop));
  params.Referrer = "QVPostFile";
  params.LocalFile = submission.File;
  params.UploadName = submission.Name;
  for (const auto &[name, value] : submission.Fields) params.FormFields += name + "=" + value + "\r\n";
  // Reports with ReadMarker are dropped, so the caller sees the others alone. The last argument
  // stays untouched: a submission is stopped by its token, not from here.
  params.OnProgress = [&](int64_t done, int64_t total, std::string_view marker, bool &) {
    if (onProgress && marker != ReadMarker) onProgress(done, total);
  };
  int step = 0;
  // False doesn't prove that nothing arrived, as the answer alone may be lost. So TPlatformUpload
  // asks for a confirmation after a failure too.
  return MultiPartPostHttp(params, step) == 200;
}

RoutingVerdict THttpRoutingPlatform::Ask(const std::string &path, const std::string &id, const std::string &body,
                                         const char *type, std::stop_token stop) const {
  TPostHttpParams params;
  Address(params, path, std::move(stop));
  params.Referrer = "QVPOST";
  params.Headers = std::string("Content-Type: ") + type + "\r\n";
  params.Body = std::make_shared<std::istringstream>(body);
  int step = 0;
  // The status decides first: what another status brings as content is never compared.
  if (PostHttp(params, step) != 200) return RoutingVerdict::NoAnswer;
  const std::string answer = Trim(params.Content);
  const std::pair<const char *, RoutingVerdict> verdicts[] = {
      {"Upload Confirmed", RoutingVerdict::Confirmed}, {"Session Pending", RoutingVerdict::Confirmed},
      {"Session Not Pending", RoutingVerdict::Begun},  {"Session Over", RoutingVerdict::Over},
      {"Session Held", RoutingVerdict::Held},          {"Session Asking", RoutingVerdict::Asking},
      {"Upload Refused", RoutingVerdict::Refused},     {"Upload not found", RoutingVerdict::NotFound},
      {"Session In Doubt", RoutingVerdict::InDoubt}};
  // The whole trimmed answer has to match, in upper or lower case. For the id 42, "42 : session
  // over" gives Over, but "43 : Session Over" or a longer text ends as NoAnswer.
  for (const auto &[text, verdict] : verdicts)
    if (EqualNoCase(answer, id + " : " + text)) return verdict;
  return RoutingVerdict::NoAnswer;
}

RoutingVerdict THttpRoutingPlatform::Confirm(const std::string &id, const TJobFields &fields, std::stop_token stop) {
  std::string form;
  // Only values are encoded; names go out as they are. The "&" is put before each pair but the
  // first.
  for (const auto &[name, value] : fields) form += (form.empty() ? "" : "&") + name + "=" + UrlStr(value);
  // Without fields the body still names the session; with fields the id is in the query alone.
  return Ask("/confirmUpload?id=" + id, id, form.empty() ? "id=" + id : form, FormType, std::move(stop));
}

RoutingVerdict THttpRoutingPlatform::Withdraw(const std::string &id, TakeBack what, std::stop_token stop) {
  return Ask("/withdrawUpload?id=" + id + (what == TakeBack::NotBegun ? "&all=1" : ""), id, "id=" + id, FormType,
             std::move(stop));
}

RoutingVerdict THttpRoutingPlatform::LeaveOut(const std::string &id, const std::vector<std::string> &addresses,
                                              std::stop_token stop) {
  std::string lines;
  for (const std::string &address : addresses) lines += address + "\r\n";
  return Ask("/leaveOut?id=" + id, id, lines, "text/plain; charset=utf-8", std::move(stop));
}

/// Of a session; see TRoutingSessions for what there is.
std::optional<TIni> THttpRoutingPlatform::Told(const std::string &id, std::stop_token stop) const {
  TRequestHttpParams params;
  Address(params, "/getnumbers2?ids=" + id, std::move(stop));
  // An answer with 200 but without entries is still an ini. Only a failed request gives nullopt.
  return RequestHttp(params) == 200 ? std::optional(TIni(params.Content)) : std::nullopt;
}

std::vector<std::string> THttpRoutingPlatform::Doubtful(const std::string &id, std::stop_token stop) {
  // A failed request reads like an ini without the entry, so the caller can't tell it from a
  // session with nobody in doubt.
  return ParseTokens(Told(id, std::move(stop)).value_or(TIni()).ReadString(id, "indoubt"), " ");
}

std::optional<TSessionOver> THttpRoutingPlatform::HowItWent(const std::string &id, std::stop_token stop) {
  const std::optional<TIni> told = Told(id, std::move(stop));
  // Here a failure is kept apart from a session that has ended with nobody left out.
  if (!told) return std::nullopt;
  return TSessionOver{told->ReadInteger(id, "overfor"), ParseTokens(told->ReadString(id, "leftout"), " ")};
}

std::string THttpRoutingPlatform::AnswerPage(const std::string &id, std::stop_token stop) {
  const std::string answer = Told(id, std::move(stop)).value_or(TIni()).ReadString(id, "authid");
  if (answer.empty()) return "";
  return TRoutingSession{.Id = id, .AuthId = answer, .Server = server_.Url + "/"}.CancelUrl();
}

// Doesn't use Address, as LocUrl gives a whole URL and not a path below server_.Url. An empty
// clock stands for every failure; TPlatformUpload::AddSchedule then tries again.
TPlatformClock THttpRoutingPlatform::ServerDate(std::stop_token stop) {
  const std::string url = LocUrl("~getRoutingServerDate");
  if (url.empty()) return {};
  TRequestHttpParams params;
  AddressRoutingServer(params, url, server_.Secret);
  params.Timeout = server_.TimeOut;
  params.Proxy = server_.Proxy;
  params.Stop = std::move(stop);
  if (RequestHttp(params) != 200) return {};
  const std::string answer = Trim(params.Content);
  // A "Z" at the end means UTC. The flag is handed back with the time, so that the caller can
  // write its own times for the platform in the same form.
  const bool isUtc = answer.ends_with('Z');
  return {DecodeDateISO8601(answer, isUtc), isUtc};
}
