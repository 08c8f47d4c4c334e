#include "online/LinkCheck.h"
#include "online/ProxyAuthenticate.h"
#include "shared/Loc.h"
#include "shared/Machine.h"
#include "shared/Strings.h"

namespace {

constexpr std::string_view notTested = "-1", unsubscribePlaceholder = "http://YourUnsubscribeLink";

/// "qsHttpOk 230 text" or "[530] text", as the links grid shows it.
std::string FtpResultText(const TFtpResult &result) {
  std::string text = TrimCtrlChars(result.LastFtpError), code;
  if (const std::string first = text.substr(0, text.find(' ')); IsNumeric(first) && !first.empty()) {
    code = first;
    text = Trim(std::string_view(text).substr(first.size()));
  }
  if (result.State != FtpState::Error && result.State != FtpState::Cancelled) return Loc("qsHttpOk") + " " + text;
  if (text.empty()) return Loc("qsHttpUnknownError");
  return code.empty() ? text : "[" + code + "] " + text;
}

} // namespace

TLinkCheck::TLinkCheck(TSession &session, const TInternetContext &internet)
    : session_(session), internet_(internet), request_(session.Jobs, requests_) {
  request_.OnStateChange = [this](TInternetHttpRequest &request, bool &abort) { CheckStateChange(request, abort); };
  giveUp_.setSingleShot(true);
  next_.setSingleShot(true);
  QObject::connect(&giveUp_, &QTimer::timeout, [this] {
    timedOut_ = true;
    request_.Cancel();
  });
  QObject::connect(&next_, &QTimer::timeout, [this] { NextCheck(); });
}

bool TLinkCheck::InitCheck(std::vector<std::string> addresses) {
  if (running_) return false;
  running_ = true;
  addresses_ = std::move(addresses);
  index_ = 0;
  requests_.Timeout = session_.Options.TimeOut_Check;
  request_.ProxyIdentification =
      TProxyAuthenticate::InitProxyAuthenticate(session_.Folders.ApplicationData()).Authenticate();
  request_.LocalServers = TLocalServers::Of(session_.Account);
  next_.start(0);
  return true;
}

void TLinkCheck::Cancel() {
  request_.Cancel(true);
  ftp_.Drop();
  giveUp_.stop();
  next_.stop();
  running_ = false;
}

void TLinkCheck::NextCheck() {
  if (index_ == addresses_.size()) {
    running_ = false;
    if (const auto end = OnEnd) end();
    return;
  }
  const std::string &url = addresses_[index_];
  const bool ftp = BeginsNoCase(url, "ftp://"), web = BeginsNoCase(url, "http://") || BeginsNoCase(url, "https://");
  const std::string host = ftp ? "http" + url.substr(3) : url;
  if ((!ftp && !web) || EqualNoCase(url, unsubscribePlaceholder) || !internet_.CanReach(host))
    return Finish(std::string(notTested));
  if (ftp) TestFTPSiteAccess(url);
  else CheckWeb(url);
}

void TLinkCheck::CheckWeb(const std::string &url) {
  timedOut_ = false;
  request_.Url = url;
  request_.Open();
  giveUp_.start(2 * requests_.Timeout);
}

void TLinkCheck::CheckStateChange(TInternetHttpRequest &request, bool &abort) {
  abort = request.State == RequestState::HeadersAvailable; // its content doesn't matter
  if (request.State != RequestState::Closed) return;
  giveUp_.stop();
  if (request.ResponseHeaders.StatusCode != 0) return Finish(std::to_string(request.ResponseHeaders.StatusCode));
  Finish(timedOut_ ? "Timeout" : "[" + std::to_string(request.ErrorCode) + "] " + TrimCtrlChars(request.ErrorText));
}

void TLinkCheck::TestFTPSiteAccess(const std::string &url) {
  const TFtpAddress address = ParseFTPURL(url);
  TFtpUpload test;
  test.TestOnly = true;
  test.HostName = address.Host;
  test.Port = address.Port;
  test.ftpFile = address.Path;
  test.Timeout = 5000;
  test.UserName = address.User;
  test.Password = address.Password;
  if (address.User.empty()) {
    test.UserName = "anonymous";
    test.Password = "Kwidon@" + GetHostName(); // an address, as anonymous logins expect
  }
  test.ProxyHttp = request_.ProxyIdentification;
  test.LocalServers = request_.LocalServers;
  ftp_ = StartFtpUpload(session_.Jobs, test,
                        {.OnEnd = [this](const TFtpResult &result) { Finish(FtpResultText(result)); }});
}

void TLinkCheck::Finish(const std::string &result) {
  const size_t index = index_++;
  next_.start(0); // posted, so that no step runs inside another
  if (const auto tell = OnResult) tell(index, result);
}

std::string AddressToCheck(const TMessageSnapshot &campaign, const std::string &url, const std::string &sender) {
  const TTrackingInfos &tracking = campaign.Tracking;
  const bool servicePage =
      tracking.UsbKind == UnsubscribeKind::Service || tracking.UsbKind == UnsubscribeKind::ServiceConfirmed;
  const TTrackedLink *link = campaign.Links.Find(url);
  const bool unsubscribes = EqualNoCase(url, unsubscribePlaceholder) || (link && link->Tracked && link->Unsubscribe);
  if (!tracking.Active || !servicePage || !unsubscribes) return url;
  return tracking.UsbUrl + std::to_string(tracking.UsbTheme) + "/usb.htm?l=" + InterfaceLanguage() +
         "&p=cf&mel={Email}&adm=" + sender;
}
