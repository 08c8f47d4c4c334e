/*
 * Fills the group column of an export, replacing the text for several groups by names read from
 * the store row by row. Initialize must succeed first, since it finds the contact column and
 * prepares the statements that CalculateField uses.
 */
#include "crm/GroupRule.h"

bool TDataRuleExportGroupeCRM::Initialize(const TDataList &table) {
  contact_ = table.GetFieldByContent(ContentKind::CrmContactId);
  const int group = table.GetFieldByContent(ContentKind::CrmGroup);
  if (contact_ < 0 || group < 0) return false;
  memberships_.emplace(crm_.Database());
  several_ = TCrmGroups::GetTextMultiGroup();
  Declare(group);
  return true;
}

void TDataRuleExportGroupeCRM::CalculateField(int column, std::string &text) {
  text = CurrentRow().GetField(column);
  if (text == several_) text = groups_.NamesOf(memberships_->Read(CurrentRow().GetInteger(contact_)), " | ");
}
