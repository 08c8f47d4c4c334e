/*
 * Each call becomes one blocking HTTP exchange, and its plain text answer becomes numbers, a list
 * or a picture. The calls about a preview go through Ask, most of them by way of AskNumber or
 * AskPicture, and Ask ends in Exchange; CheckDomain goes to Exchange directly, as it has another
 * address and no preview id. A status other than 200 is handed back as the failure, and a text
 * that can't be read becomes Unexpected. Nothing is kept between calls: server_ is const.
 */
#include "online/WebServices.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <charconv>

namespace {

// AskPicture turns 410 into a success with IsMissing. Unexpected is above 0 like any HTTP status,
// so callers see one kind of failure.
constexpr int Gone = 410, Unexpected = 1;
constexpr int LongestHold = 30000; // milliseconds that the service may think about ready pictures

// The whole trimmed text has to be the number: "12" passes, while "12a" and an empty text fail.
// For "12a" `number` is already 12 when this returns false, so look at the return value first.
bool ReadNumber(std::string_view text, int &number) {
  const std::string_view digits = TrimView(text);
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  return error == std::errc() && end == digits.data() + digits.size();
}

std::string CaptureParam(int capture) { return "&capture=" + std::to_string(capture); }

} // namespace

THttpWebServices::TAnswer THttpWebServices::Exchange(const std::string &url, bool isPost, std::stop_token stop) const {
  TRequestHttpParams params;
  params.SetAddress(ParseURL(url));
  // A shorter setting would cut off an answer that the service is still holding back: 10000
  // becomes 30000, while 45000 stays.
  params.Timeout = std::max(server_.TimeOut, LongestHold);
  params.Proxy = server_.Proxy;
  params.ServiceSecret = server_.Secret;
  params.Stop = std::move(stop);
  params.IsGet = !isPost;
  params.PostData = isPost ? "x" : "";
  params.Attempts = 1; // whoever asks does so again
  const int status = RequestHttp(params);
  // A 200 that came back as Filtered isn't taken for the service's answer; other statuses pass
  // unchanged.
  return {status == 200 && params.Filtered ? Unexpected : status, std::move(params.Content)};
}

THttpWebServices::TAnswer THttpWebServices::Ask(const char *what, TId id, const std::string &more, bool isPost,
                                                std::stop_token stop) const {
  // "captures" for the preview 12-34 in "en" gives PreviewUrl + "/captures?id=12-34&lng=en". So
  // `more` has to begin with "&" and be encoded already, and a post has its arguments here, too.
  return Exchange(server_.PreviewUrl + "/" + what + "?id=" + id.Text() + more, isPost, std::move(stop));
}

int THttpWebServices::AskNumber(const char *what, TId id, const std::string &more, bool isPost, int &number,
                                std::stop_token stop) const {
  const TAnswer answer = Ask(what, id, more, isPost, std::move(stop));
  if (answer.status != 200) return answer.status;
  return ReadNumber(answer.text, number) ? 0 : Unexpected;
}

int THttpWebServices::AskPicture(const char *what, TId id, int capture, TCapturePicture &picture,
                                 std::stop_token stop) const {
  TAnswer answer = Ask(what, id, CaptureParam(capture), false, std::move(stop));
  // Gone is a final answer and no failure. With 0 the caller goes on instead of asking for this
  // picture again.
  picture.IsMissing = answer.status == Gone;
  if (picture.IsMissing) return 0;
  if (answer.status != 200) return answer.status;
  picture.Data = std::move(answer.text);
  // Empty data is a success that means "not made yet". Any other text, such as a page of HTML sent
  // with 200, is refused by the first bytes of a PNG.
  return picture.Data.empty() || picture.Data.starts_with("\x89PNG") ? 0 : Unexpected;
}

int THttpWebServices::SubmitPreview(TId id, const std::string &language, std::vector<TCaptureInfo> &captures,
                                    std::stop_token stop) {
  const TAnswer answer = Ask("captures", id, "&lng=" + HTTPEncode(language), false, std::move(stop));
  if (answer.status != 200) return answer.status;
  for (const std::string &line : ParseTokens(answer.text, "\r\n")) {
    TCaptureInfo capture;
    const size_t tab = line.find('\t');
    // A line is the id, a tab and the name; further tabs stay in the name. One bad line fails the
    // whole call, though captures read before it are already in the list.
    if (tab == std::string::npos || !ReadNumber(std::string_view(line).substr(0, tab), capture.Id)) return Unexpected;
    capture.Name = line.substr(tab + 1);
    captures.push_back(capture);
  }
  return 0;
}

int THttpWebServices::RequestPicture(TId id, int capture, TCapturePicture &picture, std::stop_token stop) {
  return AskPicture("picture", id, capture, picture, std::move(stop));
}

int THttpWebServices::RequestThumbnail(TId id, int capture, TCapturePicture &picture, std::stop_token stop) {
  return AskPicture("thumbnail", id, capture, picture, std::move(stop));
}

int THttpWebServices::RequestReadyCaptures(TId id, std::vector<int> &captures, std::stop_token stop) {
  const TAnswer answer = Ask("ready", id, "", false, std::move(stop));
  if (answer.status != 200) return answer.status;
  for (const std::string &line : ParseTokens(answer.text, "\r\n"))
    if (int capture = 0; ReadNumber(line, capture)) captures.push_back(capture);
    else return Unexpected;
  return 0;
}

int THttpWebServices::ConfirmPicture(TId id, int &capture, std::stop_token stop) {
  // The id goes into the address before the answer overwrites it, so one variable serves both
  // ways.
  return AskNumber("confirm", id, CaptureParam(capture) + "&full=1", true, capture, std::move(stop));
}

int THttpWebServices::ConfirmCapture(TId id, int &capture, std::stop_token stop) {
  return AskNumber("confirm", id, CaptureParam(capture), true, capture, std::move(stop));
}

int THttpWebServices::EndJob(TId id, int &status, std::stop_token stop) {
  return AskNumber("end", id, "", true, status, std::move(stop));
}

int THttpWebServices::CloseJob(TId id, int &status, std::stop_token stop) {
  return AskNumber("close", id, "", true, status, std::move(stop));
}

int THttpWebServices::RequestJobStatus(TId id, int &status, std::stop_token stop) {
  return AskNumber("status", id, "", false, status, std::move(stop));
}

int THttpWebServices::CheckDomain(int accountNumber, const std::string &domain, TDomainResults &results,
                                  std::stop_token stop) {
  const TAnswer answer =
      Exchange(server_.DnsUrl + "?account=" + std::to_string(accountNumber) + "&domain=" + HTTPEncode(domain), false,
               std::move(stop));
  if (answer.status != 200) return answer.status;
  const std::vector<std::string> passed = ParseTokens(answer.text, " \r\n");
  // Exactly three words are expected: "1 0 1" means HasSpf and HasDkimKey without LetsServersSend.
  // Whatever isn't "1" counts as no.
  if (passed.size() != 3) return Unexpected;
  results = {passed[0] == "1", passed[1] == "1", passed[2] == "1"};
  return 0;
}
