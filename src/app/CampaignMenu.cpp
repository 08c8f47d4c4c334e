/*
 * Builds the campaign menu once and brings its changeable parts up to date each time it is about
 * to show. Entries made by Add don't run inside the menu's own signal but are posted, and then
 * call the workspace's campaigns. Quitting is the exception: its action is only handed out.
 * Whether there is anything to archive is found out by a job, so the menu opens without waiting
 * for the disk.
 */
#include "app/CampaignMenu.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "deliverability/Blacklists.h"
#include "ui/Icons.h"
#include "ui/PostCommand.h"
#include "workspace/CampaignImport.h"
#include "workspace/CampaignList.h"
#include "workspace/Campaigns.h"
#include "workspace/RecentCampaigns.h"
#include "workspace/Workspace.h"
#include "workspace/windows/OpenCampaignForm.h"

TCampaignMenu::TCampaignMenu(TWorkspace &workspace) : workspace_(workspace) {
  setObjectName("TBXCampagne");
  auto &campaigns = workspace.Campaigns;
  Add("TBXNewCampaign", "file-plus", [&] {
    if (campaigns.NewCampaignCommand()) emit Begun();
  })->setShortcut(QKeySequence::New);
  Add("TBXOpenCampaign", "folder-open", [&] { campaigns.LoadCampaign(); })->setShortcut(QKeySequence::Open);
  addSeparator();
  Add("TBXSaveCampaign", "floppy-disk", [&] {
    // Goes out before the save, so that listeners can hand over what is still being typed in a
    // cell.
    emit workspace.Campaign.EndCellEdits();
    workspace.Blacklists.DirtyWorkAll(TBlacklists::Question::None);
    campaigns.SaveCampaign();
  })->setShortcut(QKeySequence::Save);
  Add("TBXSaveAs", "copy", [&] { campaigns.SaveCampaignAs(); });
  addSeparator();
  for (size_t i = 0; i < recent_.size(); ++i) {
    recent_[i] = Add(("TBXMru" + std::to_string(i + 1)).c_str(), "", [this, i] {
      const auto &folders = workspace_.RecentCampaigns.Folders();
      // The list is read when the command runs, so the index is checked again. The copy keeps the
      // path valid even if loading changes the list.
      if (i < folders.size()) workspace_.Campaigns.LoadCampaign(std::string(folders[i]));
    });
    recent_[i]->setVisible(false);
  }
  recentLine_ = addSeparator();
  const auto choose = [this](TOpenCampaignForm::Purpose purpose) { TOpenCampaignForm(workspace_, purpose).Execute(); };
  archive_ = Add("TBXArchiveCampaign", "archive", [choose] { choose(TOpenCampaignForm::Purpose::Archive); });
  Add("TBXDestroyCampaign", "trash", [choose] { choose(TOpenCampaignForm::Purpose::Destroy); });
  const auto import = addMenu(Icon("tray-arrow-down"), "");
  import->setObjectName("TBXImportOld");
  Add(
      "TBXImportS1", "", [this] { TCampaignImport(workspace_).ImportS1(); }, import);
  Add(
      "TBXImportS2", "", [this] { TCampaignImport(workspace_).ImportS2(); }, import);
  addSeparator();
  // Nothing is connected to it here; whoever takes it from Quit() decides what it does.
  quit_ = addAction(Icon("sign-out"), "");
  quit_->setObjectName("Quitter1");
  quit_->setShortcut(QKeySequence::Quit);
  connect(this, &QMenu::aboutToShow, this, &TCampaignMenu::MruUpdateMenu);
}

QAction *TCampaignMenu::Add(const char *name, const char *icon, const std::function<void()> &run, QMenu *menu) {
  const auto action = (menu ? menu : this)->addAction(Icon(icon), "");
  action->setObjectName(name);
  // The function is copied into the connection, because the reference ends with this call.
  connect(action, &QAction::triggered, this, [this, run] { PostCommand(this, "command", run); });
  return action;
}

void TCampaignMenu::MruUpdateMenu() {
  const auto &folders = workspace_.RecentCampaigns.Folders();
  for (size_t i = 0; i < recent_.size(); ++i) {
    recent_[i]->setVisible(i < folders.size());
    if (i >= folders.size()) continue;
    // Qt takes a single & for the mark of a shortcut letter, so "Food & Wine" is set as "Food &&
    // Wine".
    recent_[i]->setText(QString::fromStdString(LastFolder(folders[i])).replace("&", "&&"));
    // Only the open campaign can carry a check mark. Setting both on each opening also undoes the
    // toggle that a click on it causes.
    recent_[i]->setCheckable(folders[i] == workspace_.Campaign.Folder);
    recent_[i]->setChecked(recent_[i]->isCheckable());
  }
  recentLine_->setVisible(!folders.empty());
  // One search at a time: while it runs, the archive entry keeps the state it had.
  if (looking_.Running()) return; // a share may take long, or hang
  // The job gets copies of both paths, so it reads nothing from the workspace while the person
  // goes on working.
  looking_ = workspace_.Jobs.Start<bool>(
      [campaigns = workspace_.Folders.Campaigns, open = workspace_.Campaign.Folder](TJob &, bool &areOthers) {
        try {
          areOthers = !GetCampaigns(campaigns, open).empty();
        } catch (const EFileError &) { // who opens one is told
        }
      },
      {.OnEnd = [this](bool areOthers) { archive_->setEnabled(areOthers); }});
}
