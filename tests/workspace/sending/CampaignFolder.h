// A campaign on the disk and a program of its own that sends it, to be killed and stopped.
#pragma once
#include "peers/ChildProcess.h"
#include "recipients/Recipients.h"
#include "support/ScriptedAsk.h"
#include "workspace/Campaigns.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"
#include <cstdlib>
#include <gtest/gtest.h>
#include <string>
#include <vector>

inline int FromEnvironment(const char *name, int otherwise) {
  const char *value = std::getenv(name);
  return value ? std::atoi(value) : otherwise;
}

inline std::string AddressOf(int person) { return "a" + std::to_string(person) + "@x.example"; }

inline void MakeCampaign(const std::string &folder, int people, int port) {
  TSettings settings(SettingsFile());
  TScriptedAsk ask;
  TScriptedDialogs dialogs;
  TWorkspace workspace(settings, ask, dialogs);
  ASSERT_TRUE(workspace.CheckWorkFolders());
  ASSERT_TRUE(workspace.Campaigns.NewCampaign(folder));
  std::string list = "Email\tName\r\n";
  for (int i = 0; i < people; ++i) list += AddressOf(i) + "\tN" + std::to_string(i) + "\r\n";
  ASSERT_EQ(workspace.Recipients.ImportText(list), people);
  TCampaign &campaign = workspace.Campaign;
  campaign.Content.SetText("Hello {Name}");
  campaign.Content.Change([](TMessageRecords &message) {
    message.TrackingActive = false;
    message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
  });
  campaign.ChangePreferences([&](TCampaignPreferences &preferences) {
    preferences.Smtp.Server = "localhost";
    preferences.Smtp.Port = port;
    preferences.Smtp.Sender = "shop@example.org";
    preferences.PauseCount = 0;
  });
  ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
}

inline std::vector<std::string> SendCommand(const std::string &folder) {
  return {std::string(std::getenv("PROGRAM_FOLDER")) + "../tests/send_campaign_folder", folder};
}
