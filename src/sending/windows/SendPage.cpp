#include "sending/windows/SendPage.h"
#include "deliverability/Blacklists.h"
#include "routing/RoutingSessions.h"
#include "sending/MailAccount.h"
#include "sending/SendSession.h"
#include "sending/windows/SendMenu.h"
#include "ui/DrawTab.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include "workspace/windows/Help.h"
#include <QApplication>
#include <QVBoxLayout>

TSendPage::TSendPage(TWorkspace &workspace)
    : TMainPage("SendPage", workspace), dialogs_(workspace), views_(new TSendViews(workspace, this)),
      preview_(new QWidget), progress_(new TProgressView(workspace)), routing_(new TRoutingInfosView(workspace)),
      menu_(new TSendMenu(workspace, *progress_, this)) {
  AddTab(views_->Sendwb, "tsSendProperties");
  AddTab(preview_, "tsPreview");
  AddTab(views_->Sendwb2, "tsTestOrSend");
  AddTab(progress_, "tsSuivi");
  AddTab(routing_, "tsRoutingInfos");
  Tabs().OnIsTabVisible = [this](const std::string &tab) { return tab != "tsRoutingInfos" || routing_->IsWanted(); };
  const auto showTabs = [this] { Tabs().ReCreateTabs(); };
  connect(&workspace.Campaign, &TCampaign::Opened, this, showTabs);
  connect(&workspace.RoutingSessions, &TRoutingSessions::Changed, this, showTabs);
  connect(&workspace.Campaign, &TCampaign::PreferencesChanged, this, [=, this](const TCampaignPreferences &before) {
    if (before.Routing.Use != Workspace().Campaign.Preferences.Routing.Use) showTabs();
  });
  TradControls();
  connect(&dialogs_, &TSendWindows::PageWanted, this, &TMainPage::PageWanted);
  connect(&dialogs_, &TSendWindows::OptionsWanted, this, &TMainPage::OptionsWanted);
  connect(menu_, &TSendMenu::ChecklistWanted, &dialogs_, &TSendWindows::ShowChecklist);
  connect(menu_, &TSendMenu::PageWanted, this, [this](const std::string &name, const std::string &tab) {
    emit PageWanted(name, tab);
    views_->TakeKeys();
  });
  connect(views_, &TSendViews::HelpWanted, this, [](const std::string &topic) { ShowHelp(topic); });
  connect(&workspace.Sending, &TSendSession::StageChanged, this, &TSendPage::StageChanged);
}

void TSendPage::SetPreview(QWidget *view) {
  const auto column = new QVBoxLayout(preview_);
  column->setContentsMargins(0, 0, 0, 0);
  column->addWidget(view);
}

std::vector<QMenu *> TSendPage::Menus() { return {menu_}; }

std::vector<QAction *> TSendPage::EditActions() {
  for (TIE4WebBrowser *page : {views_->Sendwb, views_->Sendwb2})
    if (page->isVisibleTo(this)) return page->EditActions();
  return {};
}

bool TSendPage::StaysDuringSend(const QMenu *menu) const { return menu == menu_; }

void TSendPage::WatchSessions(bool isShown) {
  const std::string tab = ActiveTab();
  const bool isRouted = Workspace().Campaign.Preferences.Routing.Use;
  Workspace().RoutingSessions.SetShown(isShown && (tab == "tsRoutingInfos" || (tab == "tsTestOrSend" && isRouted)));
}

void TSendPage::hideEvent(QHideEvent *event) {
  WatchSessions(false);
  TMainPage::hideEvent(event);
}

void TSendPage::Entered() {
  Tabs().ReCreateTabs();
  WatchSessions(true);
  if (Workspace().Sending.Stage() == SendStage::Idle) Workspace().Blacklists.ShowFates();
  Workspace().Sending.FreeWhoHasNone();
  if (ActiveTab() == "tsTestOrSend") views_->UpdateSendPage();
  if (ActiveTab() == "tsSuivi") progress_->ShowPromotion();
}

bool TSendPage::MayLeave() {
  return MayClose() && (ActiveTab() != "tsSendProperties" || Workspace().Campaigns.GoogleAnalyticsParamsOK());
}

bool TSendPage::MayClose() {
  if (Workspace().Sending.Stage() == SendStage::Idle || ActiveTab() != "tsSuivi") return true;
  QApplication::beep();
  return false;
}

void TSendPage::StageChanged(SendStage stage) {
  if (stage != SendStage::Idle && stage != SendStage::Checking) ShowTab("tsSuivi");
}
