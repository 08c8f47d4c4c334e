// A web request for the interface thread: it returns at once and tells by events how it goes. Its answer arrives in
// pieces, or in a file that appears when it is whole.
//
//   request.Url = "http://example.com/";
//   request.OnStateChange = [](TInternetHttpRequest &request, bool &abort) { ... };
//   request.Open();
//
// After Closed it can be opened again. An event may destroy it.
#pragma once
#include "jobs/Jobs.h"
#include "online/InternetHttpHeaders.h"
#include "online/InternetHttpPostData.h"
#include "online/InternetSession.h"
#include "online/LocalServers.h"
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// They only go forward.
enum class RequestState : uint8_t {
  Idle = 0,
  Opening = 1,
  HeadersAvailable = 10, // the last moment to decide against the answer
  Receiving = 11,
  Closed = 12
};
enum class RequestResult : uint8_t { None = 0, Done = 1, Cancelled = 2, Error = 3 };
enum class HttpMethod : uint8_t { Get, Post, Head, Put, Options, Delete, Trace };

/// What is asked for, copied when the request is opened.
struct THttpRequestSettings {
  std::string Url;
  HttpMethod Method = HttpMethod::Get;
  bool Http10 = false;
  bool KeepConnection = true; // an answer to HTTP/1.0 otherwise ends it
  bool FollowRedirects = true;
  bool UseCopies = false; // proxies may answer from their memory
  std::string Referer, ReplaceCookies;
  std::vector<std::string> AcceptTypes = {"*/*"};
  TInternetHttpPostData PostData;
  TCredentials Identification, ProxyIdentification;
  std::string FileName;
  std::optional<TLocalServers> LocalServers; // as in THttpParams
};

class TInternetHttpRequest : public THttpRequestSettings {
public:
  TInternetHttpRequest(TJobs &jobs, const TInternetSession &session) : jobs_(jobs), session_(session) {}

  /// `abort` counts when the headers are available. At Closed the Result is known.
  std::function<void(TInternetHttpRequest &, bool &abort)> OnStateChange;
  std::function<void(TInternetHttpRequest &)> OnProgress;
  /// The server waits until it has returned.
  std::function<void(TInternetHttpRequest &, std::string_view bytes)> OnDownload;

  void Open();
  /// Ends it with the event of Closed, or quietly without any.
  void Cancel(bool quiet = false);
  bool GetActive() const { return State != RequestState::Idle && State != RequestState::Closed; }

  RequestState State = RequestState::Idle;
  RequestResult Result = RequestResult::None;
  int64_t TotalBytes = 0;
  int Percent = 0; // 0 while the length isn't known
  TInternetHttpHeaders ResponseHeaders;
  int ErrorCode = 0;
  std::string ErrorText; // for people

private:
  struct TOutcome {
    RequestResult result = RequestResult::Cancelled;
    int error = 0;
    std::string text;
  };
  class TExchange;
  bool HeaderReceived(const TInternetHttpHeaders &headers, const std::stop_token &stop);
  bool Received(const std::string &bytes);
  void Close(const TOutcome &outcome);
  TJobs &jobs_;
  const TInternetSession &session_;
  TJobHandle job_;
};
