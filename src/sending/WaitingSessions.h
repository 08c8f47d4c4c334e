// A session that waits for its time at the platform holds the message and the people as they were when it was planned, while
// people go on working. When another message is saved, or somebody whom the session won't reach since he is new or has got
// another address, the person hears it, and may withdraw the session and plan it anew. He is also asked when the platform has
// lost the session. Who was deleted from the list doesn't get it: TBlockedMeanwhile tells the platform.
//
// It also holds its people, whatever becomes of the list: when another send would write to them too, it is withdrawn first.
#pragma once
#include "deliverability/lists/Rowlists.h"
#include "routing/RoutingSessions.h"
#include "session/Session.h"
#include <QObject>
#include <set>
#include <string>
#include <unordered_set>
#include <vector>

/// A campaign's list for the sessions that it has at the platform.
struct TListNow {
  std::string Folder = {}, Blacklists = {};
  TDataList List = {};
  int64_t PeopleSince = 0; // seconds since 1970, by the clock of the folder: what began before has its own people
};
/// On any thread. Tells all programs who isn't in the list any more while a session still writes to him.
void FindGone(const TListNow &now);

class TWaitingSessions : public QObject {
  Q_OBJECT
public:
  TWaitingSessions(TSession &session, TRoutingSessions &routing, TRowlistSource &lists);

  /// Whether a send of now, or of that time, may begin. When it has to wait for the withdrawal of another, PlanAnew follows.
  bool MaySend(TDateTime scheduled);
  /// The program ends: what was saved last is known to all others now.
  void EndAtOnce();

signals:
  /// A session was withdrawn, and the person wants another one for this time, or at once without a time. `message`: the digest
  /// of what he has agreed to.
  void PlanAnew(TDateTime time, const std::string &message);

private:
  void LookAtCampaign();
  void LookAtPeople();
  bool StillWaits(const TDelayedRoutingID &waiting, RoutingVerdict *answer = nullptr);
  void Lost(TDateTime planned, const std::vector<std::string> &people);
  bool MayWithdraw(const TDelayedRoutingID &waiting, const std::vector<std::string> &missing) const;
  /// In lower case.
  std::unordered_set<std::string> PeopleOf(const std::string &id) const;
  int CountTwice(const std::string &id) const;
  bool MaySendMeanwhile();
  std::vector<std::string> FindMissing() const;
  struct TNext {
    TDateTime Time;
    std::string Message;
  };
  void Withdraw(const TDelayedRoutingID &waiting, const TNext &next);
  void Withdrawn(const TDelayedRoutingID &waiting, const TNext &next, RoutingVerdict verdict);

  TSession &session_;
  TRoutingSessions &routing_;
  TRowlistSource &lists_;
  TListNow saved_; // what is being compared
  TJobHandle comparing_;
  std::set<std::string> answered_; // messages and people about which the person has decided, behind the ids
  bool isAsking_ = false;
};
