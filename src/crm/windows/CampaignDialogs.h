// The small dialogs on campaigns: which ones come into the store, and what one of them holds.
#pragma once
#include "crm/CampaignViews.h"
#include "ui/TradForm.h"

class TSelCmpFrame;
class TWorkspace;

/// Several sent campaigns to choose from.
class TSelectCampaignCRM : public TTradForm {
  Q_OBJECT
public:
  explicit TSelectCampaignCRM(TWorkspace &workspace);
  /// The names of the chosen campaigns; none when it was cancelled.
  std::vector<std::string> Execute();

private:
  TSelCmpFrame *frame_;
};

/// When a campaign was made and sent, and how often each link was hit.
class TCampaignDetail : public TTradForm {
  Q_OBJECT
public:
  TCampaignDetail(TCRM &crm, int64_t campaign);
};
