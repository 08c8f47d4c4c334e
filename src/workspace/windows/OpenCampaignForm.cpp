/*
 * Lists campaigns and archives in a TSelCmpFrame and acts on the choice according to a Purpose. To
 * open or take something, the dialog closes and Execute() returns the path of the choice; deleting
 * and archiving happen while it is still open. FillList() translates the purpose into what the
 * frame lists, and OkButClick() is the one way to every action. AddCampaignSource() uses the same
 * dialog to offer recipients from other campaigns and archives.
 */
#include "workspace/windows/OpenCampaignForm.h"
#include "base/Files.h"
#include "exchange/sheets/ListSources.h"
#include "shared/Ask.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "workspace/CampaignArchives.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include "workspace/windows/SelCmpFrame.h"
#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QShortcut>
#include <QVBoxLayout>

namespace {

using Purpose = TOpenCampaignForm::Purpose;

// Keys for Loc(), not the texts themselves.
struct TTexts {
  const char *title, *message, *ok;
};

// Open leaves the switch and gets the texts at the end, as would a purpose that has no case here.
TTexts TextsFor(Purpose purpose) {
  switch (purpose) {
  case Purpose::Open: break;
  case Purpose::Destroy: return {"qsDestroyCampaignOrArchiveTitle", "qsDestroyCampaignOrArchiveMsg", "qsdestroy"};
  case Purpose::Archive: return {"qsMultiArchiveTitle", "qsMultiArchiveMessage", "qsArchiver"};
  case Purpose::TakeHtml: return {"qsOpenHTMLArchiveTitle", "qsOpenHTMLArchiveMsg", "qsTake"};
  case Purpose::TakeText: return {"qsOpenTextArchiveTitle", "qsOpenTextArchiveMsg", "qsTake"};
  case Purpose::TakeHeader: return {"qsOpenHeaderArchiveTitle", "qsOpenHeaderArchiveMsg", "qsTake"};
  case Purpose::TakeRecipients: return {"qsOpenDestArchiveTitle", "qsOpenDestArchiveMsg", "qsTake"};
  }
  return {"qsOpenCampaignOrArchiveTitle", "qsOpenCampaignOrArchiveMsg", "qsOpen"};
}

} // namespace

TOpenCampaignForm::TOpenCampaignForm(TWorkspace &workspace, Purpose purpose)
    : TTradForm("OpenCampaignForm"), workspace_(workspace), purpose_(purpose),
      frame_(new TSelCmpFrame(workspace.Jobs, workspace.Folders.ApplicationData())) {
  // Deleting turns the buttons round: the closing button becomes the default one, and the other is
  // marked as dangerous.
  const bool destroys = purpose == Purpose::Destroy;
  // These two do their work inside the dialog, so the second button says that it closes rather
  // than cancels.
  const bool staysOpen = destroys || purpose == Purpose::Archive;
  const TTexts texts = TextsFor(purpose);
  setWindowTitle(QString::fromStdString(Loc(texts.title)));
  const auto message = new QLabel(QString::fromStdString(Loc(texts.message)));
  message->setWordWrap(true);

  const auto buttons = new QDialogButtonBox;
  ok_ = buttons->addButton(QString::fromStdString(Loc(texts.ok)), QDialogButtonBox::AcceptRole);
  ok_->setObjectName("OkBut");
  ok_->setProperty("danger", destroys);
  const auto cancel =
      buttons->addButton(QString::fromStdString(Loc(staysOpen ? "qsClose" : "qsCancel")), QDialogButtonBox::RejectRole);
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
  // A row that is activated in the list counts as a click on the button.
  connect(frame_, &TSelCmpFrame::Confirmed, this, &TOpenCampaignForm::OkButClick);
  if (destroys)
    connect(new QShortcut(QKeySequence::Delete, this), &QShortcut::activated, this, &TOpenCampaignForm::OkButClick);
  connect(frame_, &TSelCmpFrame::Selected, this, [this] { ok_->setEnabled(!frame_->IsEmpty()); });
  TradControls();
  FillList();
  frame_->setFocus();
  setMinimumSize(480, 360);
  resize(620, 560);
}

// Called again after each deletion. An empty archives folder makes the frame list campaigns alone,
// as when archiving, where the rows get ticks instead. When something is to be taken from a
// campaign, the open one is left out.
void TOpenCampaignForm::FillList() {
  const bool archives = purpose_ == Purpose::Archive;
  const bool all = purpose_ == Purpose::Open || purpose_ == Purpose::Destroy || archives;
  frame_->Execute({.CampaignsFolder = workspace_.Folders.Campaigns,
                   .ArchivesFolder = archives ? "" : workspace_.Folders.Archives,
                   .ArchivesFirst = purpose_ == Purpose::TakeHeader || purpose_ == Purpose::TakeRecipients,
                   .OpenCampaign = workspace_.Campaign.Folder,
                   .IncludeOpen = all,
                   .Ticks = archives});
  // OkBut is enabled only while a row is in sight; the Selected signal keeps it so when the filter
  // changes.
  ok_->setEnabled(!frame_->IsEmpty());
}

std::string TOpenCampaignForm::Execute() {
  const bool isChosen = ShowModal() == Modal::Ok;
  // It often closes together with a report or a question above it: the desktop may then give the keyboard to nobody.
  if (parentWidget()) parentWidget()->activateWindow();
  return isChosen ? frame_->GetSelection() : "";
}

// Delete and an activated row come here without the button, so its disabled state doesn't protect
// an empty list.
void TOpenCampaignForm::OkButClick() {
  if (frame_->IsEmpty()) return;
  if (purpose_ == Purpose::Destroy) DestroyCampaign();
  else if (purpose_ == Purpose::Archive) ArchiveMarked();
  else done(Modal::Ok);
}

void TOpenCampaignForm::DestroyCampaign() {
  const std::string chosen = frame_->GetSelection();
  // The selection is a path, and its form tells an archive from a campaign. When the campaign
  // isn't destroyed the dialog closes; in the other cases the list is filled again, and the frame
  // selects the row that has moved up into the same place.
  if (IsArchive(chosen)) TCampaignArchives(workspace_).Destroy(chosen);
  else if (!workspace_.Campaigns.DestroyCampaign(chosen)) return done(Modal::Ok);
  FillList();
}

// Works on the ticked rows, not on the selected one. With none ticked, or when ArchiveInLot()
// returns false, the dialog stays open and the ticks remain.
void TOpenCampaignForm::ArchiveMarked() {
  const std::vector<std::string> names = frame_->GetMarkedCampaigns();
  if (names.empty())
    return void(ModalMessage(Loc("qsNoMarkedArchive"), windowTitle().toStdString(), Picture::Information));
  if (TCampaignArchives(workspace_).ArchiveInLot(names)) done(Modal::Ok);
}

// Both functions keep a reference to the workspace, which must live for as long as the source may
// be used.
void AddCampaignSource(TWorkspace &workspace) {
  const auto read = [&workspace](const TListRequest &request) -> std::optional<TImportedList> {
    // A request that names a file needs no dialog.
    const std::string chosen = request.File.empty()
                                   ? TOpenCampaignForm(workspace, TOpenCampaignForm::Purpose::TakeRecipients).Execute()
                                   : request.File;
    // Nothing was chosen: no list at all, which differs from a list without recipients.
    if (chosen.empty()) return std::nullopt;
    return TCampaignArchives(workspace).ReadRecipients(chosen);
  };
  // Asks anew at each call, so a changed archives folder or a first archive counts at once. The
  // source is greyed while the folder is missing or holds no *.tvz file.
  const auto isThereArchives = [&workspace] {
    const std::string &folder = workspace.Folders.Archives;
    return DirectoryExists(folder) && !GetFiles(folder, "*.tvz").empty() ? Offer::Open : Offer::Greyed;
  };
  workspace.Sources.Add(RecipientSource::Archive, {.Read = read, .OfferNow = isThereArchives});
}
