// A workspace with folders of its own and an open campaign, whose list has people in two cities.
#pragma once
#include "base/Files.h"
#include "base/Paths.h"
#include "recipients/Recipients.h"
#include "shared/Loc.h"
#include "support/FoldersOnDisk.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "workspace/Campaigns.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"

class TOpenWorkspace {
public:
  TOpenWorkspace() : settings(disk / "settings") {
    SetLanguage("us");
    EXPECT_TRUE(LoadLanguage());
    StoreFolders(settings, disk);
    SwitchOffServices(services);
    Restart();
    EXPECT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Spring/"));
    EXPECT_EQ(workspace->Recipients.ImportText("Email\tName\tCity\r\nann@x.example\tAnn\tPortland\r\n"
                                               "bob@x.example\tBob\tSalem\r\ncid@x.example\tCid\tPortland\r\n"),
              3);
  }
  /// As the next run of the program finds it.
  void Restart() {
    workspace.emplace(settings, ask, dialogs);
    EXPECT_TRUE(workspace->CheckWorkFolders());
  }

  TTemporaryFolder disk;
  TCheats services;
  TSettings settings;
  TScriptedAsk ask;
  TScriptedDialogs dialogs;
  std::optional<TWorkspace> workspace;
};
