// The handing over of one campaign to the routing platform:
//
//   Ready -> Uploading -> Waiting <-> Confirming -> Confirmed, Refused, Withdrawn, InDoubt or NoClock
//                ^____________|
//
//   Uploading   the archive is on its way
//   Waiting     the platform gets time to look at it
//   Confirming  it is asked for its verdict. Without one within PollTime the archive is uploaded anew, MostUploads times,
//               then the person is asked whether to go on.
//   NoClock     the platform didn't say what time it is there: a later send could leave hours early, so nothing is handed over
//   Withdrawn   the person stopped it, and the platform promises that nobody gets it
//   InDoubt     the platform may have it: its people count as reached until it says otherwise (see SessionPeople.h)
//
// The platform delivers at once when it is asked to confirm a session whose time has passed. A machine may have slept for
// hours since that time was chosen: then the person is asked first. So that no question to the platform is held up for hours
// on its way, each says until when it holds.
//
// Run blocks, so it belongs to a worker; Stop may come from any thread.
#pragma once
#include "routing/RoutingPlatform.h"
#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <string>

enum class UploadState : uint8_t {
  Ready,
  Uploading,
  Waiting,
  Confirming,
  Confirmed,
  Refused,
  Withdrawn,
  InDoubt,
  NoClock
};

struct TPlatformUploadRequest {
  std::string Id;
  std::string File;       // the archive; whoever made it deletes it
  std::string CampaignId; // part of the name that the archive gets there
  TJobFields Fields;
  TDateTime Scheduled; // local; none for now
};

class TPlatformUpload {
public:
  TPlatformUpload(TRoutingPlatform &platform, TPlatformUploadRequest request);

  /// Returns one of the last five states. Throws only what the callbacks throw.
  UploadState Run();
  void Stop();
  UploadState State() const { return state_; }

  /// What is being done, for the person.
  std::function<void(const std::string &text)> OnAction;
  TRoutingPlatform::TOnProgress OnProgress;
  /// The platform didn't answer: true for another MostUploads uploads.
  std::function<bool()> AskRetry;
  /// The chosen time passed longer ago than MostLate: true when everybody shall have it now. Without it nobody has.
  std::function<bool()> AskLate;

  std::chrono::seconds MostLate{300};
  int MostUploads = 3;
  std::chrono::milliseconds Pause{5000}; // before each question
  std::chrono::milliseconds PollTime{60000};
  std::chrono::milliseconds StopTime{10000}; // for which a stopped one waits for the platform's word

private:
  void SetState(UploadState state, const std::string &text);
  /// False when the platform's time isn't known.
  bool AddSchedule();
  /// False when the person doesn't want it that late: then it is stopped.
  bool IsInTime();
  TJobFields ConfirmationFields() const;
  UploadState TryUploads();
  RoutingVerdict Poll();
  UploadState GiveUp(UploadState result);
  /// With one to three dots behind its text. False after Stop.
  bool Wait(std::chrono::milliseconds time);

  TRoutingPlatform &platform_;
  TPlatformUploadRequest request_;
  TJobFields uploadFields_; // with the schedule, by the platform's clock
  std::string latest_;      // by the same clock, when it is too late to confirm; empty without a schedule
  std::atomic<UploadState> state_ = UploadState::Ready;
  std::stop_source stop_;
  bool mayBeLate_ = false;
  bool wasUploaded_ = false; // something of it left at least
  int dots_ = 0;
};
