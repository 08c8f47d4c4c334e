// The open campaign's sessions at the routing platform: what a page shows of them, and what follows from it. The platform's
// servers are asked each minute, only while somebody looks (SetShown), and never for a session that has ended.
//
// What an answer changes in the campaign happens here: a session that begins to leave can't be taken back any more, one
// that was stopped frees its people, one that has ended is written down.
#pragma once
#include "online/TrackingActions.h"
#include "routing/RoutingCounters.h"
#include "routing/RoutingPlatform.h"
#include "routing/RoutingRecords.h"
#include "session/Session.h"
#include "shared/Services.h"
#include <QObject>
#include <QTimer>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct TRoutingSession {
  std::string Id;
  RoutingState State = RoutingState::Waiting;
  std::string Date;              // as the platform writes it
  std::optional<int> Recipients; // none: not told
  std::optional<int> Npai;       // recipients who couldn't be reached
  std::optional<int> Percent;    // of those who were written to
  std::optional<int> Reason;     // why it was stopped
  std::string AuthId;            // empty: it can't be cancelled
  std::string Server;            // address of the server that knows it, ending with "/"
  TDateTime SendDate, EmitDate;  // of a scheduled one
  /// The page that cancels it, for the browser; empty when it can't be.
  std::string CancelUrl() const;
};

class TRoutingSessions : public QObject {
  Q_OBJECT
public:
  TRoutingSessions(TSession &session, TTrackingActions &tracking, const TCheats &cheats);

  /// Newest first. Sessions that no server has told of yet aren't among them.
  const std::vector<TRoutingSession> &Items() const { return items_; }
  const TRoutingSession *Find(std::string_view id) const;
  /// Somebody of the platform looks at a session: no other may begin.
  bool IsModerated() const;
  /// Of a scheduled session: how much of its waiting time has passed, and what is left.
  static int PercentWaited(const TRoutingSession &session, TDateTime now = TDateTime::Now());
  static std::string TimeLeft(const TRoutingSession &session, TDateTime now = TDateTime::Now());

  /// Somebody sees the sessions, or a page that depends on them.
  void SetShown(bool shown);
  /// Asks now, if somebody looks.
  void Refresh();

  // For the send
  const TRoutingRecords &Records() const { return records_; }
  void AddSession(const std::string &id, TDateTime scheduled);
  /// It never came about.
  void DeleteFromRoutIDs(const std::string &id);
  /// Asks the platform what became of uploads that it never confirmed, and frees the people of those that it doesn't
  /// have. `onEnd` comes always, at once when there are none.
  void ResolveUploads(std::function<void()> onEnd);

signals:
  /// Anything of Items or IsModerated.
  void Changed();
  /// Once a second while scheduled sessions are shown: their time left.
  void TimeLeftChanged();
  /// The platform has stopped the session.
  void Stopped(const std::string &id);

private:
  void LoadCampaign();
  std::vector<std::string> Ids() const;
  std::vector<std::string> Servers() const;
  void Answered(const TNumbersAnswer &answer);
  void TakeLines(const std::string &id, const std::string &server, const std::vector<std::string> &lines);
  void Follow(const TRoutingSession &session);
  void EndRound();
  void Clock();

  TSession &session_;
  TTrackingActions &tracking_;
  const TCheats &cheats_;
  TRoutingRecords records_;
  TRoutingCounters counters_;
  std::vector<TRoutingSession> items_;
  int pending_ = 0; // servers that still owe an answer
  bool serverFailed_ = false, isShown_ = false;
  std::vector<std::string> answered_; // of this round
  QTimer refresh_, clock_;
  TJobHandle resolving_;
};
