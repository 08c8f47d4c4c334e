#include "workspace/windows/OpenCampaignForm.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include "workspace/windows/SelCmpFrame.h"
#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QShortcut>
#include <QVBoxLayout>

namespace {

struct TTexts {
  const char *title, *message;
};

TTexts TextsFor(TOpenCampaignForm::Purpose purpose) {
  switch (purpose) {
  case TOpenCampaignForm::Purpose::Open: break;
  case TOpenCampaignForm::Purpose::Destroy: return {"qsDestroyCampaignOrArchiveTitle", "qsDestroyCampaignOrArchiveMsg"};
  case TOpenCampaignForm::Purpose::TakeHtml: return {"qsOpenHTMLArchiveTitle", "qsOpenHTMLArchiveMsg"};
  case TOpenCampaignForm::Purpose::TakeText: return {"qsOpenTextArchiveTitle", "qsOpenTextArchiveMsg"};
  }
  return {"qsOpenCampaignOrArchiveTitle", "qsOpenCampaignOrArchiveMsg"};
}

} // namespace

TOpenCampaignForm::TOpenCampaignForm(TWorkspace &workspace, Purpose purpose)
    : TTradForm("OpenCampaignForm"), workspace_(workspace), purpose_(purpose),
      frame_(new TSelCmpFrame(workspace.Folders.ApplicationData())) {
  const bool destroys = purpose == Purpose::Destroy;
  const TTexts texts = TextsFor(purpose);
  setWindowTitle(QString::fromStdString(Loc(texts.title)));
  const auto message = new QLabel(QString::fromStdString(Loc(texts.message)));
  message->setWordWrap(true);

  const auto buttons = new QDialogButtonBox;
  ok_ = buttons->addButton(QString::fromStdString(Loc(destroys ? "qsdestroy" : "qsOk")), QDialogButtonBox::AcceptRole);
  ok_->setObjectName("OkBut");
  ok_->setProperty("danger", destroys);
  const auto cancel =
      buttons->addButton(QString::fromStdString(Loc(destroys ? "qsClose" : "qsCancel")), QDialogButtonBox::RejectRole);
  cancel->setObjectName("CancelBut");
  (destroys ? cancel : ok_)->setDefault(true);
  cancel->setProperty("plain", destroys);

  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Group);
  column->addWidget(message);
  column->addWidget(frame_, 1);
  column->addWidget(buttons);

  connect(buttons, &QDialogButtonBox::accepted, this, &TOpenCampaignForm::OkButClick);
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  connect(frame_, &TSelCmpFrame::Confirmed, this, &TOpenCampaignForm::OkButClick);
  if (destroys)
    connect(new QShortcut(QKeySequence::Delete, this), &QShortcut::activated, this, &TOpenCampaignForm::OkButClick);
  TradControls();
  FillList();
  frame_->setFocus();
  setMinimumSize(480, 360);
  resize(620, 560);
}

void TOpenCampaignForm::FillList() {
  frame_->Execute({.CampaignsFolder = workspace_.Folders.Campaigns,
                   .OpenCampaign = workspace_.Campaign.Folder,
                   .IncludeOpen = purpose_ == Purpose::Open || purpose_ == Purpose::Destroy});
  ok_->setEnabled(!frame_->IsEmpty());
}

std::string TOpenCampaignForm::Execute() { return ShowModal() == Modal::Ok ? frame_->GetSelection() : ""; }

void TOpenCampaignForm::OkButClick() {
  if (frame_->IsEmpty()) return;
  if (purpose_ == Purpose::Destroy) DestroyCampaign();
  else done(Modal::Ok);
}

void TOpenCampaignForm::DestroyCampaign() {
  const bool goesOn = workspace_.Campaigns.DestroyCampaign(frame_->GetSelection());
  if (!goesOn) return done(Modal::Ok);
  FillList();
}
