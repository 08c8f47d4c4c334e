// Collecting bounces and complaints as people start it: with the options of the program, for the open campaign, and one
// collection of each kind at a time.
#pragma once
#include "deliverability/AbuseCollection.h"
#include "deliverability/PopSites.h"
#include "online/TrackingActions.h"
#include "session/Session.h"
#include <functional>
#include <optional>
#include <string>

class TCollections {
public:
  TCollections(TSession &session, const TTrackingActions &tracking, const TCheats &cheats)
      : session_(session), tracking_(tracking), cheats_(cheats) {}

  /// Outlook doesn't exist on this system.
  TOpenOutlook OpenOutlook = [] { return nullptr; };

  bool IsBounceRuning() const { return bounces_.Running(); }
  bool IsAbusesRuning() const { return abuses_.Running(); }
  void Cancel() const;

  using TCallbacks = TJobCallbacks<TBouncesResults>;
  /// The request names the source and what to do there; the rest is filled in. False when a collection runs already,
  /// which the person is told.
  bool UpdateBounces(TBouncesRequest request, TCallbacks callbacks);
  bool UpdateAbuses(TCallbacks callbacks);
  /// Whom the platform couldn't reach in a session of the open campaign that has just ended. Asks the person nothing.
  [[nodiscard]] TJobHandle CollectSession(const std::string &id, TCallbacks callbacks) const;
  /// Complaints name sessions of the routing platform: notes which campaign those of the open one belong to.
  void KeepRoutingIds() const;
  /// Of the open campaign; none when the routing platform didn't send it or can't be reached, which is told.
  std::optional<TBouncesRequest> RoutingRequest();

  // For who collects for many campaigns, by himself: whole requests.
  /// Without servers when the account has no routing platform.
  TBouncesRequest RoutingRequestOf(const std::string &campaignId, const std::string &ids,
                                   const std::string &campaignFolder) const;
  /// Of each mailbox that was entered, by its name.
  std::vector<std::pair<std::string, TBouncesRequest>> MailboxRequests() const;
  TAbusesRequest AbusesRequest() const;

private:
  bool MayStart(bool isRunning, const char *message);
  TSession &session_;
  const TTrackingActions &tracking_;
  const TCheats &cheats_;
  TJobHandle bounces_, abuses_;
};

/// Who was blocked because of his mail; empty for nobody.
std::string UnsubscribedReport(const TBouncesResults &results);
/// What a collection has brought, for people.
std::string BounceReport(const TBouncesResults &results, bool fromRouting);
std::string AbusesReport(const TAbusesResults &results);
