// The recipients page in a window, with a campaign that is open and a person who answers from a script.
#pragma once
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "recipients/windows/RecipientCommands.h"
#include "recipients/windows/RecipientsGrid.h"
#include "recipients/windows/RecipientsPage.h"
#include "recipients/windows/RecipientsView.h"
#include "support/Person.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include "ui/grids/SeekBar.h"
#include "workspace/Campaigns.h"
#include <gmock/gmock.h>

class RecipientsPage : public TWindowTest {
protected:
  void SetUp() override {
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

  const std::string folder = disk / "Spring/";
  std::unique_ptr<TRecipientsPage> page;
};
