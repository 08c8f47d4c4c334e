// A new home with the sample campaign open, in the language that is set.
#pragma once
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include "workspace/windows/CampaignWindows.h"
#include <filesystem>
#include <gtest/gtest.h>

class TSampleWorkspace {
public:
  explicit TSampleWorkspace(TAsk &ask) : settings_(Home / "settings.ini"), Workspace(Settings(), ask, dialogs_) {
    for (const auto folder : {&Workspace.Folders.Campaigns, &Workspace.Folders.Sub}) {
      *folder = Home / "work/";
      std::filesystem::create_directories(*folder);
    }
    Workspace.Folders.Blacklists = Home / "lists/"; // chosen too: nobody is asked whether colleagues use the campaigns
    std::filesystem::create_directories(Workspace.Folders.Blacklists);
    Workspace.CopyExampleCampaign();
    EXPECT_TRUE(Workspace.Campaigns.LoadCampaign(Workspace.Folders.Campaigns + Loc("qsDemoCampaign")));
  }

  const TTemporaryFolder Home;

private:
  TSettings &Settings() {
    settings_.Write("\\Paths", "AppData", Home / "data/");
    return settings_;
  }
  TSettings settings_;
  TCampaignWindows dialogs_;

public:
  TWorkspace Workspace;
};
