// Whether mail servers will believe that messages come from the domain of the sender's address. The online service looks
// it up, two seconds after the last letter; the header page shows what came of it, and the person is invited there once
// for each domain.
//
// The last answer holds for a minute. Where nobody can tell, there is no warning.
#pragma once
#include "jobs/Clock.h"
#include "online/TrackingActions.h"
#include "online/WebServices.h"
#include "session/Session.h"
#include <QObject>
#include <memory>

class TCheckDNSEvents : public QObject {
  Q_OBJECT
public:
  TCheckDNSEvents(TSession &session, TTrackingActions &tracking) : session_(session), tracking_(tracking) {}

  /// Tests set these two.
  std::shared_ptr<TClock> Clock = std::make_shared<TClock>();
  std::function<std::shared_ptr<TWebServices>()> MakeServices;
  /// The person sees the warning by itself, and isn't invited.
  std::function<bool()> IsHeaderShown = [] { return false; };

  /// No other dialog is open: the invitation would take what is typed there. It waits.
  std::function<bool()> MayInvite = [] { return true; };

  /// The sender's address is another one, or comes into view.
  void CheckDNS_ErrorGest(const std::string &address);
  /// What is missing, in words. It opens a dialog: to be called from posted code.
  void CheckDNS_ErrorGestDetails();
  bool IsWarningShown() const { return isShown_; }

signals:
  void HotfixChanged(bool show);
  void PageWanted(const std::string &page, const std::string &tab);

private:
  void Check(const std::string &address);
  void CheckDNSTimerEvent();
  void LaunchThread();
  struct TAnswer {
    int Result = 1;
    TDomainResults Results;
  };
  void TwsEndJob(const TAnswer &answer);
  void Invite();
  void CheckDNS_Hotfix(bool show);

  TSession &session_;
  TTrackingActions &tracking_;
  std::string domain_, lastDomain_, invitedFor_;
  TDateTime lastCheckTime_;
  TDomainResults last_;
  int retryCount_ = 0;
  bool isShown_ = false;
  TJobHandle job_;
};
