// Contacts as recipients of a campaign: greetings as texts, several groups as "A | B", and nobody without address.
#pragma once
#include "crm/FieldMapping.h"
#include "crm/Groups.h"
#include <span>

/// What a recipient list gets from a field of the contacts' table.
class TExportedValues {
public:
  TExportedValues(const TCustomDataList &contacts, TCrmGroups &groups) : contacts_(contacts), groups_(groups) {}
  std::string Of(const TRow &contact, int column) const;

private:
  const TCustomDataList &contacts_;
  TCrmGroups &groups_;
};

/// ExportContactToTovarelle: adds these rows to the target as the mapping says. Returns how many.
int ExportContactToTovarelle(std::span<const TRow> contacts, const TFieldMapping &mapping, TCrmGroups &groups,
                             TCustomDataList &target);
