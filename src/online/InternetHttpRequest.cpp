/*
 * Runs a web request on a worker and tells its owner of it on the interface thread. Open resets
 * the results and starts a job with a TExchange, which holds copies of the settings and the
 * session. The first data, or the end of an answer without any, passes the headers to
 * HeaderReceived; each piece then goes to the file and, if wanted, to Received, and Close takes
 * over the outcome. State and results belong to the interface thread, the exchange's fields to the
 * worker. A refusal from the interface travels as EUnwanted and ends the transfer.
 */
#include "online/InternetHttpRequest.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "online/AnswerBody.h"
#include "online/Transfer.h"
#include "shared/Loc.h"
#include <array>

namespace {

/// Ends an exchange that the interface doesn't want any more.
class EUnwanted : public EAbort {};

// SetUp indexes this with the value of HttpMethod, so the order must follow that enum.
constexpr std::array<const char *, 7> methodNames = {"GET", "POST", "HEAD", "PUT", "OPTIONS", "DELETE", "TRACE"};

std::string JoinTexts(const std::vector<std::string> &texts, std::string_view between) {
  std::string joined;
  for (const std::string &text : texts) joined.append(joined.empty() ? "" : between).append(text);
  return joined;
}

} // namespace

/// The request as it lives on its worker: everything it needs is a copy.
class TInternetHttpRequest::TExchange {
public:
  // Whether bytes are wanted is settled here: a handler for OnDownload that is set after Open gets
  // none from this exchange.
  TExchange(const TInternetHttpRequest &request)
      : settings_(request), session_(request.session_), wantsBytes_(request.OnDownload != nullptr) {}

  std::function<bool(const TInternetHttpHeaders &)> OnHeaders;
  std::function<bool(const std::string &)> OnBytes;

  void Run(TJob &job, TOutcome &outcome) {
    TTransfer transfer;
    SetUp(transfer, job.Stop());
    std::unique_ptr<curl_mime, decltype(&curl_mime_free)> form(nullptr, curl_mime_free);
    const std::string body = settings_.PostData.GetWWWUrlEncoded();
    if (settings_.Method == HttpMethod::Post || settings_.Method == HttpMethod::Put) {
      if (settings_.PostData.MultiPart) {
        form = MakeForm(transfer);
        transfer.Set(CURLOPT_MIMEPOST, form.get());
      } else {
        // libcurl doesn't copy what CURLOPT_POSTFIELDS points at, so `body` has to live until the
        // transfer is over. The size is given because the text would otherwise be measured up to
        // its first zero byte.
        transfer.Set(CURLOPT_POSTFIELDSIZE, static_cast<long>(body.size()));
        transfer.Set(CURLOPT_POSTFIELDS, body.data());
      }
    }
    transfer.OnHeader = [&](std::string_view line) {
      // Each answer on the way, such as a redirection, begins with a status line; only the headers
      // of the last one are kept.
      if (line.starts_with("HTTP/")) headers_.clear();
      headers_ += line;
    };
    transfer.OnData = [&](std::string_view bytes) { TakeData(job, bytes); };
    const std::chrono::milliseconds silence(session_.Timeout);
    try {
      const CURLcode result = transfer.Run(job.Stop(), {silence, silence}, session_.Connections().get());
      if (result == CURLE_ABORTED_BY_CALLBACK) return;
      outcome = {result == CURLE_OK ? RequestResult::Done : RequestResult::Error, result, NetErrorText(result)};
      if (result != CURLE_OK) return;
      // An answer without a body, to HEAD for example, never reached TakeData, so its headers are
      // told here. This also creates the file, so it must come before the commit: an empty answer
      // gives an empty file.
      TellHeaders();
      if (file_) file_->Commit();
    } catch (const EUnwanted &) {
      // The outcome may already say Done when the interface refuses the headers of an answer
      // without a body, so it is set back.
      outcome = {};
    } catch (const EFileError &error) {
      outcome = {RequestResult::Error, error.SystemError(), LocFormat("qsNetErrorFile", settings_.FileName)};
    }
  }

private:
  void SetUp(TTransfer &transfer, const std::stop_token &stop) const {
    const std::string url = settings_.Url.substr(0, settings_.Url.find('#'));
    if (session_.Access == InternetAccess::Preconfig) transfer.SetUrl(url, stop);
    else transfer.SetUrl(url);
    transfer.Set(CURLOPT_PROTOCOLS_STR, "http,https");
    transfer.Set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    transfer.Set(CURLOPT_USERAGENT, session_.Agent);
    transfer.Set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(session_.Timeout));
    transfer.Set(CURLOPT_FOLLOWLOCATION, settings_.FollowRedirects ? 1L : 0L);
    transfer.Set(CURLOPT_MAXREDIRS, 10L);
    transfer.Set(CURLOPT_ACCEPT_ENCODING, "gzip");
    transfer.Set(CURLOPT_HTTP_VERSION, settings_.Http10 ? CURL_HTTP_VERSION_1_0 : CURL_HTTP_VERSION_1_1);
    // HEAD needs CURLOPT_NOBODY, as with the bare method name libcurl would wait for a body. For
    // the rest only the word in the request line changes: PUT sends its body through the options
    // of a post.
    if (settings_.Method == HttpMethod::Head) transfer.Set(CURLOPT_NOBODY, 1L);
    else if (settings_.Method != HttpMethod::Get)
      transfer.Set(CURLOPT_CUSTOMREQUEST, methodNames[static_cast<size_t>(settings_.Method)]);
    // An empty text also switches off proxies named in environment variables, which libcurl would
    // use if nothing were set.
    if (session_.Access == InternetAccess::Direct) transfer.Set(CURLOPT_PROXY, "");
    if (session_.Access == InternetAccess::Proxy) transfer.Set(CURLOPT_PROXY, session_.Proxy);
    if (!session_.ByPassProxy.empty()) transfer.Set(CURLOPT_NOPROXY, session_.ByPassProxy);
    if (!settings_.Referer.empty()) transfer.Set(CURLOPT_REFERER, settings_.Referer);
    if (!settings_.ReplaceCookies.empty()) transfer.Set(CURLOPT_COOKIE, settings_.ReplaceCookies);
    if (!settings_.Identification.userName.empty()) {
      transfer.Set(CURLOPT_USERNAME, settings_.Identification.userName);
      transfer.Set(CURLOPT_PASSWORD, settings_.Identification.password);
      // libcurl first learns what the server offers and then picks the strongest method, which can
      // cost an extra request.
      transfer.Set(CURLOPT_HTTPAUTH, CURLAUTH_ANY);
    }
    transfer.SetProxyLogin(settings_.ProxyIdentification);
    if (settings_.LocalServers) transfer.KeepTo(*settings_.LocalServers);
    if (!settings_.FileName.empty())
      transfer.LargestAnswer = std::min(transfer.LargestAnswer, LargestFileIn(FolderOf(settings_.FileName)));
    transfer.AddHeader("Accept: " + JoinTexts(settings_.AcceptTypes, ", "));
    if (settings_.Http10 && !settings_.KeepConnection) transfer.AddHeader("Connection: Close");
    if (!settings_.UseCopies) transfer.AddHeaders("Pragma: no-cache\r\nCache-Control: no-cache");
  }

  std::unique_ptr<curl_mime, decltype(&curl_mime_free)> MakeForm(const TTransfer &transfer) const {
    std::unique_ptr<curl_mime, decltype(&curl_mime_free)> form(curl_mime_init(transfer.Handle()), curl_mime_free);
    for (const TInternetHttpPostData::TItem &item : settings_.PostData.Items) {
      curl_mimepart *part = curl_mime_addpart(form.get());
      curl_mime_name(part, item.Name.c_str());
      // A value is copied into the form at once, while a file's content is read only as it is
      // sent.
      if (item.File.empty()) curl_mime_data(part, item.Value.data(), item.Value.size());
      else if (curl_mime_filedata(part, item.File.c_str()) != CURLE_OK) throw EFileError(item.File, ENOENT);
    }
    return form;
  }

  void TellHeaders() {
    // Called for each piece of data and once more at the end; only the first call does anything.
    if (told_) return;
    told_ = true;
    // Asked before the file is created, so a refused answer leaves no trace there. The status
    // isn't looked at here: an accepted 404 is saved like any other answer.
    if (!OnHeaders(TInternetHttpHeaders::Parse(headers_))) throw EUnwanted();
    if (!settings_.FileName.empty()) file_ = std::make_unique<TSafeFile>(settings_.FileName);
  }

  void TakeData(TJob &job, std::string_view bytes) {
    TellHeaders();
    if (file_) file_->Write(bytes);
    received_ += static_cast<int64_t>(bytes.size());
    if (wantsBytes_ && !OnBytes(std::string(bytes))) throw EUnwanted();
    // The total is left at 0 because the progress handler in Open takes it from the headers.
    job.Step(received_, 0);
  }

  THttpRequestSettings settings_;
  TInternetSession session_;
  bool wantsBytes_, told_ = false;
  std::string headers_;
  int64_t received_ = 0;
  std::unique_ptr<TSafeFile> file_;
};

void TInternetHttpRequest::Open() {
  // The job of an earlier request is dropped first, so that it can't write into the results that
  // are reset below.
  job_.Drop();
  Result = RequestResult::None;
  TotalBytes = Percent = ErrorCode = 0;
  ErrorText.clear();
  ResponseHeaders = {};
  State = RequestState::Opening;
  // The settings are copied here, on the interface thread, so later changes to this object don't
  // reach the running exchange.
  const auto exchange = std::make_shared<TExchange>(*this);
  job_ = jobs_.Start<TOutcome>(
      [this, exchange](TJob &job, TOutcome &outcome) {
        // `this` is only touched on the interface thread, and never after the job was dropped.
        exchange->OnHeaders = [this, &job](const TInternetHttpHeaders &headers) {
          // No value comes back when the call wasn't carried out, and that counts as a refusal.
          // The stop token goes along as a copy, as HeaderReceived still reads it after handlers
          // that may have destroyed this object.
          return job.OnInterface<bool>([this, headers, stop = job.Stop()] { return HeaderReceived(headers, stop); })
              .value_or(false);
        };
        exchange->OnBytes = [this, &job](const std::string &bytes) {
          return job.OnInterface<bool>([this, bytes] { return Received(bytes); }).value_or(false);
        };
        exchange->Run(job, outcome);
      },
      {.OnEnd = [this](const TOutcome &outcome) { Close(outcome); },
       .OnProgress =
           [this](int64_t done, int64_t, const std::string &, bool &) {
             TotalBytes = done;
             const int64_t total = ResponseHeaders.ContentLength;
             // 500 of 2000 bytes give 25. The cap is needed because gzip answers arrive here
             // unpacked while Content-Length counts the packed bytes; without a length it stays 0.
             Percent = total > 0 ? static_cast<int>(std::min<int64_t>(done * 100 / total, 100)) : 0;
             // A copy of the handler is called, so it may replace or clear OnProgress while it
             // runs. The other handlers are called in the same way.
             if (const auto tell = OnProgress) tell(*this);
           }});
  bool abort = false;
  // Told only after `job_` is assigned, so a handler that calls Cancel reaches the new job.
  if (const auto tell = OnStateChange) tell(*this, abort);
}

void TInternetHttpRequest::Cancel(bool quiet) {
  if (!quiet) return job_.Cancel();
  // A dropped job calls nothing back, so the closing state is set here and no handler hears of it.
  // A request that has already ended keeps its result.
  job_.Drop();
  if (!GetActive()) return;
  State = RequestState::Closed;
  Result = RequestResult::Cancelled;
}

bool TInternetHttpRequest::HeaderReceived(const TInternetHttpHeaders &headers, const std::stop_token &stop) {
  ResponseHeaders = headers;
  bool abort = false;
  // The headers are in place before either state is told. A refusal at the first state skips the
  // second, and false makes TellHeaders throw EUnwanted.
  for (const RequestState state : {RequestState::HeadersAvailable, RequestState::Receiving}) {
    State = state;
    if (const auto tell = OnStateChange) tell(*this, abort);
    if (stop.stop_requested() || abort) return false; // stopped also means that this object may be gone
  }
  return true;
}

bool TInternetHttpRequest::Received(const std::string &bytes) {
  if (const auto tell = OnDownload) tell(*this, bytes);
  // The handler has no say in going on; a refusal of bytes comes only from a call that wasn't
  // carried out.
  return true;
}

void TInternetHttpRequest::Close(const TOutcome &outcome) {
  State = RequestState::Closed;
  Result = outcome.result;
  ErrorCode = outcome.error;
  ErrorText = outcome.text;
  bool abort = false;
  // Comes last: the handler finds the final values, and nothing of this object is used after it,
  // so it may open the next request or destroy this one.
  if (const auto tell = OnStateChange) tell(*this, abort);
}
