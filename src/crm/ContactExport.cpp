#include "crm/ContactExport.h"

std::string TExportedValues::Of(const TRow &contact, int column) const {
  const std::string_view value = contact.GetField(column);
  if (contacts_.GetFieldContent(column) == ContentKind::CrmGroup && value == TCrmGroups::GetTextMultiGroup())
    return groups_.NamesOf(groups_.MembershipOf(contact.GetInteger(0)), " | ");
  return std::string(value);
}

int ExportContactToTovarelle(std::span<const TRow> contacts, const TFieldMapping &mapping, TCrmGroups &groups,
                             TCustomDataList &target) {
  if (contacts.empty()) return 0;
  const TCustomDataList &table = contacts.front().Table();
  const int email = table.GetFieldByContent(ContentKind::Email);
  const TExportedValues values(table, groups);
  int added = 0;
  target.BeginUpdate();
  for (const TRow &contact : contacts) {
    if (contact.IsEmptyField(email)) continue;
    const TRow row = target.AddLine("");
    for (size_t field = 0; field < mapping.Fields.size(); ++field)
      if (const int column = mapping.ColumnFor(field); column >= 0)
        row.SetField(mapping.Fields[field].Column, values.Of(contact, column));
    ++added;
  }
  target.EndUpdate();
  return added;
}
