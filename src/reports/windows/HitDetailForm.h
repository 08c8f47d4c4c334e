// Every hit of one person on one link.
#pragma once
#include "reports/CampaignResults.h"
#include "reports/LinkResults.h"
#include "ui/TradForm.h"
#include <string>

class THitDetailForm : public TTradForm {
  Q_OBJECT
public:
  /// The lines of the history with tabs.
  THitDetailForm(const TLinkResult &link, const std::string &email, const THitHistory &history);
};

void ShowHitDetails(const TLinkResult &link, const std::string &email, const THitHistory &history);
