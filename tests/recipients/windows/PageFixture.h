// The recipients page in a window, with a campaign that is open and a person who answers from a script.
#pragma once
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "recipients/windows/RecipientCommands.h"
#include "recipients/windows/RecipientsGrid.h"
#include "recipients/windows/RecipientsPage.h"
#include "recipients/windows/RecipientsView.h"
#include "support/Person.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include "ui/grids/SeekBar.h"
#include "workspace/Workspace.h"
#include "workspace/windows/CampaignWindows.h"
#include <gmock/gmock.h>

class RecipientsPage : public testing::Test {
protected:
  void SetUp() override {
    SetLanguage("us");
    ASSERT_TRUE(LoadLanguage());
    settings.Write("\\Paths", "AppData", disk / "data/");
    dialogs.Serve(workspace);
    ASSERT_TRUE(workspace.CheckWorkFolders());
    ASSERT_TRUE(workspace.Campaigns.NewCampaign(folder));
    page = std::make_unique<TRecipientsPage>(workspace);
    page->resize(900, 600);
    page->show();
    QApplication::setActiveWindow(page.get());
  }
  /// The campaign with this list in its file.
  void Open(const std::string &list) {
    workspace.Campaign.SetDirty(false);
    WriteFile(folder + CampaignFile::Recipients, list);
    ASSERT_TRUE(workspace.Campaigns.LoadCampaign(folder));
    QCoreApplication::processEvents();
  }
  TRecipientsView &View() const { return *page->findChild<TRecipientsView *>(); }
  TRecipientsGrid &Grid() const { return View().Grid(); }
  TDataList &List() const { return workspace.Campaign.Recipients; }
  QAction &Action(const char *name) const { return *page->findChild<QAction *>(name); }
  /// As a click on its menu item or button does.
  void Run(const char *name) {
    ASSERT_TRUE(WaitUntil([&] { return Action(name).isEnabled(); }));
    Action(name).trigger();
    QCoreApplication::processEvents();
  }
  std::vector<std::string> Shown(const std::string &caption) const {
    std::vector<std::string> values;
    const int field = List().Fields().FindByCaption(caption);
    for (int row = 0; row < Grid().GetRowCount(); ++row) values.emplace_back(Grid().GetRow(row).GetField(field));
    return values;
  }
  int Marked() const { return List().GetFlagCount(RowFlag::Marked); }

  TTemporaryFolder disk;
  const std::string folder = disk / "Spring/";
  TSettings settings{disk / "settings.ini"};
  TScriptedAsk ask;
  TCampaignWindows dialogs;
  mutable TWorkspace workspace{settings, ask, dialogs};
  std::unique_ptr<TRecipientsPage> page;
};
