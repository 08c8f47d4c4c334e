// One step of a preview, on a worker: it asks the service, and writes a picture into the campaign's "Captures/". What it
// learned comes back in its result, and Apply puts that into the list that windows show.
#pragma once
#include "jobs/Jobs.h"
#include "previews/CaptureList.h"
#include <memory>

enum class DRCJob : uint8_t {
  Submit = 0, // which mail programs there are
  Picture = 2,
  End = 4, // the service may forget it
  ConfirmPicture = 5,
  Status = 6,
  Thumbnail = 8,
  ReadyList = 9,
  Close = 10, // nobody asks for small pictures any more
  ConfirmCapture = 11
};

struct TDRCRequest {
  DRCJob Kind = DRCJob::Submit;
  TPreviewId Id;
  int CaptureId = -1;
  std::string Language;
  std::string PictureFile; // where a picture goes
  std::shared_ptr<TWebServices> Services;
};

struct TDRCResult {
  static constexpr int JobIsOver = -5000, StillRunning = 1000, Broken = 1;
  int Result = Broken;      // above 0: it failed, and is worth another try
  bool HasCaptures = false; // for Status: the service has begun with this preview
  std::vector<TCaptureInfo> Captures;
  std::vector<int> Ready;
  int EndStatus = 0;

  void Apply(const TDRCRequest &request, TCaptureList &captures) const;
};

void RunDRCJob(const TDRCRequest &request, const std::stop_token &stop, TDRCResult &result);
