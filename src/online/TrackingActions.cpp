#include "online/TrackingActions.h"
#include "online/ProxyAuthenticate.h"
#include "shared/Ini.h"
#include "shared/Loc.h"

TTrackingActions::TTrackingActions(TJobs &jobs, const TInternetContext &internet, std::string applicationData,
                                   TAccountAnswer &account)
    : Account(account), jobs_(jobs), internet_(internet), applicationData_(std::move(applicationData)) {}

bool TTrackingActions::StartAllowed(const std::string &url) {
  if (internet_.CanReach(url)) return true;
  if (const TOnEnd onEnd = OnEnd) onEnd(*this, TrackingResult::Offline);
  return false;
}

int TTrackingActions::CheckTimeout() const {
  return static_cast<int>(TIni::FromFile(applicationData_ + "Options.Ini").ReadInteger("HOT", "TimeOut_Check", 5000));
}

TCredentials TTrackingActions::ProxyLogin() const {
  return TProxyAuthenticate::InitProxyAuthenticate(applicationData_).Authenticate();
}

void TTrackingActions::Wait(bool waiting) const {
  if (OnWaiting) OnWaiting(waiting);
}

template <class TResult>
TJobCallbacks<TResult> TTrackingActions::EndWith(TrackingResult (TTrackingActions::*take)(TResult &)) {
  return {.OnEnd = [this, take, onEnd = OnEnd](TResult &result) {
    Wait(false);
    const TrackingResult code = (this->*take)(result);
    if (onEnd) onEnd(*this, code);
  }};
}

void TTrackingActions::CheckRegister(const TCheckRegisterInfos &infos) {
  if (!StartAllowed(Loc("~qvservice"))) return;
  job_ = ::CheckRegister(jobs_, {.Infos = infos, .TimeOut = TIMEOUTTRACK, .Proxy = ProxyLogin()},
                         EndWith(&TTrackingActions::EndCheckRegisterJob));
  Wait(true);
}

void TTrackingActions::TestUrl(const TTestUrlInfos &infos) {
  std::string url = infos.Url;
  if (url.empty()) {
    const TUrlParts server = ParseURL(Account.GetUrl);
    url = (server.Secure ? "https://" : "http://") + server.Host + ":" + server.Port;
  }
  if (!StartAllowed(url)) return;
  job_ = ::TestUrl(jobs_,
                   {.Url = url,
                    .TimeOut = CheckTimeout(),
                    .Proxy = ProxyLogin(),
                    .NoHeaders = infos.BodyOnly,
                    .FollowRedirects = infos.FollowRedirects,
                    .UseCache = infos.UseCache},
                   EndWith(&TTrackingActions::EndTestUrlJob));
  Wait(true);
}

void TTrackingActions::HttpPost(const THttpPostInfos &infos) {
  if (!StartAllowed("http://" + infos.Host)) return;
  TPostHttpParams request;
  request.Host = infos.Host;
  request.Port = infos.Port;
  request.Secure = infos.Secure;
  request.Path = infos.Path;
  request.Referrer = infos.Referrer;
  request.Headers = infos.Headers;
  request.Body = infos.Body;
  request.Timeout = CheckTimeout();
  request.Proxy = ProxyLogin();
  job_ = ::HttpPost(jobs_, std::move(request), EndWith(&TTrackingActions::EndHttpPost));
  Wait(true);
}

TrackingResult TTrackingActions::EndCheckRegisterJob(TCheckRegisterResult &result) {
  LastStatus = result.Status;
  LastErrorText = result.ErrorText;
  LastErrorCode = result.ErrorNumber;
  RawAnswer = result.Answer;
  Account = result.Account;
  return result.Status == 200 ? TrackingResult::Done : TrackingResult::Failed;
}

TrackingResult TTrackingActions::EndTestUrlJob(TTestUrlResult &result) {
  LastStatus = result.Status;
  LastErrorText = result.ErrorText;
  LastErrorCode = result.ErrorNumber;
  AnswerText = result.Answer;
  TestedUrl = result.Url;
  RedirectUrl = result.Redirect;
  return result.Status == 200 ? TrackingResult::Done : TrackingResult::Failed;
}

TrackingResult TTrackingActions::EndHttpPost(THttpAnswer &result) {
  LastStatus = result.Status;
  AnswerText = result.Answer;
  return TrackingResult::Done;
}
