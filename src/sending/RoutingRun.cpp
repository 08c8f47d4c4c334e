#include "sending/RoutingRun.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "routing/NotedSessions.h"
#include "routing/OpenSessions.h"
#include "routing/SessionPeople.h"
#include "shared/Archive.h"
#include "shared/Loc.h"
#include "shared/Version.h"
#include <algorithm>

namespace {

/// Between packing and the person who looks on or stops it.
struct TPacking : TProgress {
  explicit TPacking(std::function<bool(int)> show) : onPercent(std::move(show)) {}
  bool Step(int64_t done, int64_t total) override {
    return onPercent(total > 0 ? static_cast<int>(done * 100 / total) : 0);
  }
  void Say(std::string_view) override {}
  std::function<bool(int)> onPercent;
};

} // namespace

TRoutingRun::TRoutingRun(TMailPlan plan, TRoutingPlan routing)
    : TPlatformRun(
          [&] {
            plan.Message.RoutingId = routing.RoutingId;
            return std::move(plan);
          }(),
          SendMode::Routing),
      routing_(std::move(routing)) {
  ShowAction(Loc("qsPrepPowerMTA"));
}

void TRoutingRun::Stop() {
  TPlatformRun::Stop();
  const std::lock_guard lock(uploadMutex_);
  if (upload_) upload_->Stop();
}

std::string TRoutingRun::Pack(const std::string &message) {
  const std::string archive = WorkFile("upload.zip");
  TPacking progress([this](int percent) {
    ShowAction(LocFormat("qsCompressPowerMTA", percent));
    KeepPlace();
    return !stopped_;
  });
  CompressStreams(
      archive, {{.name = "PowerMTA.eml", .file = message}, {.name = "!Infos.txt", .content = routing_.JobDescription}},
      {}, &progress);
  return archive;
}

void TRoutingRun::CountAsReached() {
  if (Plan().IsTest) return;
  const TSessionPeople people(Plan().CampaignFolder, routing_.RoutingId);
  const std::string &shared = routing_.BlacklistsFolder;
  const int64_t wait =
      routing_.Scheduled ? LocalToUTC(routing_.Scheduled).Milliseconds() - UTCTimeNow().Milliseconds() : 0;
  try {
    const int64_t start = (UTCTimeIn(shared).Milliseconds() + wait + 500) / 1000;
    TOpenSessions(shared).Add({.Id = routing_.RoutingId,
                               .Start = start,
                               .Blacklists = routing_.Blacklists,
                               .Campaign = LastFolder(Plan().CampaignFolder),
                               .Sender = routing_.Sender},
                              Addresses());
    NoteSession(Plan().Record, routing_.CampaignId,
                {.Id = routing_.RoutingId, .Send = SendId(), .Start = routing_.Scheduled ? start : 0});
    people.Write(Addresses());
    WriteDown(routing_.Scheduled);
  } catch (...) {
    Release();
    throw;
  }
}

/// Nobody gets it.
void TRoutingRun::Release() {
  TSessionPeople(Plan().CampaignFolder, routing_.RoutingId).Delete();
  TOpenSessions(routing_.BlacklistsFolder).Close(routing_.RoutingId, TOpenSessions::Ended::Stopped);
}

std::string TRoutingRun::HandOver(const std::string &file) {
  const std::string archive = Pack(file);
  const TJobFields fields = {{"RoutingCmpID", routing_.RoutingId},
                             {"NbRecipients", std::to_string(Addresses().size())},
                             {"MsgSize", std::to_string(FileSize(file))},
                             {"Ver", ProductVersion() + "." + std::to_string(ProgramVersion.Build)},
                             {"Mode", Plan().IsTest ? "test" : "send"},
                             {"Authenticated", routing_.Authenticated ? "1" : "0"}};
  DeleteFile(file); // the archive is enough
  CountAsReached();
  {
    const std::lock_guard lock(uploadMutex_);
    upload_ = std::make_unique<TPlatformUpload>(
        *routing_.Platform,
        TPlatformUploadRequest{routing_.RoutingId, archive, routing_.CampaignId, fields, routing_.Scheduled});
    upload_->Pause = routing_.ConfirmPause;
    if (stopped_) upload_->Stop();
  }
  upload_->OnAction = [this](const std::string &text) { ShowAction(text); };
  upload_->OnProgress = [this](int64_t sent, int64_t total) {
    ShowPercent(total > 0 ? static_cast<int>(sent * 100 / total) : 0);
  };
  upload_->AskRetry = [this] {
    if (!AskRetry || !AskRetry()) return false;
    AddHistory(Loc("qsRetryPostPowerMTAHistory"));
    return true;
  };
  upload_->AskLate = AskLate;
  result_ = upload_->Run();
  return Judge();
}

void TRoutingRun::Confirm() const {
  try {
    TSessionPeople(Plan().CampaignFolder, routing_.RoutingId).Confirm();
  } catch (const EFileError &) { // somebody renames the folder just now: whoever finds the note there asks the platform
  }
}

std::string TRoutingRun::Judge() {
  const bool isFree =
      result_ == UploadState::Refused || result_ == UploadState::Withdrawn || result_ == UploadState::NoClock;
  if (!Plan().IsTest) {
    if (result_ == UploadState::Confirmed) Confirm();
    if (isFree && TakeBack()) Release(); // else they are freed when the platform is asked again
  }
  if (result_ == UploadState::Confirmed) return "OK";
  if (result_ == UploadState::Withdrawn) return "";
  if (result_ == UploadState::NoClock) return Loc("qsRoutingNoClock");
  return Loc(isFree ? "qsHttpPostError" : "qsRoutingInDoubt");
}
