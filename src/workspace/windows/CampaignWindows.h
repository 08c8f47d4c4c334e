// The dialogs through which the workspace asks about campaigns.
#pragma once
#include "workspace/CampaignDialogs.h"
#include <functional>

class TWorkspace;

class TCampaignWindows : public TCampaignDialogs {
public:
  /// The workspace is made with these dialogs, so it comes after them.
  void Serve(TWorkspace &workspace) { workspace_ = &workspace; }
  /// The main window shows one of its pages, and a tab of it.
  std::function<void(const std::string &page, const std::string &tab)> ShowPage;

  std::string SelectCampaign() override;
  std::optional<std::string> ActionNewOrExisting(const TNewOrExisting &question) override;
  void ShowArchiveReport(const std::vector<TArchiveInfo> &batch) override;
  std::string SelectFolder(const std::string &title, const std::string &text, const std::string &start) override;
  void ShowSendProperties() override;
  void CopyToClipboard(const std::string &text) override;

private:
  TWorkspace *workspace_ = nullptr;
};
