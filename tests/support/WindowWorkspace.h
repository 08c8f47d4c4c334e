// A workspace with folders of its own, the program's dialogs and a person who answers from a script, for windows that
// stand on it.
#pragma once
#include "shared/Loc.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include "workspace/windows/CampaignWindows.h"

/// What the workspace finds when it is made.
struct TWindowWorkspaceParts {
  TWindowWorkspaceParts(const std::string &folder, const char *language) : settings(folder + "settings.ini") {
    SetLanguage(language);
    EXPECT_TRUE(LoadLanguage());
    settings.Write("\\Paths", "AppData", folder + "data/");
  }
  TSettings settings;
  TScriptedAsk ask;
  TCampaignWindows dialogs;
};

struct TWindowWorkspace : TWindowWorkspaceParts {
  explicit TWindowWorkspace(const std::string &folder, const char *language = "us")
      : TWindowWorkspaceParts(folder, language) {
    dialogs.Serve(workspace);
    EXPECT_TRUE(workspace.CheckWorkFolders());
  }
  void OpenExample() {
    workspace.CopyExampleCampaign();
    EXPECT_TRUE(workspace.Campaigns.LoadCampaign(workspace.Folders.Campaigns + Loc("qsDemoCampaign")));
  }
  mutable TWorkspace workspace{settings, ask, dialogs};
};

struct TWindowTestFolder {
  TTemporaryFolder disk;
};

class TWindowTest : public testing::Test, protected TWindowTestFolder, protected TWindowWorkspace {
protected:
  TWindowTest() : TWindowWorkspace(disk.Path()) {}
};
