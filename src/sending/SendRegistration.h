// What the online service must know before a campaign leaves, step by step: may the account do what the campaign asks for
// (CheckAccount), do the company's own link addresses lead to the service (CheckPersoTrkLinks), a session for the campaign
// (ServerCampaignSessionCreate), and the list of links to follow (SendTrackingLinks). Each step begins with the answer
// to the one before. People are asked where the account doesn't allow something.
//
// At its end the order's message has the addresses by which recipients reach the service.
#pragma once
#include "online/TrackingActions.h"
#include "sending/SendDialogs.h"
#include "sending/SendOrder.h"
#include "session/Session.h"
#include <functional>
#include <string>

class TSendRegistration {
public:
  /// `error` is for the person; empty together with `ok` false when they gave up.
  using TOnEnd = std::function<void(bool ok, const std::string &error)>;
  TSendRegistration(TSession &session, TTrackingActions &tracking) : session_(session), tracking_(tracking) {}

  /// Answers once, later. Dropping this object ends it without an answer. The order must outlive it.
  void Start(TSendOrder &order, TSendDialogs &dialogs, TOnEnd onEnd);
  /// What is asked and told, in lines for the record of the send.
  std::function<void(const std::string &line)> OnRecord;
  bool Running() const { return static_cast<bool>(onEnd_); }
  void Cancel();

private:
  enum class OwnLink { Hits, Unsubscribe };
  void CheckAccount();
  void TrackingCheckEvent2(const TTrackingAnswer &answer);
  bool MaySendTracked(bool isCheck);
  bool MaySendWithoutRecord();
  bool MaySendRouted();
  bool MayCostMore();
  void Record(const char *what, const TCheckRegisterInfos &infos) const;
  bool MayUseAnalytics();
  bool LinksReachPeople();
  void SetLinksAddress();
  void CheckPersoTrkLinks();
  void TestOwnLink(OwnLink link, const std::string &address);
  void OwnLinkAnswered(OwnLink link, const TTrackingAnswer &answer);
  void ErrorPersoTrkLinks(const TTrackingAnswer &answer);
  void ServerCampaignSessionCreate();
  void TrackingEvent2(const TTrackingAnswer &answer);
  std::string Analytics() const;
  void KeepLinksOfMails();
  bool SendTrackingLinks();
  void HttpPostEvent2(const TTrackingAnswer &answer);
  bool IsLinksListAcceptedByServer(const TTrackingAnswer &answer) const;
  void SwitchTrackingOff(bool forNow);
  bool IsTracked() const { return order_->Message.Tracking.Active; }
  bool IsRouted() const { return session_.Campaign.Preferences.Routing.Use; }
  TCheckRegisterInfos RequestInfos(KindOfRequest kind) const;
  std::string SessionParams() const;
  /// Ends the chain. Nobody may touch this object afterwards.
  void End(bool ok, const std::string &error = "");
  /// After the web engine, a job's callback or whatever called has returned.
  template <class TNext> TTrackingActions::TOnEnd Then(TNext next);

  TSession &session_;
  TTrackingActions &tracking_;
  TSendDialogs *dialogs_ = nullptr;
  TSendOrder *order_ = nullptr;
  TOnEnd onEnd_;
  TJobHandle request_;
  std::string newLinks_, ownLinksReport_;
  int redirections_ = 0;
};
