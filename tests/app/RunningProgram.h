// The main window as the program starts it, for tests that click through it. Who starts again in the same home
// finds everything again.
#pragma once
#include "app/MainForm.h"
#include "shared/Loc.h"
#include "support/Person.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include "ui/BoxAsk.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include "workspace/windows/CampaignWindows.h"
#include <QAction>
#include <QMenuBar>

class TRunningProgram {
public:
  explicit TRunningProgram(const std::vector<std::string> &parameters = {}, bool hasLaunchActions = false) {
    dialogs_.Serve(Workspace);
    Window.HasLaunchActions = hasLaunchActions;
    Window.Start(parameters);
    EXPECT_TRUE(WaitUntil([&] { return Workspace.Flags.GetAppFlag(AppFlag::Started); }));
    QApplication::setActiveWindow(&Window);
  }

  std::string Title() const { return Window.windowTitle().toStdString(); }
  /// Chooses an item of the menus by its component name.
  void Choose(const char *item) {
    const auto action = Window.menuBar()->findChild<QAction *>(item);
    ASSERT_NE(action, nullptr) << item;
    action->trigger();
    Settle();
  }
  /// Commands are posted.
  static void Settle() {
    WaitUntil([] { return false; }, 20);
  }

private:
  TSettings settings_{SettingsFile()};
  TBoxAsk ask_;
  TCampaignWindows dialogs_;

public:
  TWorkspace Workspace{settings_, ask_, dialogs_};
  TMainForm Window{Workspace};
};

class TProgramTest : public testing::Test {
protected:
  void SetUp() override {
    for (const auto variable : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME"}) qputenv(variable, Home.Path().c_str());
    SetLanguage("us");
    ASSERT_TRUE(LoadLanguage());
    StartLook();
  }
  TTemporaryFolder Home;
};

/// The campaigns folder of a new home.
inline std::string CampaignsOf(const TTemporaryFolder &home) { return home / "Documents/Tovarelle 3/Campaigns/"; }
