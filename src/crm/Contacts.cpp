#include "crm/Contacts.h"
#include "base/Errors.h"
#include "crm/ContactImport.h"
#include "crm/CrmTexts.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Waiting.h"
#include <numeric>

namespace {

std::string ColumnList() {
  std::string list;
  for (const char *column : ContactColumns) list.append(list.empty() ? "" : ", ").append(column);
  return list;
}

} // namespace

bool IsPlaceholderEmail(std::string_view address) { return address.starts_with(TCRM::PlaceholderBegin); }

TStatement PrepareAddContact(TDatabase &database) {
  return database.Prepare("INSERT INTO CONTACT(" + ColumnList() + ") VALUES(?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?)");
}

void BindContact(TStatement &add, int64_t id, const TCrmContact &contact, int64_t group) {
  add.Reset();
  add.Bind(1, id);
  for (int i = 1; i < ContactFieldCount; ++i) add.Bind(i + 1, contact[static_cast<size_t>(i)]);
  add.Bind(static_cast<int>(ContactField::Group) + 1, group);
}

std::string TCrmContacts::GenerateEmailForNewContact(int64_t id) {
  return std::string(TCRM::PlaceholderBegin) + std::to_string(UTCTimeNow().Milliseconds()) + "-" + std::to_string(id);
}

std::optional<int64_t> TCrmContacts::AddNewContact(std::optional<int64_t> original) {
  int64_t id = -1;
  const bool isAdded = crm_.Change([&] {
    id = crm_.GetNextIncrementalNumber("CONTACT", "IDCo");
    TCrmContact contact = original ? ReadContactFromBase(*original).value_or(TCrmContact()) : TCrmContact();
    for (std::string &text : contact) text = ToCrm(text);
    contact[ContactField::Email] = ToCrm(GenerateEmailForNewContact(id));
    TStatement add = PrepareAddContact(crm_.Database());
    BindContact(add, id, contact, original ? converttoint(contact[ContactField::Group], TCRM::NoGroup) : TCRM::NoGroup);
    add.Next();
    if (original)
      crm_.Database()
          .Prepare("INSERT INTO CONGROU(IDCo, IDGr) SELECT ?, IDGr FROM CONGROU WHERE IDCo = ?")
          .Run(id, *original);
  });
  return isAdded ? std::optional(id) : std::nullopt;
}

std::optional<TCrmContact> TCrmContacts::ReadContactFromBase(int64_t id) {
  std::optional<TCrmContact> contact;
  crm_.Succeeds([&] {
    TStatement read = crm_.Database().Prepare("SELECT " + ColumnList() + " FROM CONTACT WHERE IDCo = ?");
    if (!read.Run(id)) return;
    contact.emplace();
    for (int i = 0; i < ContactFieldCount; ++i) (*contact)[static_cast<size_t>(i)] = FromCrm(read.Text(i));
  });
  return contact;
}

bool TCrmContacts::UpdateContactField(int64_t id, ContactField field, std::string_view value) {
  return crm_.Succeeds([&] {
    std::string stored = ToCrm(value);
    if (field == ContactField::BirthDate && !value.empty()) {
      stored = VerifyBirthDate(value);
      if (stored.empty()) throw ETovarelle(Loc("qsCRMBadBirthDate"));
    }
    const std::string column = ContactColumns.at(static_cast<size_t>(field));
    crm_.Database().Prepare("UPDATE CONTACT SET " + column + " = ? WHERE IDCo = ?").Run(stored, id);
  });
}

int64_t TCrmContacts::EmailAlreadyPresents(std::string_view address) {
  int64_t id = -1;
  crm_.Succeeds([&] {
    TStatement find = crm_.Database().Prepare("SELECT IDCo FROM CONTACT WHERE Email = ? COLLATE NOCASE");
    if (find.Run(ToCrm(address))) id = find.Number(0);
  });
  return id;
}

bool TCrmContacts::DeleteContactByListOfIDCO(std::span<const int64_t> ids) {
  return ShowWait(crm_.Ask(), [&] {
    return crm_.Change([&] {
      crm_.Choose(ids);
      crm_.Database().Execute("DELETE FROM ACTIVITE WHERE IDCo IN (SELECT Id FROM temp.Chosen);"
                              "DELETE FROM CAMPAGNEASS WHERE IDCo IN (SELECT Id FROM temp.Chosen);"
                              "DELETE FROM CONTACT WHERE IDCo IN (SELECT Id FROM temp.Chosen);"
                              "DELETE FROM CONGROU WHERE IDCo IN (SELECT Id FROM temp.Chosen);");
    });
  });
}

std::vector<int64_t> TCrmContacts::WithoutEmail() {
  std::vector<int64_t> ids;
  crm_.Succeeds([&] {
    const std::string begin = ToCrm(TCRM::PlaceholderBegin);
    TStatement find = crm_.Database().Prepare("SELECT IDCo FROM CONTACT WHERE Email >= ? AND Email < ?");
    for (bool more = find.Run(begin, begin + "\xFF"); more; more = find.Next()) ids.push_back(find.Number(0));
  });
  return ids;
}
