#include "online/TrackingActions.h"
#include "base/Errors.h"
#include "online/AccountTexts.h"
#include "online/LocalServers.h"
#include "online/ProxyAuthenticate.h"
#include "shared/Loc.h"
#include "shared/ServiceSecret.h"
#include "shared/Services.h"
#include <sstream>

namespace {

constexpr int wrongKey = 403;

TrackingResult ResultOf(int status) { return status == 200 ? TrackingResult::Done : TrackingResult::Failed; }

TTrackingAnswer EndPreviewRegisterJob(TSession &, TCheckRegisterResult &result) {
  return {.Result = ResultOf(result.Status),
          .LastStatus = result.Status,
          .LastErrorText = result.ErrorText,
          .LastErrorCode = result.ErrorNumber,
          .AnswerText = result.Answer,
          .Account = result.Account};
}

TTrackingAnswer EndCheckRegisterJob(TSession &session, TCheckRegisterResult &result) {
  if (!result.Account.IsAtLinks && result.Account.wwwRoot == session.Account.wwwRoot)
    result.Account.IsAtLinks = session.Account.IsAtLinks;
  if (ResultOf(result.Status) != TrackingResult::Done) result.Account.Failure = ServiceFailure(result.Status);
  session.TakeAccount(result.Account);
  return EndPreviewRegisterJob(session, result);
}

TTrackingAnswer EndTestUrlJob(TSession &, TTestUrlResult &result) {
  return {.Result = ResultOf(result.Status),
          .LastStatus = result.Status,
          .LastErrorText = result.ErrorText,
          .LastErrorCode = result.ErrorNumber,
          .AnswerText = result.Answer,
          .TestedUrl = result.Url,
          .RedirectUrl = result.Redirect};
}

TTrackingAnswer EndHttpPost(TSession &, THttpAnswer &result) {
  return {.Result = TrackingResult::Done, .LastStatus = result.Status, .AnswerText = result.Answer};
}

} // namespace

bool IsServiceRefusal(int status) { return IsKeyRefused(status) || status == HttpResult::NotTrusted; }

bool IsKeyRefused(int status) { return status == wrongKey; }

std::string ServiceFailure(int status) {
  if (status == wrongKey) return Loc("qsServiceSecretUnknown");
  if (status / 100 == 5) return Loc("qsServiceFailing");
  if (status == HttpResult::NotTrusted) return Loc("qsServiceNotTrusted");
  return Loc(IsLoopback(LocUrl("~qvservice")) ? "qsServiceNotStarted" : "qsTrackingAccessError");
}

TCredentials TTrackingActions::ProxyLogin() const {
  return TProxyAuthenticate::InitProxyAuthenticate(session_.Folders.ApplicationData()).Authenticate();
}

std::string SecretIn(const std::string &applicationData) {
  try {
    return ServiceSecret(ServiceSecretFolder(applicationData));
  } catch (const ETovarelle &) {
    return "";
  }
}

std::string TTrackingActions::Secret() const { return SecretIn(session_.Folders.ApplicationData()); }

std::shared_ptr<void> TTrackingActions::Wait() {
  if (++*running_ == 1 && OnWaiting) OnWaiting(true);
  // The last request may end after this object.
  return {nullptr, [this, running = std::weak_ptr<int>(running_)](void *) {
            const auto count = running.lock();
            if (count && --*count == 0 && OnWaiting) OnWaiting(false);
          }};
}

bool TTrackingActions::IsSilent() const {
  return *silentSince_ && TClock::now() - **silentSince_ < std::chrono::minutes(1);
}

/// One that refuses at once costs nobody time, and may be started meanwhile.
void TTrackingActions::Note(TMoment &silentSince, TClock::time_point asked, int status) {
  const auto now = TClock::now();
  const bool isSilent = status == HttpResult::NotExchanged && now - asked > std::chrono::seconds(3);
  silentSince = isSilent ? TMoment(now) : std::nullopt;
}

template <class TResult>
TJobCallbacks<TResult> TTrackingActions::EndWith(TTrackingAnswer (*take)(TSession &, TResult &), TOnEnd onEnd,
                                                 bool isAwaited) {
  return {.OnEnd = [&session = session_, take, onEnd = std::move(onEnd),
                    waiting = isAwaited ? Wait() : nullptr](TResult &result) mutable {
    const TTrackingAnswer answer = take(session, result);
    waiting.reset();
    if (onEnd) onEnd(answer);
  }};
}

TJobHandle TTrackingActions::TellOffline(TOnEnd onEnd) {
  return session_.Jobs.Start<TTrackingAnswer>([](TJob &, TTrackingAnswer &) {},
                                              {.OnEnd = [onEnd = std::move(onEnd)](const TTrackingAnswer &) {
                                                if (onEnd) onEnd({.Result = TrackingResult::Offline});
                                              }});
}

TJobHandle TTrackingActions::CheckRegister(const TCheckRegisterInfos &infos, TOnEnd onEnd) {
  if (!internet_.CanReach(Loc("~qvservice"))) {
    if (!infos.DRC) session_.Account.Failure = ServiceFailure(0);
    return TellOffline(std::move(onEnd));
  }
  const auto tell = [&session = session_, before = session_.Account.AccountType, changed = OnAccountChanged,
                     onEnd = std::move(onEnd), silentSince = silentSince_,
                     asked = TClock::now()](const TTrackingAnswer &answer) {
    Note(*silentSince, asked, answer.LastStatus);
    if (onEnd) onEnd(answer);
    if (changed && session.Account.AccountType != before) changed();
  };
  return ::CheckRegister(
      session_.Jobs,
      {.Infos = infos, .TimeOut = session_.Options.TimeOut_Com, .Proxy = ProxyLogin(), .Secret = Secret()},
      EndWith(infos.DRC ? &EndPreviewRegisterJob : &EndCheckRegisterJob, tell, infos.IsAwaited));
}

void TTrackingActions::AskForAccount(TOnEnd onEnd) {
  account_ = CheckRegister({.KindOfRequest = KindOfRequest::Account}, std::move(onEnd));
}

TJobHandle TTrackingActions::TestUrl(const TTestUrlInfos &infos, TOnEnd onEnd) {
  std::string url = infos.Url;
  const bool toService = infos.ToService || url.empty();
  if (url.empty()) {
    const TUrlParts server = ParseURL(session_.Account.GetUrl);
    url = (server.Secure ? "https://" : "http://") + server.Host + ":" + server.Port;
  }
  if (!internet_.CanReach(url)) return TellOffline(std::move(onEnd));
  return ::TestUrl(session_.Jobs,
                   {.Url = url,
                    .TimeOut = session_.Options.TimeOut_Check,
                    .Proxy = ProxyLogin(),
                    .Secret = toService ? Secret() : "",
                    .LocalServers = toService ? std::nullopt : std::optional(TLocalServers::Of(session_.Account)),
                    .NoHeaders = infos.BodyOnly,
                    .FollowRedirects = infos.FollowRedirects,
                    .UseCache = infos.UseCache},
                   EndWith(&EndTestUrlJob, std::move(onEnd), infos.IsAwaited));
}

TJobHandle TTrackingActions::HttpPost(const THttpPostInfos &infos, TOnEnd onEnd) {
  if (!internet_.CanReach("http://" + infos.Host)) return TellOffline(std::move(onEnd));
  TPostHttpParams request;
  request.Host = infos.Host;
  request.Port = infos.Port;
  request.Secure = infos.Secure;
  request.Path = infos.Path;
  request.Referrer = infos.Referrer;
  request.Headers = infos.Headers;
  request.Body = infos.Body;
  request.Timeout = session_.Options.TimeOut_Check;
  request.Proxy = ProxyLogin();
  request.ServiceSecret = Secret();
  return ::HttpPost(session_.Jobs, std::move(request), EndWith(&EndHttpPost, std::move(onEnd)));
}

static bool IsTaken(const TTrackingAnswer &answer) {
  return answer.Result == TrackingResult::Done && answer.LastStatus == 200;
}

std::string TTrackingActions::LinksAddress() const {
  const std::string &url = session_.Account.HitUrl;
  return url.substr(0, url.rfind("/qv/ev"));
}

void TTrackingActions::ChangeLinksAddress(std::string address) {
  linksAddress_ = ChangeLinksAddress(std::move(address), [this](const TTrackingAnswer &answer) {
    if (IsTaken(answer)) TakeLinksAddress();
  });
}

TJobHandle TTrackingActions::ChangeLinksAddress(std::string address, TOnEnd onEnd) {
  if (!address.empty() && address.find("://") == std::string::npos) address = "https://" + address; // as people say it
  const TUrlParts service = ParseURL(LocUrl("~qvserviceAddress"));
  return HttpPost({.Host = service.Host,
                   .Port = service.Port,
                   .Path = service.Path,
                   .Body = std::make_shared<std::istringstream>(address),
                   .Secure = service.Secure},
                  [this, onEnd = std::move(onEnd)](const TTrackingAnswer &answer) {
                    if (!IsTaken(answer))
                      session_.Ask.Tell(answer.LastStatus == 409   ? Loc("qsLinksAddressFixed")
                                        : answer.LastStatus == 400 ? Loc("qsLinksAddressWrong")
                                                                   : ServiceFailure(answer.LastStatus),
                                        Picture::Error);
                    onEnd(answer);
                  });
}

void TTrackingActions::TakeLinksAddress() {
  linksAddress_ = CheckRegister({.TriesLinks = true}, [this](const TTrackingAnswer &) {
    if (const std::string warning = LinksWarning(session_.Account); !warning.empty()) session_.Ask.Tell(warning);
  });
}
