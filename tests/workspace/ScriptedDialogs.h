// Answers the questions that need a window, and keeps what was shown.
#pragma once
#include "workspace/CampaignArchives.h"
#include "workspace/CampaignDialogs.h"

class TScriptedDialogs : public TCampaignDialogs {
public:
  std::string Campaign, Folder; // what is chosen
  std::optional<std::string> Next;
  std::vector<std::string> Offered; // campaigns in the last question
  std::string Proposed;             // of them
  std::string Clipboard;
  int SendProperties = 0;
  std::vector<TArchiveInfo> Archived; // of the last report

  std::string SelectCampaign() override { return Campaign; }
  std::optional<std::string> ActionNewOrExisting(const TNewOrExisting &question) override {
    Offered = question.Campaigns;
    Proposed = question.Proposed;
    return Next;
  }
  std::string SelectFolder(const std::string &, const std::string &, const std::string &) override { return Folder; }
  void ShowArchiveReport(const std::vector<TArchiveInfo> &batch) override { Archived = batch; }
  void ShowSendProperties() override { ++SendProperties; }
  void CopyToClipboard(const std::string &text) override { Clipboard = text; }
};
