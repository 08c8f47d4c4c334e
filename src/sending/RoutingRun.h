// Sends the campaign through the routing platform: an archive with the message and a description of the job.
//
// Its people count as reached from before the upload on (SessionPeople.h). They are free again when the platform refuses
// them, or promises that nobody gets anything; without any word from it they stay reached, and it is asked later.
#pragma once
#include "routing/PlatformUpload.h"
#include "sending/PlatformRun.h"
#include <functional>
#include <memory>

struct TRoutingPlan {
  std::shared_ptr<TRoutingPlatform> Platform;
  std::string RoutingId, CampaignId;
  std::string JobDescription; // "!Infos.txt"
  std::string BlacklistsFolder;
  std::string Sender = {};             // his address
  std::vector<std::string> Blacklists; // that the campaign minds
  bool Authenticated = false;
  TDateTime Scheduled;
  std::chrono::milliseconds ConfirmPause{5000}; // before the platform is asked for an upload
};

class TRoutingRun : public TPlatformRun {
public:
  TRoutingRun(TMailPlan plan, TRoutingPlan routing);
  SendMode Engine() const override { return SendMode::Routing; }
  void Stop() override;

  /// What became of it, once Run has returned. Ready: nothing left this machine.
  UploadState Result() const { return result_; }
  /// Asks the person, on the thread of Run, whether to go on when the platform doesn't answer.
  std::function<bool()> AskRetry;
  /// The same when the chosen time has passed long ago.
  std::function<bool()> AskLate;

private:
  std::string HandOver(const std::string &file) override;
  std::string Pack(const std::string &message);
  void CountAsReached();
  void Release();
  std::string Judge();
  void Confirm() const;

  const TRoutingPlan routing_;
  std::mutex uploadMutex_;
  std::unique_ptr<TPlatformUpload> upload_;
  UploadState result_ = UploadState::Ready;
};
