#include "routing/PlatformUpload.h"
#include "routing/Patience.h"
#include "shared/Loc.h"
#include <algorithm>
#include <condition_variable>

using namespace std::chrono_literals;

TPlatformUpload::TPlatformUpload(TRoutingPlatform &platform, TPlatformUploadRequest request)
    : platform_(platform), request_(std::move(request)), uploadFields_(request_.Fields) {}

void TPlatformUpload::Stop() { stop_.request_stop(); }

void TPlatformUpload::SetState(UploadState state, const std::string &text) {
  state_ = state;
  if (OnAction && !text.empty()) OnAction(text);
}

/// The platform has a clock of its own, perhaps in another time zone: it is told the same distance from now. Clocks on the
/// wall jump twice a year, so that distance is taken in UTC.
bool TPlatformUpload::AddSchedule() {
  TPlatformClock clock;
  TDateTime asked;
  for (int i = 0; i < MostUploads && !clock.Now && !stop_.stop_requested(); ++i) {
    if (i > 0) Wait(Pause);
    asked = UTCTimeNow();
    clock = platform_.ServerDate(stop_.get_token());
  }
  if (!clock.Now) return false;
  // People chose a minute, and the second before is another. So a begun second counts, as the platform's clock tells whole
  // ones, and so does the time that the answer took.
  const int64_t distance = LocalToUTC(request_.Scheduled).Milliseconds() - asked.Milliseconds(),
                wait = std::max<int64_t>(0, (distance + 999) / 1000);
  const TDateTime start = IncSecond(clock.Now, wait);
  // Should its clock be put right meanwhile, it knows what was meant.
  uploadFields_.emplace_back("ChosenTime", EncodeDateISO8601(LocalToUTC(request_.Scheduled), true));
  uploadFields_.emplace_back("ScheduledSend", EncodeDateISO8601(start, clock.IsUtc));
  latest_ = EncodeDateISO8601(IncSecond(start, MostLate.count()), clock.IsUtc);
  return true;
}

TJobFields TPlatformUpload::ConfirmationFields() const {
  TJobFields fields = request_.Fields;
  if (!latest_.empty() && !mayBeLate_) fields.emplace_back("NotAfter", latest_);
  return fields;
}

bool TPlatformUpload::IsInTime() {
  if (!request_.Scheduled || mayBeLate_ || stop_.stop_requested()) return !stop_.stop_requested();
  const TDateTime now = TDateTime::Now();
  if (now < request_.Scheduled || SecondsBetween(request_.Scheduled, now) <= MostLate.count()) return true;
  mayBeLate_ = AskLate && AskLate();
  if (!mayBeLate_) Stop();
  return mayBeLate_;
}

UploadState TPlatformUpload::Run() {
  if (request_.Scheduled && !AddSchedule()) {
    SetState(stop_.stop_requested() ? UploadState::Withdrawn : UploadState::NoClock, "");
    return state_;
  }
  UploadState result = TryUploads();
  while (result == UploadState::InDoubt && !stop_.stop_requested() && AskRetry && AskRetry()) result = TryUploads();
  if (result == UploadState::InDoubt || stop_.stop_requested()) result = GiveUp(result);
  SetState(result, "");
  return result;
}

UploadState TPlatformUpload::TryUploads() {
  const std::string name = FormatDateTime("yyyymmddhhnnsszzz", TDateTime::Now()) + "-" + request_.CampaignId;
  for (int i = 0; i < MostUploads && IsInTime(); ++i) {
    SetState(UploadState::Uploading, Loc("qsSendPowerMTA"));
    wasUploaded_ = true;
    platform_.Submit({request_.Id, request_.File, name, uploadFields_}, OnProgress, stop_.get_token());
    // Also after a failure: its answer alone may have got lost.
    const RoutingVerdict verdict = Poll();
    if (verdict == RoutingVerdict::Confirmed) return UploadState::Confirmed;
    if (verdict == RoutingVerdict::Refused) return UploadState::Refused;
  }
  return UploadState::InDoubt;
}

RoutingVerdict TPlatformUpload::Poll() {
  const auto end = std::chrono::steady_clock::now() + Pause + PollTime;
  RoutingVerdict verdict = RoutingVerdict::NoAnswer;
  do {
    if (!Wait(Pause) || !IsInTime()) return RoutingVerdict::NoAnswer;
    SetState(UploadState::Confirming, "");
    verdict = platform_.Confirm(request_.Id, ConfirmationFields(), stop_.get_token());
  } while (verdict != RoutingVerdict::Confirmed && verdict != RoutingVerdict::Refused &&
           std::chrono::steady_clock::now() < end);
  return verdict;
}

/// The person gave up, or doesn't want it any more. What the platform has must not leave later without their knowing.
UploadState TPlatformUpload::GiveUp(UploadState result) {
  if (result == UploadState::Refused) return result;
  if (!wasUploaded_) return UploadState::Withdrawn;
  if (OnAction) OnAction(Loc("qsSendPowerMTATakeBack"));
  const TPatience patience(StopTime); // then the campaign finds out later, see TRoutingSessions::ResolveUploads
  switch (platform_.Withdraw(request_.Id, TRoutingPlatform::TakeBack::NotBegun, patience.Token())) {
  case RoutingVerdict::Refused: return UploadState::Withdrawn;
  case RoutingVerdict::Confirmed: return UploadState::Confirmed;
  default: return result;
  }
}

bool TPlatformUpload::Wait(std::chrono::milliseconds time) {
  constexpr auto step = std::chrono::milliseconds(1000);
  std::mutex mutex;
  std::condition_variable_any stopped;
  for (std::unique_lock lock(mutex); time > 0ms && !stop_.stop_requested(); time -= step) {
    dots_ = dots_ % 4 + 1;
    SetState(UploadState::Waiting,
             LocFormat("qsSendPowerMTAWaitForConfirmation", std::string(static_cast<size_t>(dots_ - 1), '.')));
    stopped.wait_for(lock, stop_.get_token(), std::min(time, step), [] { return false; });
  }
  return !stop_.stop_requested();
}
