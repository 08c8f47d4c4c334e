#include "online/LinkCheck.h"
#include "online/ProxyAuthenticate.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <utility>

namespace {

constexpr std::string_view notTested = "-1", unsubscribePlaceholder = "http://YourUnsubscribeLink";
constexpr size_t atOnce = 16; // a message often has all its links at one site, which must not take us for an attack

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

/// Asks for one link at a time.
class TLinkCheck::TAsking {
public:
  explicit TAsking(TLinkCheck &check) : check_(check), request_(check.session_.Jobs, check.requests_) {
    request_.OnStateChange = [this](TInternetHttpRequest &request, bool &abort) { CheckStateChange(request, abort); };
    giveUp_.setSingleShot(true);
    next_.setSingleShot(true);
    QObject::connect(&giveUp_, &QTimer::timeout, [this] {
      timedOut_ = true;
      request_.Cancel();
    });
    QObject::connect(&next_, &QTimer::timeout, [this] { check_.StartNext(*this); });
  }
  ~TAsking() { request_.Cancel(true); }

  size_t Index = 0;
  /// Posted, so that no step runs inside another.
  void Next() { next_.start(0); }

  void CheckWeb(const std::string &url) {
    timedOut_ = false;
    request_.ProxyIdentification = check_.proxyLogin_;
    request_.LocalServers = check_.localServers_;
    request_.Url = url;
    request_.Open();
    giveUp_.start(2 * check_.requests_.Timeout);
  }

  void TestFTPSiteAccess(const std::string &url) {
    const TFtpAddress address = ParseFTPURL(url);
    TFtpUpload test;
    test.TestOnly = true;
    test.HostName = address.Host;
    test.Port = address.Port;
    test.ftpFile = address.Path;
    test.Timeout = 5000;
    if (address.User.empty()) test.LogInAnonymously();
    else test.UserName = address.User, test.Password = address.Password;
    test.ProxyHttp = check_.proxyLogin_;
    test.LocalServers = check_.localServers_;
    ftp_ = StartFtpUpload(check_.session_.Jobs, test,
                          {.OnEnd = [this](const TFtpResult &result) { check_.Finish(*this, FtpResultText(result)); }});
  }

private:
  void CheckStateChange(const TInternetHttpRequest &request, bool &abort) {
    abort = request.State == RequestState::HeadersAvailable; // its content doesn't matter
    if (request.State != RequestState::Closed) return;
    giveUp_.stop();
    const int status = request.ResponseHeaders.StatusCode;
    check_.Finish(*this, status != 0 ? std::to_string(status)
                         : timedOut_
                             ? "Timeout"
                             : "[" + std::to_string(request.ErrorCode) + "] " + TrimCtrlChars(request.ErrorText));
  }

  TLinkCheck &check_;
  TInternetHttpRequest request_;
  TJobHandle ftp_;
  QTimer giveUp_, next_;
  bool timedOut_ = false;
};

TLinkCheck::TLinkCheck(TSession &session, const TInternetContext &internet) : session_(session), internet_(internet) {}
TLinkCheck::~TLinkCheck() = default;

bool TLinkCheck::InitCheck(std::vector<std::string> addresses) {
  if (std::exchange(running_, true)) return false;
  addresses_ = std::move(addresses);
  next_ = finished_ = 0;
  requests_.Timeout = session_.Options.TimeOut_Check;
  proxyLogin_ = TProxyAuthenticate::InitProxyAuthenticate(session_.Folders.ApplicationData()).Authenticate();
  localServers_ = TLocalServers::Of(session_.Account);
  localServers_.Network = false; // no reader reaches it, and many devices obey whoever asks for a page
  const size_t count = std::clamp<size_t>(addresses_.size(), 1, atOnce);
  while (asking_.size() < count) asking_.push_back(std::make_unique<TAsking>(*this));
  for (const auto &asking : asking_) asking->Next();
  return true;
}

void TLinkCheck::Cancel() {
  asking_.clear();
  running_ = false;
}

void TLinkCheck::StartNext(TAsking &asking) {
  if (next_ == addresses_.size()) {
    if (finished_ < next_ || !std::exchange(running_, false)) return;
    if (const auto end = OnEnd) end();
    return;
  }
  asking.Index = next_++;
  const std::string &url = addresses_[asking.Index];
  const bool ftp = BeginsNoCase(url, "ftp://"), web = BeginsNoCase(url, "http://") || BeginsNoCase(url, "https://");
  const std::string host = ftp ? "http" + url.substr(3) : url;
  if ((!ftp && !web) || EqualNoCase(url, unsubscribePlaceholder) || !internet_.CanReach(host))
    return Finish(asking, std::string(notTested));
  if (ftp) asking.TestFTPSiteAccess(url);
  else asking.CheckWeb(url);
}

void TLinkCheck::Finish(TAsking &asking, const std::string &result) {
  ++finished_;
  const size_t index = asking.Index;
  asking.Next();
  if (const auto tell = OnResult) tell(index, result);
}
