// A session that waits for its time at the platform holds the campaign as it was when it was planned, while people go on
// working. This looks after both:
//
//   people   whoever comes onto a blocklist meanwhile is taken out of the session, and out of nothing else there
//   message  when another one is saved, the person hears that the former will leave, and may withdraw the session and
//            plan it anew
#pragma once
#include "recipients/Recipients.h"
#include "routing/RoutingSessions.h"
#include "sending/SendDialogs.h"
#include "session/Session.h"
#include <QObject>
#include <QTimer>
#include <set>
#include <string>
#include <vector>

class TWaitingSessions : public QObject {
  Q_OBJECT
public:
  TWaitingSessions(TSession &session, TRoutingSessions &routing, TSendRooms &rooms);

signals:
  /// The session of this time was withdrawn, and the person wants another one.
  void PlanAnew(TDateTime time);

private:
  struct TBlocked {
    struct TPeople {
      std::string Id;
      std::vector<std::string> Addresses;
    };
    std::vector<TPeople> Sessions;
  };
  bool IsBusy() const;
  void LookForBlocked();
  std::string SessionsAndLists() const;
  void LeaveOut(const TBlocked &blocked);
  void LookAtMessage();
  bool MayWithdraw(const TDelayedRoutingID &waiting) const;
  void Withdraw(const TDelayedRoutingID &waiting);
  void Withdrawn(const TDelayedRoutingID &waiting, RoutingVerdict verdict);

  TSession &session_;
  TRoutingSessions &routing_;
  TSendRooms &rooms_;
  QTimer timer_;
  TJobHandle looking_, telling_;
  std::string seen_;               // sessions and lists as they were when nobody was left to be told of
  std::set<std::string> answered_; // ids and messages about which the person has decided
  bool isAsking_ = false;
};
