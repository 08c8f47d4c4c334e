/*
 * Turns the stored values of bounce and complaint columns into readable text during an export.
 * Initialize declares the columns concerned and must come before CalculateField, which reads the
 * table it remembers; that table must outlive the export.
 */
#include "deliverability/ListRule.h"

TDataRuleExportGeneric::TDataRuleExportGeneric(TBounceCauses causes, TCampaignIds campaigns)
    : causes_(std::move(causes)), campaigns_(std::move(campaigns)),
      texts_(causes_, [this](std::string_view id) { return campaigns_.GetCampaignNameFromCampaignID(id); }) {}

bool TDataRuleExportGeneric::Initialize(const TDataList &table) {
  table_ = &table;
  bool hasSome = false;
  for (int column = 0; column < table.GetfieldCount(); ++column)
    if (table.Fields()[column].InContent(BlocklistKinds)) {
      Declare(column);
      hasSome = true;
    }
  return hasSome;
}

void TDataRuleExportGeneric::CalculateField(int column, std::string &text) {
  const ContentKind kind = table_->GetFieldContent(column);
  const std::string_view value = CurrentRow().GetField(column);
  // Relies on the order of ContentKind: from AbuseDate on, the declared kinds must be those of
  // complaints.
  const bool isAbuse = kind >= ContentKind::AbuseDate;
  text = isAbuse ? texts_.CalculateAbusesField(kind, value) : texts_.CalculateBounceField(kind, value);
}
