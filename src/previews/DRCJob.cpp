/*
 * Does one request in two halves. RunDRCJob talks to the service and may write a picture file, but
 * touches no list; Apply then brings the result into the captures and saves them. A result of 0 is
 * success, above 0 is a failure to try again, and JobIsOver is negative so that it is neither.
 * When the service has nothing to give, StatusDecides finds out whether waiting still makes sense.
 */
#include "previews/DRCJob.h"
#include "base/Files.h"
#include "base/Paths.h"

namespace {

/// What it means that there was nothing to fetch.
int StatusDecides(const TDRCRequest &request, const std::stop_token &stop, int whileRunning) {
  // Running (4) gives `whileRunning`, and 3 or less gives JobIsOver, so Waiting counts as over
  // here. A failed question hands on its own number.
  int status = 0;
  const int result = request.Services->RequestJobStatus(request.Id, status, stop);
  if (result != 0) return result;
  return status < JobStatus::Running ? TDRCResult::JobIsOver : whileRunning;
}

int FetchPicture(const TDRCRequest &request, const std::stop_token &stop) {
  TCapturePicture picture;
  const int result = request.Kind == DRCJob::Picture
                         ? request.Services->RequestPicture(request.Id, request.CaptureId, picture, stop)
                         : request.Services->RequestThumbnail(request.Id, request.CaptureId, picture, stop);
  // A missing picture is a success without a file. The confirmation follows all the same and marks
  // the capture as finished.
  if (result != 0 || picture.IsMissing) return result;
  // Still running is above 0 here, so the same picture is asked for again later.
  if (picture.Data.empty()) return StatusDecides(request, stop, TDRCResult::StillRunning);
  if (stop.stop_requested()) return TDRCResult::Broken; // the campaign may have gone
  ForcePath(FolderOf(request.PictureFile));
  WriteFile(request.PictureFile, picture.Data);
  return 0;
}

int Confirm(const TDRCRequest &request, const std::stop_token &stop) {
  // Goes out as the wanted id and comes back as the confirmed one. Asking for 7 and getting 8 is
  // Broken, so Apply may rely on request.CaptureId.
  int confirmed = request.CaptureId;
  const int result = request.Kind == DRCJob::ConfirmPicture
                         ? request.Services->ConfirmPicture(request.Id, confirmed, stop)
                         : request.Services->ConfirmCapture(request.Id, confirmed, stop);
  return result == 0 && confirmed != request.CaptureId ? TDRCResult::Broken : result;
}

} // namespace

void RunDRCJob(const TDRCRequest &request, const std::stop_token &stop, TDRCResult &result) {
  TWebServices &services = *request.Services;
  switch (request.Kind) {
  case DRCJob::Submit:
    result.Result = services.SubmitPreview(request.Id, request.Language, result.Captures, stop);
    return;
  case DRCJob::Picture:
  case DRCJob::Thumbnail: result.Result = FetchPicture(request, stop); return;
  case DRCJob::ConfirmPicture:
  case DRCJob::ConfirmCapture: result.Result = Confirm(request, stop); return;
  case DRCJob::End: result.Result = services.EndJob(request.Id, result.EndStatus, stop); return;
  case DRCJob::Close: result.Result = services.CloseJob(request.Id, result.EndStatus, stop); return;
  case DRCJob::Status: {
    int status = 0;
    result.Result = services.RequestJobStatus(request.Id, status, stop);
    // Means something only when Result is 0: after a failure status is still 0, which would give
    // true.
    result.HasCaptures = status != JobStatus::Waiting;
    return;
  }
  case DRCJob::ReadyList:
    result.Result = services.RequestReadyCaptures(request.Id, result.Ready, stop);
    // An empty list may mean "none yet" or "none ever". While the job runs it stays a success, and
    // the caller just asks again later.
    if (result.Result == 0 && result.Ready.empty()) result.Result = StatusDecides(request, stop, 0);
  }
}

void TDRCResult::Apply(const TDRCRequest &request, TCaptureList &captures) const {
  // Has to come before the test for 0, which would throw this negative result away. Saving writes
  // Done, so the preview isn't taken up again at the next opening.
  if (Result == JobIsOver) {
    captures.ForceAllThumbsAreDone();
    return captures.SaveCaptureState(request.Id);
  }
  if (Result != 0) return;
  switch (request.Kind) {
  case DRCJob::Submit:
    captures.Items.clear();
    for (const TCaptureInfo &info : Captures) captures.Items.push_back({.Name = info.Name, .Id = info.Id});
    // An empty list isn't saved: all of nothing is finished, so Done would be written and the
    // preview never followed again.
    if (Captures.empty()) return;
    break;
  case DRCJob::ReadyList:
    if (Ready.empty()) return;
    for (const int id : Ready) captures.ChangeCaptureState(id, CaptureState::Ready);
    break;
  case DRCJob::ConfirmCapture: captures.ChangeCaptureState(request.CaptureId, CaptureState::Finished); break;
  case DRCJob::ConfirmPicture: captures.ChangePictureState(request.CaptureId, PictureState::Finished); break;
  case DRCJob::End: return captures.SaveEndJobStatus(EndStatus);
  // A fetched picture changes no state; only its confirmation does. If the program ends between
  // the two, the capture is still Ready and is fetched once more.
  default: return;
  }
  captures.SaveCaptureState(request.Id);
}
