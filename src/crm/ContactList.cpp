/*
 * Keeps the table of contacts that people see in step with the contact store. Loading fills a list
 * of its own first and then merges it into the table by contact id, so that rows keep meaning the
 * same person. Edits go to the store first, and the row is then read anew from there or changed to
 * match. Before a cell or the groups of one row are overwritten, the stored value is compared with
 * the one shown, and people are asked when somebody else has changed it. The rest finds contacts
 * that share an address or got a new one, and joins them or keeps them apart.
 */
#include "crm/ContactList.h"
#include "base/Errors.h"
#include "crm/ContactImport.h"
#include "crm/ContactMemory.h"
#include "crm/GreetingCodes.h"
#include "recipients/GreetingColumn.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <functional>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace {

// The ids come in the order of the rows. Join keeps the first contact of a person, and SetGroups
// finds a row again by its index, so the order must not change.
std::vector<int64_t> IdsOf(const std::vector<TRow> &rows) {
  std::vector<int64_t> ids;
  for (const TRow &row : rows) ids.push_back(TContactList::IdOf(row));
  return ids;
}

std::string GreetingCodeOf(std::string_view text) {
  return GetGreetingToWriteInBase(GetTCiviliteWithCodeGreeting(text));
}

/// As people are asked about somebody; value(field) tells what is known.
template <class TValueOf> std::string NameBy(const TValueOf &value) {
  // Trim takes away the blank that stays when one of the two names is missing. The company stands
  // in only when both are empty, and an address without any name is given without brackets.
  std::string name = Trim(value(ContactField::FirstName) + " " + value(ContactField::LastName));
  if (name.empty()) name = value(ContactField::Company);
  const std::string email = value(ContactField::Email);
  if (name.empty()) return email.empty() ? Loc("qsCRMUnnamedContact") : email;
  return email.empty() ? name : name + " (" + email + ")";
}

/// With a line for each person.
std::string TextOnSamePeople(const std::vector<std::vector<TRow>> &people) {
  // Ten people are named at most, but the number in the text counts them all: of 12 people, 10 get
  // a line, then comes "...".
  constexpr size_t shown = 10;
  std::string names;
  for (size_t i = 0; i < people.size() && i < shown; ++i)
    for (const TRow &row : people[i]) names += (row == people[i].front() ? "|" : " = ") + TContactList::NameOf(row);
  if (people.size() > shown) names += "|...";
  return LocFormat("qsCRMSamePeople", static_cast<int>(people.size()), names);
}

} // namespace

/// Meanwhile the grid goes on showing the old rows.
bool TContactList::Load() {
  return TakeOver([&](TDataList &loaded) {
    return crm_.Work(crm_.GetContactCountInBase(), [&] { return LoadContactIntoDataView(crm_, groups_, loaded); });
  });
}

bool TContactList::LoadOrStop() {
  // Up to TCRM::Few contacts are loaded without the progress window.
  if (crm_.GetContactCountInBase() <= TCRM::Few) return Load();
  return TakeOver([&](TDataList &loaded) {
    // Stays false unless the reading ends well, and TakeOver then leaves the table's rows as they
    // were.
    bool isLoaded = false;
    crm_.Ask().RunWithProgress(Loc("qsCRMReadingContacts"), true, [&](TProgress &progress) {
      isLoaded = LoadContactIntoDataView(crm_, groups_, loaded, &progress);
    });
    return isLoaded;
  });
}

// The table is touched only after `load` has succeeded. The columns are the exception: they are
// created at first use, also when the loading then fails.
bool TContactList::TakeOver(const std::function<bool(TDataList &loaded)> &load) {
  if (!Table.GetfieldCount()) CreateContactColumns(Table);
  TDataList loaded;
  if (!load(loaded)) return false;
  Table.BeginUpdate();
  // An empty table has no rows that anybody could hold, so it takes the loaded ones in one go,
  // without the comparison by id.
  if (Table.GetCount()) Take(loaded);
  else Table.Rows().AddRows(loaded.Rows(), 0, {});
  Table.SetDirty(false);
  Table.EndUpdate();
  return true;
}

/// Every contact keeps its row, so that whoever holds one never means somebody else.
void TContactList::Take(const TDataList &loaded) {
  // Begins with all present rows; those found again are taken out, and what is left has gone from
  // the store. With 1, 2, 3 in the table and 2, 3, 4 loaded, 4 is added, 2 and 3 keep their rows
  // and 1 is removed.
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

// Goes through the whole table. A contact that isn't in it gives an empty row, which the caller
// has to test for.
TRow TContactList::RowOf(int64_t id) const {
  for (const TRow row : Table.Rows())
    if (IdOf(row) == id) return row;
  return {};
}

// Brings the row up to date and also returns the contact, with address, greeting and birth date as
// they are shown, not as they are stored. If the contact is no longer in the store, the result is
// empty and the row stays as it was; Follow takes that as the sign to remove it.
std::optional<TCrmContact> TContactList::Read(const TRow &row) {
  auto contact = contacts_.ReadContactFromBase(IdOf(row));
  if (!contact) return {};
  ShowContact(row, *contact, groups_);
  for (const ContactField field : {ContactField::Email, ContactField::Greeting, ContactField::BirthDate})
    (*contact)[field] = ShownValue(field, (*contact)[field], groups_);
  return contact;
}

std::string TContactList::NameOf(const TRow &row) {
  return NameBy([&](ContactField field) { return Trim(row.GetField(static_cast<int>(field))); });
}

/// Nobody else writes between the look and the change.
std::string TContactList::Set(const TRow &row, ContactField field, std::string_view text, std::string_view shown) {
  const int64_t id = IdOf(row);
  // Blanks around a comment may be meant, so they stay; elsewhere they are cut off.
  std::string value(field == ContactField::Comment ? text : TrimView(text)), problem;
  if (field == ContactField::Greeting) value = GreetingCodeOf(value);
  if (field == ContactField::Email) value = CorrectEmail(value);
  // VerifyBirthDate gives an empty text for what is no date. An empty entry isn't checked, since
  // it clears the date.
  const std::string stored = field == ContactField::BirthDate && !value.empty() ? VerifyBirthDate(value) : value;
  if (stored.empty() && !value.empty()) return "qsCRMBadBirthDate";
  // Read comes first, so that CellOf gives what the store holds now. With "Paris" shown and "Lyon"
  // entered, a stored "Rome" is somebody else's change and is reported; a stored "Lyon" is what
  // was wanted anyway and is no conflict.
  const bool isDone = crm_.Change([&] {
    if (!Read(row)) problem = Gone;
    else if (const std::string now = CellOf(row, field); now != shown && now != ShownValue(field, stored, groups_))
      problem = OthersText;
    else problem = Store(id, field, value);
  });
  if (!isDone) return "qsCRMUpdateContactError";
  // Also after a refusal: the row then shows the other person's text, which SetOrLeave puts into
  // its question.
  Read(row);
  if (field == ContactField::Email && problem.empty() && OnOtherAddress) OnOtherAddress(id);
  return problem;
}

// Gives an empty text when it is done, otherwise the key of a message, which TextOf turns into
// words.
std::string TContactList::Store(int64_t id, ContactField field, std::string value) {
  if (field == ContactField::Email) {
    if (!value.empty() && !EmailValide(value)) return "qsCRMBadEmail";
    // A negative id means that nobody has the address. The contact's own id is no obstacle, so the
    // spelling of its address can be corrected.
    if (const int64_t other = value.empty() ? -1 : contacts_.EmailAlreadyPresents(value); other >= 0 && other != id)
      return TakenAddress;
    // A contact isn't stored without an address: one made from its id takes the place of an empty
    // entry.
    if (value.empty()) value = TCrmContacts::GenerateEmailForNewContact(id);
  }
  return contacts_.UpdateContactField(id, field, value) ? "" : "qsCRMUpdateContactError";
}

// For a conflict that has already been found, so the question comes before the first try. If
// somebody writes again between the answer and Set, it is asked anew. Leaving their text counts as
// done and gives an empty result; closing the question without a choice gives OthersText.
std::string TContactList::SetOrLeave(const TRow &row, ContactField field, std::string_view text) {
  std::string problem = OthersText;
  try {
    while (problem == OthersText) problem = DoesMineHold(row, field, CellOf(row, field)) ? Set(row, field, text) : "";
  } catch (const EAbort &) { // nobody has decided
  }
  return problem;
}

// Throws EAbort when no choice is made, so callers must catch it to tell this from "theirs". A "|"
// would begin a new line in the message and is replaced in their text.
bool TContactList::DoesMineHold(const TRow &row, ContactField field, const std::string &theirs) {
  const TAct act = AskAct(crm_.Ask(), {.text = LocFormat("qsCRMOthersText", CaptionOf(field), NameOf(row),
                                                         theirs.empty() ? "-" : Replace(theirs, "|", " ")),
                                       .caption = Loc("qsDialogCaptionAttention"),
                                       .acts = {"qsKeepMyVersion", "qsOthersEntryTheirs"}});
  if (!act) throw EAbort();
  return act == "qsKeepMyVersion";
}

// Takes the row out of the table alone; the store isn't changed.
void TContactList::Forget(const TRow &row) {
  row.SetFlag(RowFlag::ToDelete, true);
  Table.Rows().PackToDelete();
}

std::string TContactList::TextOf(const std::string &problem) const {
  return Loc(problem) + (problem == "qsCRMUpdateContactError" ? "\n" + crm_.LastError() : "");
}

// The first contact of a person is the one that remains. The store comes first; if it refuses, the
// table stays untouched.
bool TContactList::Join(const std::vector<TCrmContacts::TSamePerson> &people) {
  if (!contacts_.Join(people)) {
    crm_.TellError("qsCRMUpdateContactError");
    return false;
  }
  // From each contact to the one it has become: for a person with contacts 7 and 3, both lead to
  // 7. Row 7 is read anew, row 3 goes, and a mark on either ends up on 7.
  std::unordered_map<int64_t, int64_t> became;
  for (const auto &person : people)
    for (const int64_t id : person.Contacts) became.emplace(id, person.Contacts.front());
  std::vector<TRow> kept;
  std::unordered_set<int64_t> marked;
  Table.BeginUpdate();
  for (const TRow row : Table.Rows()) {
    const auto found = became.find(IdOf(row));
    if (found == became.end()) continue;
    if (row.GetFlag(RowFlag::Marked)) marked.insert(found->second);
    if (found->second == found->first) kept.push_back(row);
    else row.SetFlag(RowFlag::ToDelete, true);
  }
  // A pass of its own, because a marked row that goes may stand below the one that stays.
  for (const TRow &row : kept) {
    Read(row);
    row.SetFlag(RowFlag::Marked, marked.contains(IdOf(row)));
  }
  Table.Rows().PackToDelete();
  Table.EndUpdate();
  // A person with a single contact has had no more than the address rewritten, so nobody is told.
  for (const auto &person : people)
    if (person.Contacts.size() > 1 && OnOtherAddress) OnOtherAddress(person.Contacts.front());
  return true;
}

// False when nobody has the address, when people decline, or when the joining fails. The contact
// of `row` is named first and so remains, with the address that was asked for.
bool TContactList::OfferToJoin(const TRow &row, std::string_view address) {
  const std::string email = CorrectEmail(address);
  const int64_t id = contacts_.EmailAlreadyPresents(email);
  const auto other = id < 0 ? std::nullopt : contacts_.ReadContactFromBase(id); // a filter may hide it from the table
  if (!other) return false;
  const std::string name = NameBy([&](ContactField field) { return Trim((*other)[field]); });
  return ConfirmAct(crm_.Ask(), LocFormat("qsCRMSamePerson", email, name, NameOf(row)), "qsCRMJoinContacts") &&
         Join({{{IdOf(row), id}, email}});
}

/// Those whose address isn't written as it should be, and those who share one, by that address.
std::map<std::string, std::vector<TRow>> TContactList::UnusualAddresses() const {
  struct TSeen {
    size_t Hash;
    TRow Row;
    bool IsUnusual;
  };
  // Holds a hash instead of the text for each address, and the text is made again only for the
  // rows that are wanted.
  std::vector<TSeen> seen;
  const auto emailOf = [](const TRow &row) { return row.GetField(static_cast<int>(ContactField::Email)); };
  for (const TRow row : Table.Rows()) {
    const std::string_view address = emailOf(row);
    if (address.empty()) continue;
    const std::string email = CorrectEmail(address);
    seen.push_back({std::hash<std::string>()(LowerText(email)), row, email != address});
  }
  // Brings equal addresses together. Being stable, it keeps rows of one address in the order of
  // the table, so the upper one comes first and is the one that Join keeps.
  std::ranges::stable_sort(seen, {}, &TSeen::Hash);
  std::map<std::string, std::vector<TRow>> people;
  for (size_t first = 0, end = 0; first < seen.size(); first = end) {
    bool isUnusual = false;
    // One run of equal hashes: with 5, 5, 9 the first two are taken as sharing an address, the
    // third only if it is written unusually. Should two different addresses have the same hash,
    // the map still keeps them apart by their text.
    for (end = first; end < seen.size() && seen[end].Hash == seen[first].Hash; ++end) isUnusual |= seen[end].IsUnusual;
    for (size_t i = first; i < end && (isUnusual || end - first > 1); ++i)
      people[LowerText(CorrectEmail(emailOf(seen[i].Row)))].push_back(seen[i].Row);
  }
  return people;
}

void TContactList::TidyAddresses() {
  std::vector<TCrmContacts::TSamePerson> alone, several;
  std::vector<std::vector<TRow>> people;
  // The key is in lower case, so the address to store is made from the cell, which keeps its
  // capitals.
  for (const auto &[email, rows] : UnusualAddresses()) {
    (rows.size() > 1 ? several : alone)
        .push_back({IdsOf(rows), CorrectEmail(CellOf(rows.front(), ContactField::Email))});
    if (rows.size() > 1) people.push_back(rows);
  }
  // Only joining needs a yes. Addresses of one contact are put right without a question, also when
  // the joining is declined.
  if (!several.empty() && ConfirmAct(crm_.Ask(), TextOnSamePeople(people), "qsCRMJoinContacts"))
    alone.insert(alone.end(), several.begin(), several.end());
  if (!alone.empty()) Join(alone);
}

/// Of each the one whose address is known since last comes first. Where a person has looked at all of their addresses, he knows
/// that they are several.
std::vector<std::vector<TRow>> TContactList::Readdressed(const std::vector<TNamedContacts> &lists) {
  std::vector<std::vector<TRow>> people;
  crm_.Work(Table.GetCount(), [&] {
    people = FindSamePeople(Table, lists);
    return true;
  });
  TKnownSince since(crm_.Database());
  std::erase_if(people, [&](std::vector<TRow> &rows) {
    // Latest first, and at the same moment the higher id: contacts 3 (since 50), 2 (since 80) and
    // 9 (since 80) become 9, 2, 3. The first is the contact and the address that Join keeps.
    std::ranges::sort(rows, std::greater(), [&](const TRow &row) {
      return std::pair(since.Read(IdOf(row)).Of(ContactField::Email), IdOf(row));
    });
    return std::ranges::all_of(rows,
                               [&](const TRow &row) { return since.Read(IdOf(row)).HasOwn(ContactField::Email); });
  });
  std::ranges::sort(people, {}, [](const std::vector<TRow> &rows) { return IdOf(rows.front()); });
  return people;
}

/// They aren't asked about again.
void TContactList::KeepApart(const std::vector<std::vector<TRow>> &people) {
  // Gives each contact an own entry for its address, which is what Readdressed looks for when it
  // leaves people out. A known moment is kept, so the order there doesn't change; a zero becomes
  // 1.
  const bool isDone = crm_.Change([&] {
    TKnownSince since(crm_.Database());
    for (const auto &rows : people)
      for (const int64_t id : IdsOf(rows))
        since.Set(id, ContactField::Email, std::max<int64_t>(since.Read(id).Of(ContactField::Email), 1));
  });
  if (!isDone) crm_.TellError("qsCRMUpdateContactError");
}

// Gives the pairs of former and present address that are still open after the question. People who
// were joined are left out, being one contact now; if they are kept apart, nobody decides or the
// joining fails, their pairs are included.
std::vector<TMovedPerson> TContactList::JoinReaddressed(const std::vector<TNamedContacts> &lists) {
  std::vector<std::vector<TRow>> people;
  if (!crm_.Succeeds([&] { people = Readdressed(lists); })) crm_.TellError("qsCRMMsgErrorLoadContact");
  std::vector<TMovedPerson> moved;
  crm_.Work(Table.GetCount(), [&] {
    for (const auto &[former, present] : FindPerhapsSame(Table, lists)) // who writes to both is asked
      moved.push_back({CellOf(former, ContactField::Email), CellOf(present, ContactField::Email)});
    return true;
  });
  if (people.empty()) return moved;
  const TAct act = AskAct(crm_.Ask(), {.text = TextOnSamePeople(people) + " " + Loc("qsCRMFirstAddressStays"),
                                       .acts = {"qsCRMJoinContacts", "qsCRMKeepApart"}});
  if (act == "qsCRMKeepApart") KeepApart(people);
  std::vector<TCrmContacts::TSamePerson> same;
  // Copied before the pairs of `people` are added, for the case that these are joined.
  const std::vector<TMovedPerson> perhaps = moved;
  for (const auto &rows : people) {
    same.push_back({IdsOf(rows), CellOf(rows.front(), ContactField::Email)});
    // The first row has the present address, the others the former ones: rows 9, 2, 3 give the
    // pairs 2 to 9 and 3 to 9.
    for (const TRow &row : std::span(rows).subspan(1))
      moved.push_back({CellOf(row, ContactField::Email), same.back().Email});
  }
  if (act == "qsCRMJoinContacts" && Join(same)) return perhaps;
  return moved;
}

// A negative index puts the row at the end. The new line holds just the id, by which Read then
// fetches the rest; the mark isn't among what is read and is copied from the original. Without a
// new contact the result is an empty row.
TRow TContactList::Insert(int index, const TRow &original) {
  const auto id = contacts_.AddNewContact(original ? std::optional(IdOf(original)) : std::nullopt);
  if (!id) return {};
  const TRow row = Table.InsertLine(index < 0 ? Table.GetCount() : index, std::to_string(*id));
  Read(row);
  if (original) row.SetFlag(RowFlag::Marked, original.GetFlag(RowFlag::Marked));
  return row;
}

bool TContactList::Delete(const std::vector<TRow> &rows) {
  // The rows go only after the store has deleted the contacts, so a failure leaves both as they
  // were.
  if (!contacts_.DeleteContactByListOfIDCO(IdsOf(rows))) return false;
  Table.BeginUpdate();
  for (const TRow &row : rows) row.SetFlag(RowFlag::ToDelete, true);
  Table.Rows().PackToDelete();
  Table.EndUpdate();
  return true;
}

bool TContactList::WouldGoForGood(const std::vector<TRow> &rows) { return contacts_.WouldGoForGood(IdsOf(rows)); }

std::vector<TRow> TContactList::WithoutEmail() {
  std::vector<TRow> rows;
  // The store is asked, but only contacts that have a row are returned, in the order of the table.
  const std::vector<int64_t> ids = contacts_.WithoutEmail();
  if (ids.empty()) return rows;
  const std::unordered_set<int64_t> wanted(ids.begin(), ids.end());
  for (const TRow row : Table.Rows())
    if (wanted.contains(IdOf(row))) rows.push_back(row);
  return rows;
}

bool TContactList::SetGroups(const std::vector<TRow> &rows, const TMembership &groups, GroupMode mode,
                             const std::optional<TMembership> &replaced) {
  Table.BeginUpdate();
  const bool succeeded = groups_.UpdateGroups(
      IdsOf(rows), groups, mode,
      [&](size_t index, const TMembership &membership) {
        // `index` counts in the ids handed over above, which have the order of `rows`.
        rows[index].SetField(static_cast<int>(ContactField::Group), groups_.LabelOf(membership));
      },
      replaced);
  Table.EndUpdate();
  return succeeded;
}

bool TContactList::SetGroups(const TRow &row, const TMembership &groups, const TMembership &shown) {
  const TMembership now = groups_.MembershipOf(IdOf(row));
  // No question when nobody has changed the groups since they were shown, or when they are already
  // as wanted.
  if (now == shown || now == groups) return SetGroups({row}, groups, GroupMode::Replace);
  try {
    groups_.CreateGroupTree(); // theirs may be new
    // Calls itself with their groups as the ones shown. With A shown, B stored and C wanted, a yes
    // tries again with B as shown; if it has become D meanwhile, the question comes again.
    if (DoesMineHold(row, ContactField::Group, groups_.NamesOf(now, ", "))) return SetGroups(row, groups, now);
  } catch (const EAbort &) {
  }
  // Theirs stay, or nobody has decided: the row shows what is stored, and that is no failure.
  Read(row);
  return true;
}

std::vector<TRow> TContactList::Follow(const std::set<int64_t> &contacts) {
  // Loses the ids that have a row, so that those left over need a new one. With rows 1 and 2 and
  // the contacts 2 and 5, row 2 is used and 5 is added.
  std::set<int64_t> added = contacts;
  std::vector<TRow> rows;
  for (const TRow row : Table.Rows())
    if (added.erase(IdOf(row))) rows.push_back(row);
  Table.BeginUpdate();
  for (const int64_t id : added) rows.push_back(Table.AddLine(std::to_string(id)));
  // Contacts no longer in the store leave the result as well as the table, so the caller gets no
  // row that has been removed.
  std::erase_if(rows, [&](const TRow &row) {
    const bool isGone = !Read(row);
    row.SetFlag(RowFlag::ToDelete, isGone);
    return isGone;
  });
  Table.Rows().PackToDelete();
  Table.EndUpdate();
  return rows;
}

bool TContactList::SetGreetings(const std::vector<TRow> &rows) {
  std::unordered_map<std::string, std::string> known; // the same names come again and again
  std::vector<std::pair<TRow, std::string>> changes;
  const auto update = [&] {
    for (const TRow &row : rows) {
      const auto [found, isNew] =
          known.try_emplace(std::string(row.GetField(static_cast<int>(ContactField::FirstName))));
      // An empty answer is remembered too, so an unknown name is looked up once. Its rows keep the
      // greeting they have.
      if (isNew) found->second = GreetingOfFirstName(found->first);
      if (!found->second.empty()) changes.emplace_back(row, found->second);
    }
    TStatement set = crm_.Database().Prepare("UPDATE CONTACT SET Civilite = ? WHERE IDCo = ?");
    TKnownSince since(crm_.Database());
    for (const auto &[row, greeting] : changes) {
      set.Run(GreetingCodeOf(greeting), IdOf(row));
      // Notes the moment with the greeting, in the same change, so that the two can't differ.
      since.Set(IdOf(row), ContactField::Greeting, MomentNow());
    }
  };
  const bool succeeded = crm_.Work(std::ssize(rows), [&] { return crm_.Change(update, std::ssize(rows)); });
  if (!succeeded) return false;
  Table.BeginUpdate();
  // Only after the store has succeeded. The cell gets the greeting itself, while the store got its
  // code.
  for (const auto &[row, greeting] : changes) row.SetField(static_cast<int>(ContactField::Greeting), greeting);
  Table.EndUpdate();
  return true;
}
