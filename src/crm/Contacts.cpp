/*
 * Adds, reads, changes, joins and deletes contacts in the store. Texts are converted with FromCrm
 * on reading and ToCrm on writing, so a TCrmContact that was read here has to be converted back
 * before it is bound. Changes run inside Change together with what they leave in the contact
 * memory: moments of values and former addresses. Joining first gathers the values person by
 * person and then moves the hanging rows of all joined contacts with a few statements over
 * temp.Joined.
 */
#include "crm/Contacts.h"
#include "base/Errors.h"
#include "crm/ContactHistory.h"
#include "crm/ContactImport.h"
#include "crm/ContactMemory.h"
#include "crm/CrmTexts.h"
#include "crm/Groups.h"
#include "recipients/SameValues.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Waiting.h"
#include <numeric>

namespace {

// Results come in the order of ContactColumns, so that a column's index is its ContactField.
std::string ColumnList() {
  std::string list;
  for (const char *column : ContactColumns) list.append(list.empty() ? "" : ", ").append(column);
  return list;
}

} // namespace

bool IsPlaceholderEmail(std::string_view address) { return address.starts_with(TCRM::PlaceholderBegin); }

// One question mark per column: a column added to ContactColumns needs another one here, or the
// statement can't be prepared.
TStatement PrepareAddContact(TDatabase &database) {
  return database.Prepare("INSERT INTO CONTACT(" + ColumnList() + ") VALUES(?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?)");
}

// Parameters count from 1, so field i goes to i + 1. The group is bound a second time, as a number
// in the place of its text, and the id comes from `id`, not from the contact. The caller still has
// to run the statement.
void BindContact(TStatement &add, int64_t id, const TCrmContact &contact, int64_t group) {
  add.Reset();
  add.Bind(1, id);
  for (int i = 1; i < ContactFieldCount; ++i) add.Bind(i + 1, contact[static_cast<size_t>(i)]);
  add.Bind(static_cast<int>(ContactField::Group) + 1, group);
}

// The id keeps two contacts apart that are added in the same millisecond.
std::string TCrmContacts::GenerateEmailForNewContact(int64_t id) {
  return std::string(TCRM::PlaceholderBegin) + std::to_string(UTCTimeNow().Milliseconds()) + "-" + std::to_string(id);
}

std::optional<int64_t> TCrmContacts::AddNewContact(std::optional<int64_t> original) {
  int64_t id = -1;
  const bool isAdded = crm_.Change([&] {
    id = crm_.GetNextIncrementalNumber("CONTACT", "IDCo");
    // An original that can't be read gives an empty contact instead of a failure.
    TCrmContact contact = original ? ReadContactFromBase(*original).value_or(TCrmContact()) : TCrmContact();
    // ReadContactFromBase has converted the texts for people; BindContact wants them as stored.
    for (std::string &text : contact) text = ToCrm(text);
    contact[ContactField::Email] = ToCrm(GenerateEmailForNewContact(id));
    TStatement add = PrepareAddContact(crm_.Database());
    BindContact(add, id, contact, original ? converttoint(contact[ContactField::Group], TCRM::NoGroup) : TCRM::NoGroup);
    add.Next();
    // The moment of Id counts for all columns that have none of their own.
    TKnownSince(crm_.Database()).Set(id, ContactField::Id, MomentNow());
    if (original)
      crm_.Database()
          .Prepare("INSERT INTO CONGROU(IDCo, IDGr) SELECT ?, IDGr FROM CONGROU WHERE IDCo = ?")
          .Run(id, *original);
  });
  // The id is set before the insert, so it alone doesn't tell whether the contact was stored.
  return isAdded ? std::optional(id) : std::nullopt;
}

// None comes back for a failed read as well as for a missing contact.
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
  return crm_.Change([&] {
    std::string stored = ToCrm(value);
    // An empty date passes unchecked, so that a birth date can be removed.
    if (field == ContactField::BirthDate && !value.empty()) {
      stored = VerifyBirthDate(value);
      if (stored.empty()) throw ETovarelle(Loc("qsCRMBadBirthDate"));
    }
    // A column name can't be bound as a parameter; it comes from the fixed list, and at() throws
    // for a field outside it.
    const std::string column = ContactColumns.at(static_cast<size_t>(field));
    // Before the two lines below: it reads the old address from CONTACT and its start from SAVOIR.
    // After Set, the old address would seem to begin only now.
    if (field == ContactField::Email) KeepFormerAddress(crm_.Database(), id, id);
    TKnownSince(crm_.Database()).Set(id, field, MomentNow());
    crm_.Database().Prepare("UPDATE CONTACT SET " + column + " = ? WHERE IDCo = ?").Run(stored, id);
  });
}

// Gives -1 on a failed read too. NOCASE folds only the letters A to Z; an "É" and an "é" stay
// different.
int64_t TCrmContacts::EmailAlreadyPresents(std::string_view address) {
  int64_t id = -1;
  crm_.Succeeds([&] {
    TStatement find = crm_.Database().Prepare("SELECT IDCo FROM CONTACT WHERE Email = ? COLLATE NOCASE");
    if (find.Run(ToCrm(address))) id = find.Number(0);
  });
  return id;
}

/// The values, the groups and the former addresses; hits and campaigns of all contacts follow at once.
void TCrmContacts::JoinOne(const TSamePerson &person) {
  if (person.Contacts.size() < 2) return; // only the address changes its form
  TDatabase &database = crm_.Database();
  const int64_t kept = person.Contacts.front();
  TMemberships memberships(database);
  TKnownSince since(database);
  TStatement addJoined = database.Prepare("INSERT OR REPLACE INTO temp.Joined VALUES(?, ?)");
  auto contact = ReadContactFromBase(kept);
  if (!contact) return;
  TMembership groups = memberships.Read(kept);
  // Read before the moments are set anew below, to know which fields had one of their own.
  const TKnownSince::TMoments moments = since.Read(kept);
  KeepFormerAddress(database, kept, kept);
  for (const int64_t other : std::span(person.Contacts).subspan(1)) {
    const auto values = ReadContactFromBase(other);
    if (!values) continue;
    // Starts behind the id and the address, which Join writes itself.
    for (size_t i = 2; i < values->size(); ++i) {
      const auto field = static_cast<ContactField>(i);
      std::string &value = (*contact)[i];
      const std::string &its = (*values)[i];
      // Groups are united through the memberships below, and an empty value has nothing to add.
      if (field == ContactField::Group || its.empty()) continue;
      // The kept contact's value wins. Only comments are put together: "a" and "b" give "a\r\nb",
      // two equal ones stay one.
      std::string joined = value.empty() ? its : value;
      if (field == ContactField::Comment && joined != its) joined += "\r\n" + its;
      if (field == ContactField::LastName && (*contact)[ContactField::FirstName].empty())
        joined = LastNameIn(joined, (*values)[ContactField::FirstName], its);
      if (joined == value) continue;
      value = joined;
      database.Prepare("UPDATE CONTACT SET " + std::string(ContactColumns[i]) + " = ? WHERE IDCo = ?")
          .Run(ToCrm(value), kept);
    }
    groups = TMemberships::Combine(groups, memberships.Read(other), GroupMode::Add);
    // While the other contact still exists: Join deletes it and its moments later.
    KeepFormerAddress(database, other, kept);
    addJoined.Run(other, kept);
  }
  memberships.Write(kept, groups);
  // Somebody has looked at both: what their campaigns say of either is older.
  const int64_t now = MomentNow();
  since.Set(kept, ContactField::Email, now);
  // A field that was emptied on purpose has its own moment and gets a new one, so it counts as
  // decided. One that is empty without a moment gets none.
  for (size_t i = 2; i < contact->size(); ++i)
    if (const auto field = static_cast<ContactField>(i); !(*contact)[i].empty() || moments.HasOwn(field))
      since.Set(kept, field, now);
}

bool TCrmContacts::Join(const std::vector<TSamePerson> &people) {
  const auto join = [&] {
    TDatabase &database = crm_.Database();
    database.Execute("CREATE TEMP TABLE IF NOT EXISTS Joined(Id INTEGER PRIMARY KEY, Kept INTEGER);"
                     "DELETE FROM temp.Joined");
    for (const TSamePerson &person : people) JoinOne(person);
    // IDCo is that of the row being changed. With 7 joined into 3, temp.Joined holds (7, 3), and a
    // row of contact 7 gets 3.
    const std::string kept = "(SELECT Kept FROM temp.Joined WHERE Id = IDCo)",
                      ofJoined = " WHERE IDCo IN (SELECT Id FROM temp.Joined)";
    crm_.DropHitsByContact();
    // Former addresses that the others had earlier move along. If the kept contact is in the same
    // campaign already, OR IGNORE skips the row, and the other's is deleted below.
    database.Execute("UPDATE ACTIVITE SET IDCo = " + kept + ofJoined + ";UPDATE ANCIENNE SET IDCo = " + kept +
                     ofJoined + ";INSERT OR IGNORE INTO CAMPAGNEASS(IDCo, IDCa) SELECT " + kept +
                     ", IDCa FROM CAMPAGNEASS" + ofJoined);
    // Only after the moves and copies above, which read these rows. ACTIVITE isn't here, as its
    // rows have a new owner.
    for (const char *table : {"CAMPAGNEASS", "CONGROU", "SAVOIR", "CONTACT"})
      database.Execute("DELETE FROM " + std::string(table) + ofJoined);
    // After the deletion, as the new address may be that of a contact just joined, and two would
    // have it for a while. Entries with a single contact get their address here too; one without
    // any contact isn't allowed, since front() is taken.
    TStatement address = database.Prepare("UPDATE CONTACT SET Email = ? WHERE IDCo = ?");
    for (const TSamePerson &person : people) address.Run(ToCrm(person.Email), person.Contacts.front());
  };
  return crm_.Work(std::ssize(people) > 1 ? crm_.GetContactCountInBase() : 1, [&] { return crm_.Change(join); });
}

bool TCrmContacts::DeleteContactByListOfIDCO(std::span<const int64_t> ids) {
  return ShowWait(crm_.Ask(), [&] {
    return crm_.Change(
        [&] {
          // Fills temp.Chosen, from which DeleteChosenContacts takes the contacts.
          crm_.Choose(ids);
          DeleteChosenContacts(crm_.Database());
        },
        std::ssize(ids));
  });
}

bool TCrmContacts::WouldGoForGood(std::span<const int64_t> ids) {
  if (std::ssize(ids) > TCRM::Few) return true;
  // Two for each contact: its own row goes, and one for its address comes. Three contacts with 10
  // hanging rows make 16.
  int64_t changes = 2 * std::ssize(ids); // their addresses are remembered
  crm_.Succeeds([&] {
    crm_.Choose(ids);
    for (const char *table : {"ANCIENNE", "ACTIVITE", "CAMPAGNEASS", "CONGROU", "SAVOIR"}) {
      TStatement count = crm_.Database().Prepare(std::string("SELECT COUNT(*) FROM ") + table +
                                                 " WHERE IDCo IN (SELECT Id FROM temp.Chosen)");
      if (count.Run()) changes += count.Number(0);
    }
  });
  return changes >= static_cast<int64_t>(TContactHistory::MostChanges);
}

std::vector<int64_t> TCrmContacts::WithoutEmail() {
  std::vector<int64_t> ids;
  crm_.Succeeds([&] {
    const std::string begin = ToCrm(TCRM::PlaceholderBegin);
    // The range holds the addresses that begin with the placeholder text, as what follows it in
    // generated ones are digits, which sort before \xFF.
    TStatement find = crm_.Database().Prepare("SELECT IDCo FROM CONTACT WHERE Email >= ? AND Email < ?");
    for (bool more = find.Run(begin, begin + "\xFF"); more; more = find.Next()) ids.push_back(find.Number(0));
  });
  return ids;
}
