#include "ui/NetProgress.h"
#include "ui/HtmlLabel.h"
#include "ui/Icons.h"
#include "ui/ImGauge.h"
#include "ui/Look.h"
#include <QCloseEvent>
#include <QCoreApplication>
#include <QHBoxLayout>
#include <QPointer>
#include <QTimer>
#include <QVBoxLayout>

namespace {

constexpr int NetProgressCloseDelay = 400; // milliseconds

std::function<bool()> netProgressAllowed;
QPointer<TFormNetProgress> netProgress;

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
  const auto text = new THtmlLabel;
  text->setObjectName("LabelMessage");
  text->setMinimumWidth(340);
  const auto gauge = new TimGauge;
  gauge->StartAnimation();
  const auto column = new QVBoxLayout;
  column->setSpacing(Space::Row);
  column->addWidget(text);
  column->addWidget(gauge);
  const auto row = new QHBoxLayout(this);
  row->setSpacing(Space::Group);
  row->addWidget(picture);
  row->addLayout(column, 1);
  TradControls();
}

void TFormNetProgress::closeEvent(QCloseEvent *event) { event->ignore(); }

void ShowNetProgress() {
  CloseTimer().stop();
  if (netProgress) return netProgress->raise();
  if (netProgressAllowed && !netProgressAllowed()) return;
  netProgress = new TFormNetProgress;
  netProgress->show();
}

void CloseNetProgress(bool now) {
  if (!netProgress) return;
  if (!now) return CloseTimer().start();
  CloseTimer().stop();
  netProgress->hide();
  netProgress->deleteLater();
  netProgress.clear();
}

bool IsNetProgressShown() { return netProgress; }

void SetNetProgressAllowed(std::function<bool()> allowed) { netProgressAllowed = std::move(allowed); }
