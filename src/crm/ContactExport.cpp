#include "crm/ContactExport.h"
#include "crm/ContactMemory.h"
#include "data/DataContents.h"
#include "shared/Ciphers.h"
#include <algorithm>
#include <unordered_map>

namespace {

/// The group is the person's own column there, and a caption is a placeholder of the message.
void AddColumn(TDataList &list, ContactField field) {
  const ContentKind kind = ContactKinds[static_cast<size_t>(field)];
  std::string caption = field == ContactField::Email ? TDataContents::NameFromContent(kind) : CaptionOf(field);
  std::ranges::replace(caption, ' ', '_');
  AddContent(list, kind == ContentKind::CrmGroup ? ContentKind::None : kind, caption);
}

} // namespace

TDataList RecipientsFromContacts(std::span<const TRow> contacts, std::span<const ContactField> fields,
                                 TCrmGroups &groups) {
  std::vector<ContactField> columns{ContactField::Email};
  for (const ContactField field : fields)
    if (field != ContactField::Email && field != ContactField::Id) columns.push_back(field);
  TDataList list;
  for (const ContactField field : columns) AddColumn(list, field);
  const std::string several = TCrmGroups::GetTextMultiGroup(), none = TCrmGroups::GetTextNoGroup();
  std::string line;
  list.BeginUpdate();
  for (const TRow &contact : contacts) {
    if (contact.IsEmptyField(static_cast<int>(ContactField::Email))) continue;
    line.clear();
    for (const ContactField field : columns) {
      std::string value(contact.GetField(static_cast<int>(field)));
      if (field == ContactField::Group && value == several)
        value = groups.NamesOf(groups.MembershipOf(contact.GetInteger(0)), " | ");
      if (field != ContactField::Group || value != none) line += value;
      line += '\t';
    }
    line.pop_back();
    list.AddLine(line);
  }
  list.EndUpdate();
  return list;
}

std::vector<TRecipients::TMoved> FormerAddressesOf(TDatabase &database, std::span<const TRow> contacts) {
  std::vector<TRecipients::TMoved> people;
  const TFormerAddresses former(database);
  if (former.IsEmpty()) return people;
  std::unordered_map<int64_t, std::string> present;
  for (const TRow &contact : contacts)
    if (!contact.IsEmptyField(static_cast<int>(ContactField::Email)))
      present.emplace(contact.GetInteger(0), contact.GetField(static_cast<int>(ContactField::Email)));
  former.Each([&](const std::string &key, int64_t contact) {
    if (const auto found = present.find(contact); found != present.end() && lowercaseStringToMd5(found->second) != key)
      people.push_back({.Former = key, .Address = found->second});
  });
  return people;
}
