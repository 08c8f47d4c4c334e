#include "online/CheckDNS.h"
#include "online/ProxyAuthenticate.h"
#include "session/AskUnlessNoMore.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"

using namespace std::chrono_literals;

namespace {

constexpr int MostTries = 5, SecondsHeld = 60;
constexpr int FirstAccount = 3, LastAccount = 8; // kinds whose messages the domain matters for

/// "x.y" isn't typed to its end.
bool CanBeAsked(const std::string &domain) {
  const size_t point = domain.rfind('.');
  return point != std::string::npos && point > 0 && domain.size() - point > 2 && !IsIp(domain);
}

} // namespace

void TCheckDNSEvents::CheckDNS_ErrorGest(const std::string &address) {
  const TAccountAnswer &account = session_.Account;
  const auto &routing = session_.Campaign.Preferences.Routing;
  const bool matters = account.AccountType >= FirstAccount && account.AccountType <= LastAccount &&
                       !(routing.Use && routing.Authenticated) && account.AccountNumber >= 0;
  if (matters) return Check(address);
  Clock->Stop();
  CheckDNS_Hotfix(false);
}

void TCheckDNSEvents::Check(const std::string &address) {
  if (TrimView(address).empty()) { // nobody can believe in that either
    Clock->Stop();
    last_ = {};
    lastDomain_.clear();
    return CheckDNS_Hotfix(true);
  }
  const size_t at = address.find('@');
  domain_ = at == std::string::npos ? "" : LowerText(Trim(std::string_view(address).substr(at + 1)));
  retryCount_ = 0;
  job_.Drop(); // it was about another one
  Clock->Start(2s, [this] { CheckDNSTimerEvent(); });
}

void TCheckDNSEvents::CheckDNSTimerEvent() {
  if (!CanBeAsked(domain_)) return CheckDNS_Hotfix(false);
  const TDateTime now = Clock->Now();
  const bool isFresh =
      domain_ == lastDomain_ && lastCheckTime_ && now >= lastCheckTime_ && now < IncSecond(lastCheckTime_, SecondsHeld);
  if (!isFresh) return LaunchThread();
  CheckDNS_Hotfix(!last_.IsGood());
  Invite();
}

void TCheckDNSEvents::LaunchThread() {
  const auto services =
      MakeServices
          ? MakeServices()
          : std::make_shared<THttpWebServices>(THttpWebServices::TServer{
                .PreviewUrl = "",
                .DnsUrl = LocUrl("~CheckDNSwebservice"),
                .TimeOut = session_.Options.TimeOut_Com,
                .Proxy = TProxyAuthenticate::InitProxyAuthenticate(session_.Folders.ApplicationData()).Authenticate(),
                .Secret = tracking_.Secret()});
  job_ = session_.Jobs.Start<TAnswer>(
      [services, account = session_.Account.AccountNumber, domain = domain_](TJob &job, TAnswer &answer) {
        answer.Result = services->CheckDomain(account, domain, answer.Results, job.Stop());
      },
      {.OnEnd = [this](const TAnswer &answer) { TwsEndJob(answer); }});
}

void TCheckDNSEvents::TwsEndJob(const TAnswer &answer) {
  if (answer.Result != 0) {
    if (++retryCount_ < MostTries) Clock->Start(2s, [this] { CheckDNSTimerEvent(); });
    return;
  }
  lastDomain_ = domain_;
  lastCheckTime_ = Clock->Now();
  last_ = answer.Results;
  CheckDNS_Hotfix(!last_.IsGood());
  QTimer::singleShot(0, this, &TCheckDNSEvents::Invite); // it asks, so the job must have ended
}

void TCheckDNSEvents::Invite() {
  if (last_.IsGood() || IsHeaderShown() || invitedFor_ == domain_) return;
  if (!MayInvite()) return Clock->Start(2s, [this] { Invite(); });
  invitedFor_ = domain_;
  const TActQuestion question{.text = Loc("qsCheckDNSNotOnHeaderFields"),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .picture = Picture::Information,
                              .acts = {"qsCheckDNSShowHeaderFields"},
                              .leave = "qsCheckDNSStayWhereIam",
                              .html = true,
                              .noMoreText = Loc("qsCheckDNSNomore")};
  if (AskUnlessNoMore(session_.Questions, NoMore::SenderDomain, question, std::nullopt))
    emit PageWanted("nbpMessage", "tsHeader");
}

void TCheckDNSEvents::CheckDNS_Hotfix(bool show) {
  isShown_ = show;
  emit HotfixChanged(show);
}

void TCheckDNSEvents::CheckDNS_ErrorGestDetails() {
  const auto word = [](bool passed) { return Loc(passed ? "qsCheckDNSDetailsPASS" : "qsCheckDNSDetailsFAIL"); };
  const TActQuestion question{
      .text = LocFormat("qsCheckDNSDetails", word(last_.HasSpf), word(last_.LetsServersSend), word(last_.HasDkimKey)),
      .caption = Loc("qsDialogCaptionAttention"),
      .picture = Picture::Information,
      .acts = {"qsCheckDNSShowProperties"},
      .leave = "qsClose",
      .html = true};
  if (AskAct(session_.Ask, question)) emit PageWanted("nbpEnvoi", "tsSendProperties");
}
