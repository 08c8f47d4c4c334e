#include "base/Files.h"
#include "online/AnswerText.h"
#include "online/HttpExchange.h"
#include "online/IECache.h"
#include "online/ProxyAuthenticate.h"
#include "shared/Loc.h"
#include <algorithm>
#include <array>
#include <sstream>

namespace {

struct TRequest {
  TRequestHttpParams &params;
  std::optional<TCacheEntry> cached = std::nullopt;
  TCredentials serverLogin = {};

  bool MayUseCache() const { return params.UseCache && params.IsGet; }
  std::string Address() const { return RequestAddress(params, params.Path); }
  void Log(std::string_view text) const {
    if (params.OnLog) params.OnLog(text);
  }
};

void SetUpRequest(const TRequest &request, THttpExchange &exchange) {
  const TRequestHttpParams &params = request.params;
  TTransfer &transfer = exchange.Transfer;
  transfer.Set(CURLOPT_FOLLOWLOCATION, params.FollowRedirects ? 1L : 0L);
  transfer.Set(CURLOPT_MAXREDIRS, 10L);
  if (!params.IsGet) {
    transfer.Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(params.PostData.size()));
    transfer.Set(CURLOPT_POSTFIELDS, params.PostData.data());
  }
  if (!request.serverLogin.userName.empty()) {
    transfer.Set(CURLOPT_USERNAME, request.serverLogin.userName);
    transfer.Set(CURLOPT_PASSWORD, request.serverLogin.password);
    transfer.Set(CURLOPT_HTTPAUTH, CURLAUTH_ANY);
  }
  if (!params.UseCache) {
    transfer.AddHeaders("Pragma: no-cache\r\nCache-Control: no-cache");
  }
  if (request.cached) {
    const auto validate = [&](const char *header, std::string_view ours) {
      const std::string value = HeaderValue(request.cached->HeaderInfo, header);
      if (!value.empty()) transfer.AddHeader(std::string(ours) + ": " + value);
    };
    validate("ETag", "If-None-Match");
    validate("Last-Modified", "If-Modified-Since");
  }
}

/// A stored answer stands for the server's.
int AnswerFromCache(const TRequest &request) {
  TRequestHttpParams &params = request.params;
  std::string content = ReadFile(request.cached->LocalFileName);
  params.ResponseHeaders = request.cached->HeaderInfo;
  params.LastModified = request.cached->LastModifiedTime;
  if (params.FileName.empty()) params.Content = std::move(content);
  else WriteFile(params.FileName, content);
  request.Log("reqhttp.FromCache");
  return 200;
}

/// The body becomes the file that was asked for, if its filter leaves anything of it.
void SaveAnswer(TRequestHttpParams &params, TAnswerBody &body) {
  if (body.Empty()) return;
  const std::string &written = body.Written();
  if (params.OnSaveFilter) params.OnSaveFilter(written, params.SaveFilterResult);
  if (params.SaveFilterResult != 0) params.Content = ReadFile(written);
  if (FileSize(written) > 0) body.Commit();
}

int TakeAnswer(const TRequest &request, THttpExchange &exchange, int status) {
  TRequestHttpParams &params = request.params;
  params.ResponseHeaders = exchange.Headers;
  params.Location = HeaderValue(exchange.Headers, "Location");
  const auto modified = exchange.Transfer.Info<curl_off_t>(CURLINFO_FILETIME_T);
  params.LastModified = modified > 0 ? UTCToLocal(TDateTime::FromUnixTime(modified * 1000)) : TDateTime();

  const bool toFile = !params.FileName.empty() && status / 100 == 2;
  request.Log(toFile ? "reqhttp.ToFile" : "reqhttp.ToMem");
  if (toFile) SaveAnswer(params, exchange.Body);
  else params.Content = exchange.Body.TakeHeld();

  if (status == 200 && request.MayUseCache() && request.serverLogin.userName.empty()) {
    if (toFile) TIECache().StoreFile(request.Address(), exchange.Headers, params.FileName);
    else TIECache().Store(request.Address(), exchange.Headers, params.Content);
  }
  return status;
}

/// Repeats the request as long as a person gives other logins.
THttpAttempt RequestOnce(TRequest &request) {
  TRequestHttpParams &params = request.params;
  std::string proxyRealm;
  for (bool proxyAsked = false;;) {
    request.Log("reqhttp.begin");
    THttpExchange exchange(params, params.Path, params.FileName);
    SetUpRequest(request, exchange);
    request.Log("reqhttp.SendREQ");
    const std::chrono::milliseconds silence(params.Timeout);
    const int status = exchange.Run({silence, silence});
    request.Log("reqhttp.Status");
    if (status >= 1000 || params.Filtered) {
      constexpr std::array final = {CURLE_URL_MALFORMAT, LocalServerRefused, CURLE_FILESIZE_EXCEEDED};
      const bool repeatsNothing = params.IsGet || !exchange.RequestLeft();
      const bool isMute = params.ErrorNumber == CURLE_OPERATION_TIMEDOUT && exchange.Headers.empty();
      const bool mayHelp = !isMute && std::ranges::find(final, params.ErrorNumber) == final.end();
      return {status, status == HttpResult::NotExchanged && repeatsNothing && mayHelp};
    }
    if (status == 304 && request.cached) {
      TIECache().Renew(*request.cached);
      return {AnswerFromCache(request)};
    }
    if (status == 407) proxyRealm = HeaderValue(exchange.Headers, "Proxy-Authenticate");
    // Some proxies refuse a wrong login as if they were the server.
    const bool forProxy = status == 407 || (status == 401 && !proxyRealm.empty() &&
                                            HeaderValue(exchange.Headers, "WWW-Authenticate") == proxyRealm);
    if (proxyAsked && !forProxy) TProxyAuthenticate::Accept(params.Proxy);
    if (status == 407) params.ErrorText = Loc("qsNetErrorProxyLogin");
    if ((status != 401 && status != 407) || !params.OnCredentials) return {TakeAnswer(request, exchange, status)};

    TCredentials &login = forProxy ? params.Proxy : request.serverLogin;
    login.forProxy = forProxy;
    login.server =
        forProxy ? exchange.Transfer.ProxyHost() : ParseURL(exchange.Transfer.TextInfo(CURLINFO_EFFECTIVE_URL)).Host;
    if (!params.OnCredentials(login, forProxy)) return {HttpResult::NoCredentials};
    proxyAsked |= forProxy;
  }
}

} // namespace

int RequestHttp(TRequestHttpParams &params) {
  TRequest request{params};
  params.Location.clear();
  params.ResponseHeaders.clear();
  params.LastModified = {};
  params.SaveFilterResult = params.OnSaveFilter ? -1003 : 0;
  request.Log("qv.RequestHttp in ---->");
  request.Log("url:" + params.Host + " " + params.Port + "\r\nreq:" + params.Path + "\r\nhea:" + params.Headers);

  if (request.MayUseCache()) request.cached = TIECache().GetEntryInfo(request.Address());
  if (request.cached && request.cached->Fresh) return AnswerFromCache(request);

  int number = 0;
  const int result = TryAgain(params.Attempts, params.Stop, [&] {
    const std::string attempt = "qv.RequestHttp " + std::to_string(++number);
    request.Log(attempt);
    const THttpAttempt made = RequestOnce(request);
    request.Log(attempt + " : " + std::to_string(made.Result));
    return made;
  });
  request.Log("Con:" + params.Content + "\r\ntim:" + FormatDateTime("dd/mm/yyyy hh:nn:ss", params.LastModified) +
              "\r\nhea:" + params.ResponseHeaders);
  request.Log("qv.RequestHttp <--- out");
  return result;
}
