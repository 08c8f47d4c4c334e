// One mail program's picture of the message in full size. It is fetched when it is looked at first; when all have been,
// the service may forget the preview.
#pragma once
#include "previews/PreviewEvents.h"
#include "ui/TradForm.h"
#include <QTimer>

class QLabel;
class QToolButton;
class TPictureCanvas;
class TToolRow;
class TWaitRing;

class TfrmViewer : public TTradForm {
  Q_OBJECT
public:
  /// `index`: of the capture. ShowModal gives 3 when the person wants a new preview.
  TfrmViewer(TPreviewEvents &events, int index);

protected:
  void LanguageChanged() override { ShowCapture(); }
  void resizeEvent(QResizeEvent *event) override;
  bool eventFilter(QObject *watched, QEvent *event) override;
  void reject() override;

private:
  enum class View { Normal, WithoutBar, FullScreen };
  const TCapture &Capture() const;
  void Go(int index);
  void ShowCapture();
  void CenterComponents();
  void SetView(View view);
  void Blink();
  void KeyUp(int key);

  // Fetching
  void TimerRetry();
  void DisplayAnim(bool show);
  void ShowPicture();
  void LaunchDRCJob(DRCJob kind, int id);
  void JobEnded(DRCJob kind, int id, int result);
  void Retry(DRCJob kind, int id);
  void SetIsDownloading(bool downloading);

  TPreviewEvents &events_;
  int index_;
  TToolRow *bar_;
  QToolButton *first_, *previous_, *next_, *last_;
  TPictureCanvas *canvas_;
  TWaitRing *wait_;
  QLabel *status_, *client_, *hint_;
  View view_ = View::Normal;
  bool isDownloading_ = false;
  QTimer start_, blink_;
  TJobHandle job_;
};
