// Every hit of one person on one link.
#pragma once
#include "reports/LinkResults.h"
#include "ui/TradForm.h"
#include <string>

class THitDetailForm : public TTradForm {
  Q_OBJECT
public:
  /// `lines` as THitHistory has them, with tabs.
  THitDetailForm(const TLinkResult &link, const std::string &email, const std::string &lines);
};

void ShowHitDetails(const TLinkResult &link, const std::string &email, const std::string &lines);
