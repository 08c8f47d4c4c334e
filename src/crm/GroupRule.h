// What an exported list of contacts says of their groups: the names of all, where the grid says "several groups".
#pragma once
#include "crm/Groups.h"
#include "data/DataFieldCalculator.h"
#include <optional>

class TDataRuleExportGroupeCRM : public TDataFieldCalculator {
public:
  TDataRuleExportGroupeCRM(TCRM &crm, TCrmGroups &groups) : crm_(crm), groups_(groups) {}
  bool Initialize(const TDataList &table) override;
  void CalculateField(int column, std::string &text) override;

private:
  TCRM &crm_;
  TCrmGroups &groups_;
  std::optional<TMemberships> memberships_;
  int contact_ = -1;
  std::string several_;
};
