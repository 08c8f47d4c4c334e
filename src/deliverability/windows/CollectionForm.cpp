#include "deliverability/windows/CollectionForm.h"
#include "deliverability/Blacklists.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include <QCloseEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>

TCollectionForm::TCollectionForm(TWorkspace &workspace, TReport report)
    : TTradForm("CollectionForm"), workspace_(workspace), report_(report), picture_(new QLabel), text_(new QLabel),
      bar_(new QProgressBar), button_(new QPushButton) {
  text_->setObjectName("Report");
  text_->setTextFormat(Qt::PlainText); // subjects of mails and words of servers
  text_->setWordWrap(true);
  text_->setMinimumWidth(400);
  text_->setMinimumHeight(3 * text_->fontMetrics().lineSpacing());
  text_->setAlignment(Qt::AlignLeft | Qt::AlignTop);
  text_->setTextInteractionFlags(Qt::TextSelectableByMouse);
  picture_->setPixmap(Icon("mailbox").pixmap(Size::LargeIcon));
  picture_->setAlignment(Qt::AlignTop);
  bar_->setRange(0, 0);
  button_->setObjectName("CloseBut");
  button_->setText(QString::fromStdString(Loc("qsCancel")));
  connect(button_, &QPushButton::clicked, this, &TCollectionForm::reject);

  const auto top = new QHBoxLayout;
  top->setSpacing(Space::Group);
  top->addWidget(picture_);
  top->addWidget(text_, 1);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Group);
  column->addLayout(top);
  column->addWidget(bar_);
  column->addWidget(button_, 0, Qt::AlignRight);
  TradControls();
}

bool TCollectionForm::Run(const TStart &start) {
  isRunning_ = start({.OnEnd = [this](TBouncesResults &results) { ShowReport(results); },
                      .OnProgress = [this](int64_t done, int64_t total, const std::string &text,
                                           bool &) { ShowProgress(done, total, text); }});
  if (!isRunning_) return false;
  ShowModal();
  workspace_.Blacklists.SettleDoubts();
  return wentWell_;
}

void TCollectionForm::ShowProgress(int64_t done, int64_t total, const std::string &text) {
  bar_->setRange(0, static_cast<int>(total));
  bar_->setValue(static_cast<int>(done));
  // A subject may be as long as its sender likes.
  const QString shown = QString::fromStdString(text).simplified();
  if (!shown.isEmpty()) text_->setText(text_->fontMetrics().elidedText(shown, Qt::ElideRight, text_->width()));
}

void TCollectionForm::ShowReport(const TBouncesResults &results) {
  isRunning_ = false;
  wentWell_ = results.Error.empty();
  text_->setText(QString::fromStdString(report_(results)));
  text_->setMinimumHeight(text_->heightForWidth(text_->width())); // the window grows with it
  picture_->setPixmap(Icon(wentWell_ ? "check-circle" : "warning").pixmap(Size::LargeIcon));
  bar_->hide();
  button_->setText(QString::fromStdString(Loc("qsClose")));
  button_->setEnabled(true);
  button_->setFocus();
}

void TCollectionForm::Stop() {
  workspace_.Collections.Cancel();
  button_->setEnabled(false);
}

void TCollectionForm::reject() {
  if (isRunning_) Stop(); // its end comes soon, with what was found until then
  else TTradForm::reject();
}

void TCollectionForm::closeEvent(QCloseEvent *event) {
  if (!isRunning_) return TTradForm::closeEvent(event);
  Stop();
  event->ignore();
}
