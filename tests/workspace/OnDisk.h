// A program without windows, with folders of its own on the disk and a person who answers from a script.
#pragma once
#include "shared/Loc.h"
#include "support/FoldersOnDisk.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"

class TWorkspaceOnDisk : public testing::Test {
protected:
  TWorkspaceOnDisk() : settings(disk / "settings") {
    SetLanguage("us");
    LoadLanguage();
    StoreFolders(settings, disk);
    workspace.emplace(settings, ask, dialogs);
    EXPECT_TRUE(workspace->CheckWorkFolders());
  }
  std::string Folder(const std::string &name) const { return disk / ("CampaignPath/" + name + "/"); }
  TCampaign &Campaign() { return workspace->Campaign; }
  TCampaigns &Campaigns() { return workspace->Campaigns; }

  const TTemporaryFolder disk{MemoryDisk()};
  TSettings settings;
  TScriptedAsk ask;
  TScriptedDialogs dialogs;
  std::optional<TWorkspace> workspace;
};
