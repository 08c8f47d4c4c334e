// Which of the chosen campaigns went into the archive, and why the others stayed.
#pragma once
#include "ui/TradForm.h"
#include "workspace/CampaignArchives.h"

class TFArchiveReport : public TTradForm {
  Q_OBJECT
public:
  explicit TFArchiveReport(const std::vector<TArchiveInfo> &batch);
};
