// One preview, from the click to its last picture.
//
//   Idle -> Registering -> Uploading -> Following -> Idle
//     `---> Ending ->'
//
//   Ending       a preview that isn't finished is ended first, when the person wants a new one
//   Registering  the account service gives the preview its two numbers; only a message that could be sent gets here
//   Uploading    the message travels with the values of one recipient
//   Following    small jobs at the service, one after the other, with pauses between them (WorkStep)
//
// What was reached is kept in the campaign's folder: whoever opens the campaign again goes on from there. Another campaign
// gets nothing of it.
#pragma once
#include "jobs/Clock.h"
#include "online/TrackingActions.h"
#include "previews/DRCJob.h"
#include "previews/PreviewMessage.h"
#include "recipients/Recipients.h"
#include "routing/RoutingSessions.h"
#include "sending/SendSession.h"
#include <QObject>

enum class PreviewStage : uint8_t { Idle, Ending, Registering, Uploading, Following };

/// What comes when the clock rings.
enum class WorkStep : int {
  JobStatus = -3, // has the service begun with it?
  Submit = -2,    // which mail programs there are
  Again = -1,     // the last job
  ReadyList = 0,
  NextCapture = 1, // fetch, confirm, or wait for more
  Finished = 2
};

class TPreviewEvents : public QObject {
  Q_OBJECT
public:
  TPreviewEvents(TSession &session, TTrackingActions &tracking, TRecipients &recipients, TRoutingSessions &routing,
                 TSendSession &sending);

  /// Tests set these two.
  std::shared_ptr<TClock> Clock = std::make_shared<TClock>();
  std::function<std::shared_ptr<TWebServices>()> MakeServices;
  /// The page with the pictures is in front of the person. Else nobody is asked about an old preview.
  std::function<bool()> IsShown = [] { return false; };

  // These two open dialogs: to be called from posted code.
  /// The launch button, or another window in its place.
  void preview_ClickSend(bool byButton);
  /// Offers a new preview when the service has ended the old one.
  void Preview_AlreadyClosedJob();

  PreviewStage Stage() const { return stage_; }
  bool MayLaunch() const { return mayLaunch_; }
  const TCaptureList &Captures() const { return captures_; }
  /// In words; empty when there is nothing to say.
  const std::string &Status() const { return status_; }
  bool IsFault() const { return isFault_; }
  int UploadPercent() const { return percent_; } // -1: none is under way

  // For the viewer
  void RequestPicture(int id);
  using TOnJobEnd = std::function<void(int result)>;
  /// Another job of this preview beside its chain.
  [[nodiscard]] TJobHandle LaunchDRCJob(DRCJob kind, int captureId, TOnJobEnd onEnd);

signals:
  void CapturesChanged();
  void StatusChanged();
  /// Something must be mended first; the send's dialogs know where.
  void PlaceWanted();

private:
  void preview_LoadInfos();
  void ClearTimer();
  void Preview_Status(const std::string &text, bool isFault = false);
  void SetMayLaunch(bool may);

  bool IsTooQuick() const;
  void AskTooQuick();
  bool MayEndRunning();
  void EndCurrentCapture();
  void EndCurrentCaptureSync(int result);
  void Begin();
  void Preview_Reinit();

  // The account, then the upload
  bool DoSend();
  bool CheckRowForHeader();
  void SendMailEvent(KindOfRequest kind);
  void TrackingEvent(KindOfRequest kind, const TTrackingAnswer &answer);
  void preview_SendPreview(const TTrackingAnswer &answer);
  struct TSubmission {
    bool IsThere = false;
    std::string Error;
  };
  void Submitted(const TPreviewId &id, const TSubmission &submission);
  void GiveUp(const std::string &status = "");

  // The chain
  void Schedule(WorkStep step, std::chrono::milliseconds after);
  void WorkTimerEvent(WorkStep step);
  void NextCapture();
  void Repeat();
  void Launch(DRCJob kind, int captureId = -1);
  void TwsEndJob(const TDRCResult &result);
  void Fail();
  std::shared_ptr<TWebServices> Services() const;
  TJobHandle Run(DRCJob kind, int captureId, std::function<void(const TDRCResult &)> onEnd);

  TSession &session_;
  TTrackingActions &tracking_;
  TRecipients &recipients_;
  TRoutingSessions &routing_;
  TSendSession &sending_;

  PreviewStage stage_ = PreviewStage::Idle;
  TCaptureList captures_;
  TPreviewId id_;
  DRCJob lastJob_ = DRCJob::Submit;
  int errorCount_ = 0, pollCount_ = 0;
  bool alreadyClosed_ = false, mayLaunch_ = false;
  std::string status_;
  bool isFault_ = false;
  int percent_ = -1;
  TPreviewMessage message_; // between Registering and Uploading
  TJobHandle job_, request_;
};
