// What an exported list says of bounces and complaints, in the words that people read. It has copies of all it needs.
#pragma once
#include "data/DataFieldCalculator.h"
#include "deliverability/lists/ListTexts.h"
#include "session/CampaignIds.h"

class TDataRuleExportGeneric : public TDataFieldCalculator {
public:
  TDataRuleExportGeneric(TBounceCauses causes, TCampaignIds campaigns);
  bool Initialize(const TDataList &table) override;
  void CalculateField(int column, std::string &text) override;

private:
  const TBounceCauses causes_;
  const TCampaignIds campaigns_;
  const TListTexts texts_;
  const TDataList *table_ = nullptr;
};
