// The message page of an open campaign, with the work of this room behind its commands.
#pragma once
#include "composition/windows/Hyperlinks.h"
#include "composition/windows/Pictures.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "support/Person.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include "workspace/Workspace.h"
#include "workspace/windows/CampaignWindows.h"
#include <QAction>
#include <gmock/gmock.h>

class TComposition : public testing::Test {
protected:
  void SetUp() override {
    SetLanguage("us");
    ASSERT_TRUE(LoadLanguage());
    settings.Write("\\Paths", "AppData", disk / "data/");
    dialogs.Serve(workspace);
    ASSERT_TRUE(workspace.CheckWorkFolders());
    ASSERT_TRUE(workspace.Campaigns.NewCampaign(disk / "Spring/"));
    page = std::make_unique<TMessagePage>(workspace);
    ConnectHyperlinks(*page, workspace);
    ConnectPictures(*page, workspace);
    page->resize(900, 600);
    page->show();
    QApplication::setActiveWindow(page.get());
  }
  void Show(const char *html) {
    Content().SetSource(html);
    page->ShowTab("tsWysiwyg");
    ASSERT_TRUE(WaitUntil([&] { return !Editor().Busy(); }));
  }
  void Run(const char *name) {
    ASSERT_TRUE(WaitUntil([&] { return page->Commands().Action(name)->isEnabled(); }, 5000)) << name;
    page->Commands().Action(name)->trigger();
    QCoreApplication::processEvents();
  }
  TMessageContent &Content() { return workspace.Campaign.Content; }
  ::Editor &Editor() const { return page->Design().Editor(); }

  TTemporaryFolder disk;
  TSettings settings{disk / "settings.ini"};
  TScriptedAsk ask;
  TCampaignWindows dialogs;
  TWorkspace workspace{settings, ask, dialogs};
  std::unique_ptr<TMessagePage> page;
  TPerson person;
};
