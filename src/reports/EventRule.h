// What an exported list says of who opened and clicked: that it happened, how often or when.
#pragma once
#include "data/DataFieldCalculator.h"
#include "reports/HitIndex.h"
#include "reports/RecipientMarks.h"
#include <optional>
#include <string>
#include <vector>

/// Stands in the order of the list in which people choose it.
enum class EventMode : uint8_t { Cells = 0, Count = 1, FirstDate = 2, LastDate = 3, AllDates = 4 };

struct TEventExport {
  EventMode Mode = EventMode::Cells;
  std::string DatesSeparator = ","; // for AllDates: at most ten, the newest first
};

/// Takes the columns of links and the sent flag. With Cells both stay as the list has them.
class TDataRuleExportEvt : public TDataFieldCalculator {
public:
  TDataRuleExportEvt(const THitIndex &hits, TEventExport events);
  bool Initialize(const TDataList &table) override;
  void SetCurrentRow(const TRow &row) override;
  void CalculateField(int column, std::string &text) override;

private:
  struct TLink {
    int Column;
    int32_t Link;
    std::vector<int32_t> Minutes; // of the person's hits
  };
  const THitIndex &hits_;
  const TEventExport events_;
  std::optional<TRowKeys> keys_;
  int sent_ = -1;
  std::vector<TLink> links_;
};
