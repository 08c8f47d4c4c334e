/*
 * Keeps at most one current progress window, held in netProgress, which ShowNetProgress makes or
 * reuses and CloseNetProgress gives up. A delayed close runs on one shared timer, and a new
 * showing stops it, so calls in quick succession share a window. Open questions are counted, and
 * while there are any the window exists but stays hidden.
 */
#include "ui/NetProgress.h"
#include "shared/Loc.h"
#include "ui/HtmlLabel.h"
#include "ui/Icons.h"
#include "ui/ImGauge.h"
#include "ui/Look.h"
#include <QCloseEvent>
#include <QCoreApplication>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QPointer>
#include <QPushButton>
#include <QTimer>
#include <QVBoxLayout>

namespace {

constexpr int NetProgressCloseDelay = 400; // milliseconds

std::function<bool()> netProgressAllowed;
QPointer<TFormNetProgress> netProgress;
int questions = 0; // that are open

QTimer &CloseTimer() {
  static const auto timer = [] {
    const auto made = new QTimer(QCoreApplication::instance());
    made->setSingleShot(true);
    made->setInterval(NetProgressCloseDelay);
    QObject::connect(made, &QTimer::timeout, [] { CloseNetProgress(true); });
    return made;
  }();
  return *timer;
}

} // namespace

TFormNetProgress::TFormNetProgress() : TTradForm("FormNetProgress") {
  setWindowFlags(Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint);
  setModal(true);
  setProperty(GoesByItself, true);
  const auto picture = new QLabel;
  picture->setPixmap(IconPixmap("cloud-arrow-up", Size::LargeIcon, devicePixelRatioF(), Tone::Accent));
  text_ = new THtmlLabel;
  text_->setObjectName("LabelMessage");
  text_->setMinimumWidth(340);
  stop_ = new QPushButton(QString::fromStdString(Loc("qsCancel")));
  stop_->setObjectName("StopBut");
  stop_->setAutoDefault(false);
  stop_->hide();
  connect(stop_, &QPushButton::clicked, this, [this] {
    // The copy outlives the window's hold on the function. Closing comes first, so that a
    // ShowNetProgress inside the function makes a new window instead of reusing this one.
    const auto onStop = onStop_;
    CloseNetProgress(true);
    onStop();
  });
  const auto gauge = new TimGauge;
  gauge->StartAnimation();
  const auto column = new QVBoxLayout;
  column->setSpacing(Space::Row);
  column->addWidget(text_);
  column->addWidget(gauge);
  column->addWidget(stop_, 0, Qt::AlignRight);
  const auto row = new QHBoxLayout(this);
  row->setSpacing(Space::Group);
  row->addWidget(picture);
  row->addLayout(column, 1);
  TradControls();
}

void TFormNetProgress::Tell(const std::string &text, std::function<void()> onStop) {
  // An empty text keeps the former one, but the way to stop is replaced each time: a call without
  // `onStop` takes the button away.
  if (!text.empty()) text_->setText(QString::fromStdString(text));
  onStop_ = std::move(onStop);
  stop_->setVisible(static_cast<bool>(onStop_));
}

/// Else it ends with the work.
void TFormNetProgress::keyPressEvent(QKeyEvent *event) {
  if (event->key() == Qt::Key_Escape && onStop_) stop_->click();
}

// The window can't be closed from outside; CloseNetProgress hides it, which doesn't pass through
// here.
void TFormNetProgress::closeEvent(QCloseEvent *event) { event->ignore(); }

void ShowNetProgress(const std::string &text, std::function<void()> onStop) {
  CloseTimer().stop();
  // A window that already exists is not subject to the permission again; that is asked only before
  // a new one is made.
  if (netProgress) return netProgress->Tell(text, std::move(onStop)), netProgress->raise();
  if (netProgressAllowed && !netProgressAllowed()) return;
  netProgress = new TFormNetProgress;
  netProgress->Tell(text, std::move(onStop));
  // Behind a question the window is only made; the end of the last TBehindQuestion shows it.
  if (questions == 0) netProgress->show();
}

TBehindQuestion::TBehindQuestion() {
  ++questions;
  if (netProgress) netProgress->hide();
}

TBehindQuestion::~TBehindQuestion() {
  // With two questions open, the end of the first leaves the count at 1 and the window hidden.
  if (--questions == 0 && netProgress) netProgress->show();
}

void CloseNetProgress(bool now) {
  if (!netProgress) return;
  // Starting a running timer begins the 400 milliseconds anew.
  if (!now) return CloseTimer().start();
  CloseTimer().stop();
  netProgress->hide();
  // The call may come from the window's own button, so the window must outlive it. The pointer is
  // cleared by hand, since until the deletion it would still lead to the window that is going.
  netProgress->deleteLater();
  netProgress.clear();
}

// True also while the window is hidden behind a question or waits for its delayed close.
bool IsNetProgressShown() { return netProgress; }

void SetNetProgressAllowed(std::function<bool()> allowed) { netProgressAllowed = std::move(allowed); }
