#include "sending/windows/SendMenu.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "sending/SendSession.h"
#include "sending/SessionHistory.h"
#include "shared/Acts.h"
#include "shared/Programs.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Messages.h"
#include "ui/PostCommand.h"
#include "workspace/Workspace.h"

namespace {
constexpr int AllChecks = 31;
}

TSendMenu::TSendMenu(TWorkspace &workspace, TProgressView &progress, QWidget *parent)
    : QMenu(parent), workspace_(workspace), progress_(progress) {
  setObjectName("TBXMenuSend");
  AddPages();
  AddChecks();
  AddRecords();
  AddCommands();
  (new TFormTexts(this, "SendMenu"))->Fill();
  connect(this, &QMenu::aboutToShow, this, &TSendMenu::Update);
  connect(&workspace.Sending, &TSendSession::StageChanged, this, &TSendMenu::Update);
  connect(&workspace.Campaign, &TCampaign::Opened, this, &TSendMenu::Update);
  Update();
}

QAction *TSendMenu::Add(QMenu *menu, const char *name, const char *icon, std::function<void()> run) {
  const auto action = menu->addAction(*icon ? Icon(icon) : QIcon(), "");
  action->setObjectName(name);
  connect(action, &QAction::triggered, this,
          [this, name = std::string(name), run = std::move(run)] { PostCommand(this, name, run); });
  return action;
}

void TSendMenu::AddPages() {
  idle_.push_back(
      Add(this, "TBXSendMailing", "paper-plane-right", [this] { emit PageWanted("nbpEnvoi", "tsTestOrSend"); }));
  idle_.push_back(Add(this, "TBXSendProperties", "sliders-horizontal",
                      [this] { emit PageWanted("nbpEnvoi", "tsSendProperties"); }));
}

/// What the checklist before a send looks at: a bit for each group.
void TSendMenu::AddChecks() {
  const auto menu = addMenu(Icon("list-checks"), "");
  menu->setObjectName("CheckSubMenu");
  idle_.push_back(menu->menuAction());
  Add(menu, "ShowChecklistItem", "list-checks", [this] { emit ChecklistWanted(); });
  menu->addSeparator();
  for (const char *name :
       {"CheckDestItem", "CheckContentItem", "CheckHeaderItem", "CheckSendParamItem", "CheckTracking"}) {
    const int bit = 1 << checks_.size();
    checks_.push_back(Add(menu, name, "", [this, bit] { SetCheckFlags(workspace_.Program.CheckList ^ bit); }));
    checks_.back()->setCheckable(true);
  }
  menu->addSeparator();
  allChecks_ = Add(menu, "CheckListAllitem", "", [this] { SetCheckFlags(AllChecks); });
  noChecks_ = Add(menu, "CheckListNoneitem", "", [this] { SetCheckFlags(0); });
}

void TSendMenu::AddRecords() {
  addSeparator();
  idle_.push_back(Add(this, "TBXItem54", "file-html", [this] { HistoHtmlButClick(); }));
  log_ = Add(this, "LogEditBut", "notebook", [this] { LogEditButClick(); });
  clearLog_ = Add(this, "LogClearBut", "trash", [this] { LogClearButClick(); });
}

void TSendMenu::AddCommands() {
  addSeparator();
  for (const auto &[name, icon, keys, command] :
       {std::tuple("PauseItem", "pause", QKeySequence(Qt::Key_F8), SendCommand::Pause),
        {"ResumeItem", "play", QKeySequence(Qt::Key_F9), SendCommand::Resume},
        {"AbortItem", "stop", QKeySequence(Qt::SHIFT | Qt::Key_F8), SendCommand::Abort}}) {
    const auto action = Add(this, name, icon, [this, command = command] { progress_.DoCommand(command); });
    action->setShortcut(keys);
    commands_.emplace_back(action, command);
  }
}

void TSendMenu::Update() {
  const SendStage stage = workspace_.Sending.Stage();
  const bool isIdle = stage == SendStage::Idle, isOpen = workspace_.Campaign.IsOpen();
  const int flags = workspace_.Program.CheckList;
  for (QAction *action : idle_) action->setEnabled(isIdle && isOpen);
  for (size_t i = 0; i < checks_.size(); ++i) checks_[i]->setChecked(flags >> i & 1);
  allChecks_->setEnabled(flags != AllChecks);
  noChecks_->setEnabled(flags != 0);
  const bool hasLog = isIdle && isOpen && FileExists(workspace_.Campaign.Folder + CampaignFile::Journal);
  log_->setEnabled(hasLog);
  clearLog_->setEnabled(hasLog);
  for (const auto &[action, command] : commands_) action->setEnabled(CanDo(command, stage));
}

void TSendMenu::SetCheckFlags(int flags) {
  workspace_.Program.CheckList = flags;
  Update();
}

void TSendMenu::HistoHtmlButClick() {
  const TCampaign &campaign = workspace_.Campaign;
  const std::string file = campaign.Folder + "Report.html";
  WriteFile(file, HistoryReport(campaign.History, campaign.Name()));
  if (!BrowseUrl(file)) ErrorMessage(LocFormat("qsNoProgramForFile", file));
}

void TSendMenu::LogEditButClick() {
  const std::string file = workspace_.Campaign.Folder + CampaignFile::Journal;
  if (!BrowseUrl(file)) ErrorMessage(LocFormat("qsNoProgramForFile", file));
}

void TSendMenu::LogClearButClick() {
  const std::string file = workspace_.Campaign.Folder + CampaignFile::Journal;
  if (!ConfirmAct(workspace_.Ask, Loc("qsDeleteLog"), "qsdestroy", true)) return;
  DeleteFile(file);
  Update();
}
