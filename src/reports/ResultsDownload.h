// Brings a campaign's new hits from the online service and merges them (see ResultsMerge.h): may this campaign be
// followed, prepare its hits, download them, merge, tell the service to forget them, tell it the numbers.
//
// The service delivers the same hits until it was told to forget them. So a deletion that is still owed
// ("Tracking/Delivered.txt") comes before the next hits are asked for, and never before these are in the results. A file
// that an interrupted run has left is merged without a word to the service.
#pragma once
#include "campaign/FormerMessages.h"
#include "jobs/Jobs.h"
#include "online/SilentServers.h"
#include "reports/ResultsMerge.h"
#include <memory>
#include <optional>

class TSession;
class TTrackingActions;

enum class DownloadCode : int16_t {
  Failed = -1, // by an error, which was told
  Stopped = -2,
  Done = 0,
  NoCampaignsFolder = 100,
  ServiceRefused = 103, // it answered any request with this status
  NoRightsAnswer = 200,
  NotAllowed = 201,
  NoCampaignFolder = 202,
  NoResultsAnswer = 203,
  NothingNew = 204,
  NotDownloaded = 205,
  NoDeletionAnswer = 207,
  NotDeleted = 208,
  NoStatisticsAnswer = 209 // the results are there
};

struct TDownloadTrackingJob {
  std::string CampaignId = {}; // at the service
  std::string CampaignFolder = {};
  TMergePlaces Places = {};
  std::vector<TFormerMessage> Former = {}; // only their unsubscriptions are asked for
  bool WithOthers = false;                 // also who has unsubscribed by other campaigns, see SentMessages.h
  std::string StatId = {}, CallTime = {};
  int TotalDest = 0;
  int TimeOut = 45000;
  TCredentials Proxy = {};
  std::string Secret = {};                     // of the service
  std::shared_ptr<TSilentServers> Silent = {}; // for who starts many downloads
};

struct TDownloadTrackingResult {
  DownloadCode Code = DownloadCode::Failed;
  std::string ErrorText; // what the server said
  std::string NoAnswer;  // why a server didn't answer at all, or couldn't
  bool IsServiceFailing = false;
  TMergeCounters Counters;
  bool IsMerged = false; // whatever came afterwards, the results are there
};

[[nodiscard]] TJobHandle StartDownloadTrackingResults(TJobs &jobs, TDownloadTrackingJob request,
                                                      TJobCallbacks<TDownloadTrackingResult> callbacks);
/// The request without a campaign.
TDownloadTrackingJob RequestToService(const TSession &session, const TTrackingActions &tracking);
/// The request for any campaign; none when the service has nothing of it. Of the open one the files must be saved.
std::optional<TDownloadTrackingJob> DownloadOfCampaign(const TSession &session, const TTrackingActions &tracking,
                                                       const std::string &campaignFolder);
/// The same for the open one.
TDownloadTrackingJob DownloadOfOpenCampaign(const TSession &session, const TTrackingActions &tracking);

/// Why the open campaign can't have new results, in words for people; empty when it can.
std::string WhyNoResults(const TSession &session);
/// The same for pages that have nothing to show; empty also before the first send.
std::string WhyNoneWillCome(const TSession &session);

/// What people are told at the end.
struct TDownloadReport {
  std::string Text;
  bool Success = false;
};
TDownloadReport ReportOf(const TDownloadTrackingResult &result);
/// The same after RebuildResults.
TDownloadReport ReportOfRebuild(const TMergeCounters &counters);
