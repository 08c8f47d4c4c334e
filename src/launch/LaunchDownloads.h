// What a start of the program fetches: results, bounces and complaints of all campaigns that people want to follow, one
// after the other. None of them may be open.
#pragma once
#include "deliverability/BounceCollection.h"
#include "jobs/Jobs.h"
#include "online/SilentServers.h"
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

class TLaunchLog;
class TWorkspace;
struct TDownloadTrackingResult;

class TLaunchDownloads {
public:
  /// A server that says nothing is waited for once.
  TLaunchDownloads(TWorkspace &workspace, TJobs &jobs, TLaunchLog &log, std::shared_ptr<TSilentServers> silent)
      : w_(workspace), jobs_(jobs), log_(log), silent_(std::move(silent)) {}

  /// Names of campaigns: all, or those that people have chosen.
  std::vector<std::string> TrackedCampaigns() const;
  std::vector<std::string> RoutedCampaigns() const;

  /// Each calls `end` once, from the event loop. Only one runs at a time.
  using TEnd = std::function<void()>;
  void UpdateTrackedCampaigns(TEnd end);
  /// These two need what the account service has told.
  void UpdateBouncedCampaigns(TEnd end);
  void UpdateAbuses(TEnd end);
  void UpdatePOPBounces(TEnd end);
  /// What runs ends as soon as it can, and nothing follows it.
  void Leave();

private:
  std::vector<std::string> Chosen(const char *section) const;
  std::string WhyNoAccount() const;
  void NextTrk();
  void EndTrk(const TDownloadTrackingResult &result);
  void NextBounce();
  void EndBounces(const std::string &campaignFolder, const TBouncesResults &results);
  void NextPOPBounce();
  void DownloadAbuses(bool wasRouted);
  /// Tells how a job gets on.
  TJobProgress Progress() const;
  void Later(void (TLaunchDownloads::*next)());
  /// The folder of the first of the work list.
  std::string TakeCampaign();
  /// What came of it. Campaigns of which there is the same to say share one line, but for news.
  enum class Outcome { Quiet, News, Failure };
  void Tell(Outcome outcome, const std::string &text);
  void TellFailure(const std::string &text);
  void TellTogether();
  void End();

  TWorkspace &w_;
  TJobs &jobs_;
  TLaunchLog &log_;
  const std::shared_ptr<TSilentServers> silent_;
  std::deque<std::string> campaigns_;
  std::string campaign_; // its name
  std::map<std::pair<Outcome, std::string>, std::vector<std::string>> together_;
  std::deque<std::pair<std::string, TBouncesRequest>> mailboxes_; // by name
  TEnd end_;
  TJobHandle job_;
  bool isLeft_ = false;
};
