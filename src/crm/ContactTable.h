// The contacts as a table that a grid shows: its columns are those of CONTACT. Texts are for people: dates as they are
// written, names of groups, "|" for the line breaks of a comment, nothing for an address that stands for none.
#pragma once
#include "crm/Contact.h"
#include "crm/Groups.h"
#include "data/DataList.h"
#include "shared/Ask.h"

void CreateContactColumns(TDataList &table);
/// In pixels, at first.
int WidthOfColumn(ContactField field);
/// Puts all contacts in the place of the table's rows. On a failure the table stays as it was, and when
/// the person stops it, which throws EAbort.
bool LoadContactIntoDataView(TCRM &crm, const TCrmGroups &groups, TDataList &table, TProgress *progress = nullptr);
/// What the table shows of a stored value.
std::string ShownValue(ContactField field, std::string_view stored, const TCrmGroups &groups);
void ShowContact(const TRow &row, const TCrmContact &contact, const TCrmGroups &groups);
