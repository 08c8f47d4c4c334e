/*
 * Shows one download from start to end. The constructor builds the controls and starts the job,
 * whose callbacks move the gauge and at last call Ended. Until then the close button is disabled,
 * and reject and closeEvent refuse as long as the job runs. An empty `file_` means that there is
 * no file, either not yet or because the download failed.
 */
#include "app/ShowDownload.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include "shared/Strings.h"
#include "ui/HtmlLabel.h"
#include "ui/ImGauge.h"
#include "ui/Look.h"
#include <QCloseEvent>
#include <QHBoxLayout>
#include <QPushButton>

namespace {
constexpr int Parts = 1000; // of the gauge: sizes may be larger than its numbers
}

TfShowDownload::TfShowDownload(TSession &session, const TUpdate &update)
    : TTradForm("ShowDownload"), text_(new QLabel), percent_(new QLabel), gauge_(new TimGauge), open_(new QPushButton),
      close_(new QPushButton) {
  text_->setWordWrap(true);
  text_->setText(QString::fromStdString(LocFormat("qsUpdateFetching", update.Version)));
  text_->setObjectName("lblState");
  percent_->setObjectName("lblPercent");
  gauge_->setObjectName("ProgressBar1");
  gauge_->SetRange(0, Parts);
  open_->setObjectName("OpenBtn");
  close_->setObjectName("CloseBtn");
  open_->hide();
  const auto news = new THtmlLabel;
  news->setObjectName("lbl");
  // The version is copied, since `update` is only a reference and the click comes later. Its dots
  // are dropped for the address: "1.2.3" becomes "123".
  connect(news, &QLabel::linkActivated, this,
          [version = update.Version] { BrowseUrl(LocFormat("~UpdateDetailsForVersion", Replace(version, ".", ""))); });
  const auto buttons = new QHBoxLayout;
  buttons->addStretch();
  buttons->addWidget(open_);
  buttons->addWidget(close_);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Group);
  column->setSpacing(Space::Row);
  for (QWidget *widget : std::initializer_list<QWidget *>{text_, gauge_, percent_, news}) column->addWidget(widget);
  column->addLayout(buttons);
  setMinimumWidth(440);
  TradControls();
  close_->setEnabled(false);
  connect(close_, &QPushButton::clicked, this, [this] { done(Accepted); });
  connect(open_, &QPushButton::clicked, this, [this] { BrowseUrl(file_); });
  // Started last, so that the callbacks find all the controls made.
  job_ = DownloadUpdate(session, update,
                        {.OnEnd = [this](const TDownloadedUpdate &result) { Ended(result); },
                         .OnProgress =
                             [this](int64_t done, int64_t total, const std::string &, bool &) {
                               // Multiplied before dividing, as whole numbers would otherwise give
                               // 0 until the end: 50 of 200 bytes are 50 * 1000 / 200 = 250 parts.
                               // A total of 0 leaves the gauge at 0.
                               gauge_->SetPosition(total > 0 ? static_cast<int>(done * Parts / total) : 0);
                               percent_->setText(QString::fromStdString(GetStrSize(done) + " / " + GetStrSize(total)));
                             }});
}

void TfShowDownload::Ended(const TDownloadedUpdate &result) {
  job_.Detach();
  // From here on `file_` decides what is shown: with a path, a full gauge and the open button;
  // without, the error and an empty gauge.
  file_ = result.File;
  text_->setText(QString::fromStdString(file_.empty() ? result.Error : LocFormat("qsUpdateReady", file_)));
  gauge_->SetPosition(file_.empty() ? 0 : Parts);
  open_->setVisible(!file_.empty());
  close_->setEnabled(true);
  close_->setFocus();
  adjustSize();
}

// Escape ends up here. The close button calls done instead and needs no check, as it stays
// disabled until Ended.
void TfShowDownload::reject() {
  if (!IsDownloading()) TTradForm::reject();
}

void TfShowDownload::closeEvent(QCloseEvent *event) {
  if (IsDownloading()) event->ignore();
  else TTradForm::closeEvent(event);
}
