/*
 * Shows one capture at a time in a window that steps through them and fetches a picture when it is
 * first needed. Go picks the capture and hands over to TimerRetry, which waits for the capture,
 * shows a picture that is here already or launches a Picture job. JobEnded carries the chain on:
 * ConfirmPicture, then ShowPicture, and an End job once all pictures are done. While
 * isDownloading_ is set, Go does nothing, so index_ stays on the capture that the job is for.
 */
#include "previews/windows/Viewer.h"
#include "previews/windows/PictureCanvas.h"
#include "previews/windows/WaitRing.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "ui/BoxAsk.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/Named.h"
#include "ui/ToolRow.h"
#include "ui/Windows.h"
#include <QApplication>
#include <QLabel>
#include <QToolButton>
#include <QVBoxLayout>

namespace {
constexpr int NewTest = 3; // what the window gives then
// CheckMs is the wait before an unfinished capture is looked at again, RetryMs the wait before a
// job that gave a positive result is launched again.
constexpr int SoonMs = 250, CheckMs = 5000, RetryMs = 30000, BlinkMs = 500;
} // namespace

// Go comes last because it fills the labels, enables the buttons and clears the canvas, so they
// must all exist by then.
TfrmViewer::TfrmViewer(TPreviewEvents &events, int index)
    : TTradForm("frmViewer"), events_(events), index_(index), bar_(new TToolRow),
      canvas_(Named<TPictureCanvas>("pb_display")), wait_(new TWaitRing(canvas_)), status_(Named<QLabel>("StatusBar")),
      client_(new QLabel(canvas_)), hint_(Named<QLabel>("lblClickFullscreen")) {
  setMinimumSize(400, 250);
  resize(900, 720);
  bar_->Add("aZoomPlus", "magnifying-glass-plus", [this] { canvas_->ZoomUnZoom(true); });
  bar_->Add("aZoomMoins", "magnifying-glass-minus", [this] { canvas_->ZoomUnZoom(false); });
  bar_->Add("aZoomAll", "frame-corners", [this] { canvas_->Fit(); });
  bar_->AddSpace();
  bar_->Add("aHideBar", "eye-slash", [this] { SetView(View::WithoutBar); });
  bar_->Add("aFullScreen", "corners-out", [this] {
    HtmlModalMessage(Loc("frmViewerMessageShowWindowAlert"), Loc("qsDialogCaptionAttention"));
    SetView(View::FullScreen);
  });
  bar_->AddStretch();
  first_ = bar_->Add("aFirst", "caret-double-left", [this] { Go(0); });
  previous_ = bar_->Add("aPrevious", "caret-left", [this] { Go(index_ - 1); });
  next_ = bar_->Add("aNext", "caret-right", [this] { Go(index_ + 1); });
  last_ =
      bar_->Add("aLast", "caret-double-right", [this] { Go(static_cast<int>(events_.Captures().Items.size()) - 1); });
  for (QToolButton *button : bar_->findChildren<QToolButton *>())
    button->setFocusPolicy(Qt::NoFocus); // keys go to the picture
  status_->setMargin(Space::Near);
  client_->setObjectName("lblClientMailFullScreen");
  client_->setMargin(Space::Near);
  client_->setAutoFillBackground(true);
  client_->hide();
  hint_->setAlignment(Qt::AlignCenter);
  hint_->setMargin(Space::Tight);
  hint_->hide();
  hint_->installEventFilter(this);
  bar_->installEventFilter(this);
  FillColumn(*this, {bar_, hint_, canvas_})->addWidget(status_);
  connect(canvas_, &TPictureCanvas::KeyReleased, this, &TfrmViewer::KeyUp);
  connect(&blink_, &QTimer::timeout, this, &TfrmViewer::Blink);
  // One look per start: TimerRetry starts it again itself as long as the capture isn't finished.
  start_.setSingleShot(true);
  connect(&start_, &QTimer::timeout, this, &TfrmViewer::TimerRetry);
  TradControls();
  canvas_->setFocus();
  Go(index);
}

// Needs a capture at index_. Go clamps index_ to the list, and Go and ShowCapture return early
// when the list is empty.
const TCapture &TfrmViewer::Capture() const { return events_.Captures().Items[static_cast<size_t>(index_)]; }

// Which one

void TfrmViewer::Go(int index) {
  const int count = static_cast<int>(events_.Captures().Items.size());
  if (isDownloading_ || count == 0) return;
  // Buttons and keys may ask for one too many: with 5 captures, 5 becomes 4 and -1 becomes 0.
  index_ = std::clamp(index, 0, count - 1);
  ShowCapture();
  // Nothing was being fetched; this brings the buttons in line with the new index_.
  SetIsDownloading(false);
  TimerRetry();
}

void TfrmViewer::ShowCapture() {
  if (events_.Captures().Items.empty()) return;
  const QString name = QString::fromStdString(Capture().Name);
  for (QLabel *label : {status_, client_}) label->setTextFormat(Qt::PlainText); // the service has named it
  status_->setText(name);
  client_->setText(name);
  CenterComponents();
}

// Must run after each change of index_, too, since the buttons depend on both. At the first of 3
// captures only next_ and last_ are enabled, and during a download none of the four.
void TfrmViewer::SetIsDownloading(bool downloading) {
  isDownloading_ = downloading;
  const int last = static_cast<int>(events_.Captures().Items.size()) - 1;
  for (QToolButton *button : {first_, previous_}) button->setEnabled(!downloading && index_ > 0);
  for (QToolButton *button : {next_, last_}) button->setEnabled(!downloading && index_ < last);
}

// How it is shown

void TfrmViewer::resizeEvent(QResizeEvent *event) {
  TTradForm::resizeEvent(event);
  QTimer::singleShot(0, this, &TfrmViewer::CenterComponents); // when the canvas has its place
}

// The constructor puts this on hint_ and bar_: a double click on the hint brings back the normal
// view, one on the bar fits the picture. The base class still gets the event.
bool TfrmViewer::eventFilter(QObject *watched, QEvent *event) {
  if (event->type() == QEvent::MouseButtonDblClick) watched == hint_ ? SetView(View::Normal) : canvas_->Fit();
  return TTradForm::eventFilter(watched, event);
}

// The ring and the name are moved by hand: in a canvas 900 wide the ring of 36 stands at 432. The
// name is sized first, because its height decides where it starts above the lower edge.
void TfrmViewer::CenterComponents() {
  wait_->move((canvas_->width() - wait_->width()) / 2, (canvas_->height() - wait_->height()) / 2);
  client_->adjustSize();
  client_->move(0, canvas_->height() - client_->height());
}

void TfrmViewer::SetView(View view) {
  if (view == view_) return;
  // Full screen is left first, so that the other two views are set up in an ordinary window.
  if (view_ == View::FullScreen) showNormal();
  view_ = view;
  const bool isFull = view == View::FullScreen;
  bar_->setVisible(view == View::Normal);
  status_->setVisible(!isFull);
  client_->setVisible(isFull);
  hint_->setVisible(view != View::Normal);
  // The text depends on the view. Once cleared, the label gets the new one at the next Blink.
  hint_->clear();
  view == View::Normal ? blink_.stop() : blink_.start(BlinkMs);
  if (isFull) showFullScreen();
  canvas_->setFocus();
}

// The label itself remembers the phase: if it shows the text, a space follows, otherwise the text.
// After a change of language the next tick therefore writes the new words.
void TfrmViewer::Blink() {
  const bool isFull = view_ == View::FullScreen;
  const QString text =
      QString::fromStdString(Loc(isFull ? "frmViewerMessageShowWindow" : "frmViewerMessageShowToolbar"));
  hint_->setText(hint_->text() == text ? " " : text);
}

void TfrmViewer::KeyUp(int key) {
  switch (key) {
  case Qt::Key_Escape: return view_ == View::Normal ? TTradForm::reject() : SetView(View::Normal);
  case Qt::Key_Home: return Go(0);
  case Qt::Key_End: return Go(static_cast<int>(events_.Captures().Items.size()) - 1);
  case Qt::Key_Left:
  case Qt::Key_Up: return Go(index_ - 1);
  case Qt::Key_Right:
  case Qt::Key_Down: return Go(index_ + 1);
  default: return;
  }
}

/// Escape first leaves the full screen.
void TfrmViewer::reject() { view_ == View::Normal ? TTradForm::reject() : SetView(View::Normal); }

// Fetching

void TfrmViewer::TimerRetry() {
  const TCapture &capture = Capture();
  if (capture.State != CaptureState::Finished) {
    DisplayAnim(true);
    return start_.start(CheckMs);
  }
  // A picture that is here already needs no job, so going back to it shows it at once.
  if (capture.PictureState == PictureState::Finished) return ShowPicture();
  events_.RequestPicture(capture.Id);
  SetIsDownloading(true);
  DisplayAnim(true);
  LaunchDRCJob(DRCJob::Picture, capture.Id);
}

void TfrmViewer::DisplayAnim(bool show) {
  // Without this the ring would turn over the picture of the capture before.
  if (show) canvas_->SetPicture({});
  wait_->setVisible(show);
  CenterComponents();
}

void TfrmViewer::ShowPicture() {
  const QPixmap picture(QString::fromStdString(events_.Captures().PictureFile(Capture().Id)));
  DisplayAnim(false);
  canvas_->SetPicture(picture);
  // A file that is missing or can't be read gives a null picture; the canvas is then empty and the
  // status line says so.
  if (picture.isNull()) status_->setText(QString::fromStdString(Capture().Name + " - " + Loc("qsPreviewNoPicture")));
}

void TfrmViewer::LaunchDRCJob(DRCJob kind, int id) {
  // The result is handled from the event loop, after the job's callback has returned, with kind
  // and id copied. As this is the timer's context, nothing is called once the window is gone.
  job_ = events_.LaunchDRCJob(kind, id, [this, kind, id](int result) {
    QTimer::singleShot(0, this, [=, this] { JobEnded(kind, id, result); }); // it may ask
  });
}

void TfrmViewer::JobEnded(DRCJob kind, int id, int result) {
  if (result == TDRCResult::JobIsOver) {
    DisplayAnim(false);
    SetIsDownloading(false);
    const TActQuestion question{.text = Loc("qsPreviewIsFinishedNewSend"),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsPreviewIsNotFinishedNewTest"},
                                .html = true};
    if (AskAct(TBoxAsk(), question)) done(NewTest);
    return;
  }
  // The same step is tried again later. Otherwise Picture leads to ConfirmPicture for the same id,
  // and only after that is the picture shown; End has nothing to follow it.
  if (result > 0) return Retry(kind, id);
  if (kind == DRCJob::Picture) return LaunchDRCJob(DRCJob::ConfirmPicture, id);
  if (kind != DRCJob::ConfirmPicture) return;
  SetIsDownloading(false);
  ShowPicture();
  if (events_.Captures().AllPicturesAreDone()) LaunchDRCJob(DRCJob::End, -1);
}

void TfrmViewer::Retry(DRCJob kind, int id) {
  status_->setText(QString::fromStdString(Loc("qsPreviewServiceUnavailable")));
  SetIsDownloading(false); // the others may be here already
  // Repeats the kind that failed, so a failed ConfirmPicture doesn't start over with Picture. It
  // is dropped if another capture is shown by then or a job is running; End belongs to no capture
  // and needs only the latter.
  QTimer::singleShot(RetryMs, this, [=, this] {
    const bool isShown = kind == DRCJob::End || Capture().Id == id;
    if (isShown && !job_.Running()) LaunchDRCJob(kind, id);
  });
}
