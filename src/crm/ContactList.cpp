#include "crm/ContactList.h"
#include "crm/ContactImport.h"
#include "crm/GreetingCodes.h"
#include "recipients/GreetingColumn.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <unordered_map>
#include <unordered_set>

namespace {

std::vector<int64_t> IdsOf(const std::vector<TRow> &rows) {
  std::vector<int64_t> ids;
  for (const TRow &row : rows) ids.push_back(TContactList::IdOf(row));
  return ids;
}

std::string GreetingCodeOf(std::string_view text) {
  return GetGreetingToWriteInBase(GetTCiviliteWithCodeGreeting(text));
}

} // namespace

/// Meanwhile the grid goes on showing the old rows.
bool TContactList::Load() {
  return TakeOver([&](TDataList &loaded) {
    return crm_.Work(crm_.GetContactCountInBase(), [&] { return LoadContactIntoDataView(crm_, groups_, loaded); });
  });
}

bool TContactList::LoadOrStop() {
  if (crm_.GetContactCountInBase() <= TCRM::Few) return Load();
  return TakeOver([&](TDataList &loaded) {
    bool isLoaded = false;
    crm_.Ask().RunWithProgress(Loc("qsCRMReadingContacts"), true, [&](TProgress &progress) {
      isLoaded = LoadContactIntoDataView(crm_, groups_, loaded, &progress);
    });
    return isLoaded;
  });
}

bool TContactList::TakeOver(const std::function<bool(TDataList &loaded)> &load) {
  if (!Table.GetfieldCount()) CreateContactColumns(Table);
  TDataList loaded;
  if (!load(loaded)) return false;
  Table.BeginUpdate();
  if (Table.GetCount()) Take(loaded);
  else Table.Rows().AddRows(loaded.Rows(), 0, {});
  Table.SetDirty(false);
  Table.EndUpdate();
  return true;
}

/// Every contact keeps its row, so that whoever holds one never means somebody else.
void TContactList::Take(const TDataList &loaded) {
  std::unordered_map<int64_t, TRow> gone;
  for (const TRow row : Table.Rows()) gone.emplace(IdOf(row), row);
  for (const TRow row : loaded.Rows()) {
    const auto known = gone.find(IdOf(row));
    if (known == gone.end()) {
      Table.AddLine(row.TabLine());
      continue;
    }
    if (known->second.TabLine() != row.TabLine()) known->second.SetLine(row.TabLine());
    gone.erase(known);
  }
  for (const auto &[id, row] : gone) row.SetFlag(RowFlag::ToDelete, true);
  Table.Rows().PackToDelete();
}

TRow TContactList::RowOf(int64_t id) const {
  for (const TRow row : Table.Rows())
    if (IdOf(row) == id) return row;
  return {};
}

std::optional<TCrmContact> TContactList::Read(const TRow &row) {
  auto contact = contacts_.ReadContactFromBase(IdOf(row));
  if (!contact) return {};
  for (const ContactField field : {ContactField::Email, ContactField::Greeting, ContactField::BirthDate})
    (*contact)[field] = ShownValue(field, (*contact)[field], groups_);
  return contact;
}

void TContactList::Show(const TRow &row) {
  if (const auto contact = contacts_.ReadContactFromBase(IdOf(row))) ShowContact(row, *contact, groups_);
}

std::string TContactList::Set(const TRow &row, ContactField field, std::string_view text) {
  const int64_t id = IdOf(row);
  std::string value(field == ContactField::Comment ? text : TrimView(text));
  if (field == ContactField::Greeting) value = GreetingCodeOf(value);
  if (field == ContactField::Email) {
    if (!value.empty() && !EmailValide(value)) return "qsCRMBadEmail";
    if (const int64_t other = value.empty() ? -1 : contacts_.EmailAlreadyPresents(value); other >= 0 && other != id)
      return "qsCRMEmailAlreadyPresents";
    if (value.empty()) value = TCrmContacts::GenerateEmailForNewContact(id);
  }
  if (field == ContactField::BirthDate && !value.empty() && VerifyBirthDate(value).empty()) return "qsCRMBadBirthDate";
  if (!contacts_.UpdateContactField(id, field, value)) return "qsCRMUpdateContactError";
  Show(row);
  return "";
}

TRow TContactList::Insert(int index, const TRow &original) {
  const auto id = contacts_.AddNewContact(original ? std::optional(IdOf(original)) : std::nullopt);
  if (!id) return {};
  const TRow row = Table.InsertLine(index < 0 ? Table.GetCount() : index, std::to_string(*id));
  Show(row);
  if (original) row.SetFlag(RowFlag::Marked, original.GetFlag(RowFlag::Marked));
  return row;
}

bool TContactList::Delete(const std::vector<TRow> &rows) {
  if (!contacts_.DeleteContactByListOfIDCO(IdsOf(rows))) return false;
  Table.BeginUpdate();
  for (const TRow &row : rows) row.SetFlag(RowFlag::ToDelete, true);
  Table.Rows().PackToDelete();
  Table.EndUpdate();
  return true;
}

std::vector<TRow> TContactList::WithoutEmail() {
  std::vector<TRow> rows;
  const std::vector<int64_t> ids = contacts_.WithoutEmail();
  if (ids.empty()) return rows;
  const std::unordered_set<int64_t> wanted(ids.begin(), ids.end());
  for (const TRow row : Table.Rows())
    if (wanted.contains(IdOf(row))) rows.push_back(row);
  return rows;
}

bool TContactList::SetGroups(const std::vector<TRow> &rows, const TMembership &groups, GroupMode mode) {
  Table.BeginUpdate();
  const bool succeeded =
      groups_.UpdateGroups(IdsOf(rows), groups, mode, [&](size_t index, const TMembership &membership) {
        rows[index].SetField(static_cast<int>(ContactField::Group), groups_.LabelOf(membership));
      });
  Table.EndUpdate();
  return succeeded;
}

bool TContactList::SetGreetings(const std::vector<TRow> &rows) {
  std::unordered_map<std::string, std::string> known; // the same names come again and again
  std::vector<std::pair<TRow, std::string>> changes;
  const auto update = [&] {
    for (const TRow &row : rows) {
      const auto [found, isNew] =
          known.try_emplace(std::string(row.GetField(static_cast<int>(ContactField::FirstName))));
      if (isNew) found->second = GreetingOfFirstName(found->first);
      if (!found->second.empty()) changes.emplace_back(row, found->second);
    }
    TStatement set = crm_.Database().Prepare("UPDATE CONTACT SET Civilite = ? WHERE IDCo = ?");
    for (const auto &[row, greeting] : changes) set.Run(GreetingCodeOf(greeting), IdOf(row));
  };
  const bool succeeded = crm_.Work(std::ssize(rows), [&] { return crm_.Change(update); });
  if (!succeeded) return false;
  Table.BeginUpdate();
  for (const auto &[row, greeting] : changes) row.SetField(static_cast<int>(ContactField::Greeting), greeting);
  Table.EndUpdate();
  return true;
}
