/*
 * Runs one HTTP exchange over a TTransfer and reduces its outcome to one number, an HTTP status or
 * an HttpResult. The constructor sets the transfer up and clears the results in the caller's
 * record, SetBody or SetForm may then make it a post, and Run drives it. On the way TakeHeader,
 * the data callback and ReportProgress are called back; Conclude then fills the record's error or
 * filter fields. The callbacks hold `this` and the record is held by reference, so both must stay
 * in place until Run returns. TryAgain stands apart and repeats whatever attempt it is given.
 */
#include "online/HttpExchange.h"
#include "base/Paths.h"
#include "online/AnswerText.h"
#include "shared/Loc.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <stdexcept>

namespace {

constexpr size_t largestFilterPage = 256 * 1024, largestHeaders = 256 * 1024;

bool IsStatusLine(std::string_view line) { return line.starts_with("HTTP/"); }

/// "HTTP/1.1 200 OK"
int StatusOf(std::string_view headers) {
  // "HTTP/1.1 404 Not Found" gives 404. A line without a blank gives 0, which TakeHeader treats
  // like any other status outside 2xx.
  const size_t blank = headers.find(' ');
  return blank == std::string_view::npos ? 0 : static_cast<int>(converttoint(headers.substr(blank + 1, 3)));
}

} // namespace

std::string RequestAddress(const THttpParams &params, std::string_view path) {
  const bool secure = params.Secure || params.Port == "443";
  std::string address = (secure ? "https://" : "http://") + params.Host;
  if (!params.Port.empty()) address += ":" + params.Port;
  if (!path.starts_with('/')) address += "/";
  return address.append(path.substr(0, path.find('#')));
}

THttpExchange::THttpExchange(THttpParams &params, const std::string &path, const std::string &fileName)
    : params_(params), fileName_(fileName) {
  Transfer.SetUrl(RequestAddress(params, path), params.Stop);
  Transfer.Set(CURLOPT_PROTOCOLS_STR, "http,https");
  Transfer.Set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  Transfer.Set(CURLOPT_USERAGENT, "Mozilla/4.0 (compatible)");
  Transfer.Set(CURLOPT_ACCEPT_ENCODING, "gzip");
  Transfer.Set(CURLOPT_FILETIME, 1L);
  Transfer.SetProxyLogin(params.Proxy);
  if (params.LocalServers) Transfer.KeepTo(*params.LocalServers);
  Transfer.LargestAnswer = params.LargestAnswer;
  if (!fileName.empty()) Transfer.LargestAnswer = std::min(Transfer.LargestAnswer, LargestFileIn(FolderOf(fileName)));
  Transfer.AddHeaders(params.Headers);
  if (!params.ServiceSecret.empty()) {
    Transfer.AddHeader(ServiceSecretHeader + (": " + ServiceSecretValue(params.ServiceSecret)));
    if (!IsServiceOfCompany()) Transfer.KeepFromOthersHere();
  }
  Transfer.OnHeader = [this](std::string_view line) { TakeHeader(line); };
  Transfer.OnData = [this](std::string_view bytes) {
    if (!Body.Add(bytes)) throw std::length_error("answer too large for memory");
  };
  Transfer.OnStep = [this] { return ReportProgress(); };
  // Clears what Conclude may fill, so that a record used for a second attempt doesn't show the
  // failure of the first.
  params.Content.clear();
  params.Filtered = false;
  params.ErrorNumber = 0;
  params.ErrorText.clear();
}

void THttpExchange::SetBody(std::istream &body, int64_t size) {
  // `sending_` ends once everything is sent, while `posts_` stays set, as Conclude needs it to
  // tell a failed post from a failed get.
  posts_ = sending_ = true;
  Transfer.Set(CURLOPT_POST, 1L);
  Transfer.Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(size));
  Transfer.SetBody(body);
  // Without a type it would be announced as a form, which servers read into memory.
  if (HeaderValue(params_.Headers, "Content-Type").empty())
    Transfer.AddHeader("Content-Type: application/octet-stream");
}

void THttpExchange::SetForm(curl_mime *form) {
  posts_ = sending_ = true;
  // libcurl reads the form during the transfer and doesn't take it over, so the caller keeps it
  // until Run has returned.
  Transfer.Set(CURLOPT_MIMEPOST, form);
}

void THttpExchange::TakeHeader(std::string_view line) {
  if (IsStatusLine(line)) { // the answer of a redirection's target or of a second try with a login
    // What the answer before left is dropped. Only a 2xx gets the file name: after a 302 and then
    // a 200, just the second body goes to the file, and an error page never does.
    Headers.clear();
    Body = TAnswerBody(StatusOf(line) / 100 == 2 ? fileName_ : "");
  }
  if (Headers.size() + line.size() > largestHeaders) throw std::length_error("headers too large");
  Headers += line;
}

bool THttpExchange::Tell(int64_t done, int64_t total, std::string_view marker) {
  bool cancel = false;
  if (params_.OnProgress) params_.OnProgress(done, total, marker, cancel);
  return !cancel;
}

bool THttpExchange::ReportProgress() {
  if (params_.KeepWaiting && !params_.KeepWaiting()) return false;
  const int64_t done = sending_ ? Transfer.Sent() : Transfer.Received();
  // libcurl gives -1 for an unknown size; the caller is told 0 instead.
  const int64_t total = std::max<int64_t>(sending_ ? Transfer.ToSend() : Transfer.Announced(), 0);
  if (done != told_ && done > 0) {
    told_ = done;
    if (!Tell(done, total)) return false;
  }
  if (!sending_ || Transfer.ToSend() < 0 || done < total) return true;
  sending_ = false;
  // Back to -1, so that a received count equal to the last sent one is still told. A post of 1000
  // bytes tells 1000 of 1000, then SentMarker, then ReadMarker with zeros, and counts received
  // bytes from there.
  told_ = -1;
  return Tell(done, total, SentMarker) && Tell(0, 0, ReadMarker);
}

int THttpExchange::Run(TTransfer::TSilence silence) {
  try {
    return Conclude(Transfer.Run(params_.Stop, silence));
  } catch (const std::length_error &) {
    // Thrown by TakeHeader and by the data callback; it ends here like a failure of libcurl, with
    // an error number and text in the record.
    return Conclude(CURLE_FILESIZE_EXCEEDED);
  }
}

int THttpExchange::Conclude(CURLcode result) {
  // A proxy that refuses a tunnel has answered, though not for the server.
  if (result != CURLE_OK && Transfer.Info<long>(CURLINFO_HTTP_CONNECTCODE) == 407) return 407;
  const int status = static_cast<int>(Transfer.Info<long>(CURLINFO_RESPONSE_CODE));
  if (result != CURLE_OK || status == 0) {
    Body.Restart();
    // An exchange that ended well but brought no status counts as a failure too, so ErrorNumber is
    // never 0 on this path.
    params_.ErrorNumber = result == CURLE_OK ? CURLE_GOT_NOTHING : result;
    params_.ErrorText = NetErrorText(params_.ErrorNumber);
    if (result == CURLE_PEER_FAILED_VERIFICATION) return HttpResult::NotTrusted;
    const bool stopped = result == CURLE_ABORTED_BY_CALLBACK;
    return stopped || (posts_ && RequestLeft()) ? HttpResult::NotSent : HttpResult::NotExchanged;
  }
  // Checked whatever the status is, as a filter may answer with 200: the caller then gets 403 and
  // FilteringKey in place of the page.
  if (!Body.Empty() && Body.Held().size() <= largestFilterPage && CheckInternetFilteringSolution(Body.Held())) {
    Body.Restart();
    params_.Filtered = true;
    params_.Content = FilteringKey;
    return 403;
  }
  return status;
}

int TryAgain(int attempts, const std::stop_token &stop, const std::function<THttpAttempt()> &attempt) {
  for (int left = attempts;; --left) {
    const THttpAttempt made = attempt();
    // Attempts of 3 mean at most three tries with two pauses; 0 or 1 still make one. A result
    // below 1000, such as status 404, is an answer and ends the loop.
    if (made.Result < 1000 || !made.MayRepeat || left <= 1) return made.Result;
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any pause;
    // The condition is never true, so only the second running out or a stop ends the wait.
    pause.wait_for(lock, stop, std::chrono::milliseconds(1000), [] { return false; });
    if (stop.stop_requested()) return HttpResult::NotSent;
  }
}
