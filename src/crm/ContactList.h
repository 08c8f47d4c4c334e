// All contacts as the contact manager works with them: a table for its grid, and changes that go to the store first and
// into the table when they were taken there. So grid, panel and store always agree.
#pragma once
#include "crm/ContactTable.h"
#include "crm/Contacts.h"
#include "crm/SamePeople.h"
#include "data/ImportedList.h"
#include "data/RowView.h"
#include <functional>
#include <map>

class TContactList {
public:
  explicit TContactList(TCRM &crm, TCrmGroups &groups) : crm_(crm), groups_(groups), contacts_(crm) {}
  TDataList Table; // the first column is the contact's id
  TRowView View{Table};
  /// This contact has another address than before, or those of a second one too.
  std::function<void(int64_t id)> OnOtherAddress;

  /// Anew from the store. The rows of contacts that are still there stay, and with them their marks and places; new ones
  /// come behind them.
  bool Load();
  /// The first time. Throws EAbort when the person stops it.
  bool LoadOrStop();
  static int64_t IdOf(const TRow &row) { return row.GetInteger(0); }
  /// No row when the contact isn't there.
  TRow RowOf(int64_t id) const;
  /// "Anna Berg (anna@x.example)": whom a question is about.
  static std::string NameOf(const TRow &row);
  /// The stored values, in the texts of people but for groups and the line breaks of the comment. The row shows them too.
  std::optional<TCrmContact> Read(const TRow &row);

  /// What a person typed in the place of `shown`, which the row had in this field when he began. Empty when it was taken;
  /// else the key of the text that says why not, and nothing has changed.
  std::string Set(const TRow &row, ContactField field, std::string_view text, std::string_view shown);
  /// In the place of what the row shows now.
  std::string Set(const TRow &row, ContactField field, std::string_view text) {
    return Set(row, field, text, CellOf(row, field));
  }
  static std::string CellOf(const TRow &row, ContactField field) {
    return std::string(row.GetField(static_cast<int>(field)));
  }
  /// Set's answer when somebody else has changed this field meanwhile: to be followed by SetOrLeave.
  static constexpr const char *OthersText = "others";
  /// Asks whose text holds. Answers as Set does: OthersText when the person hasn't said it.
  std::string SetOrLeave(const TRow &row, ContactField field, std::string_view text);
  /// Set's answer when somebody else has deleted the contact. Its row is gone after Forget.
  static constexpr const char *Gone = "qsCRMContactGone";
  void Forget(const TRow &row);
  /// Set's answer when another contact has the address: to be followed by OfferToJoin.
  static constexpr const char *TakenAddress = "taken";
  /// What to tell about any other answer.
  std::string TextOf(const std::string &problem) const;
  /// Asks whether this contact and the owner of the address are one person, and joins them. False when they stay two.
  bool OfferToJoin(const TRow &row, std::string_view address);
  /// Addresses that came in as others write them get the form that all have. Contacts that turn out to be one are shown
  /// and, after a question, joined.
  void TidyAddresses();
  /// Who came in with these lists at another address than he has here is shown, too, and joined: the address that is known
  /// since last stays. Gives those who aren't joined, and may have moved all the same.
  std::vector<TMovedPerson> JoinReaddressed(const std::vector<TNamedContacts> &lists);
  /// Before the row at `index`, at the end for -1; with the values of another contact but for its address.
  TRow Insert(int index, const TRow &original = {});
  bool Delete(const std::vector<TRow> &rows);
  /// Nobody could take that back.
  bool WouldGoForGood(const std::vector<TRow> &rows);
  /// Contacts whose address stands for none.
  std::vector<TRow> WithoutEmail();
  bool SetGroups(const std::vector<TRow> &rows, const TMembership &groups, GroupMode mode,
                 const std::optional<TMembership> &replaced = {});
  /// In the place of those that were shown. Asks when somebody else has changed them meanwhile: without an answer theirs
  /// stay.
  bool SetGroups(const TRow &row, const TMembership &groups, const TMembership &shown);
  /// These contacts have come back, changed or gone with a step of the history. Gives those that are there.
  std::vector<TRow> Follow(const std::set<int64_t> &contacts);
  /// Greetings by first names; one that nobody knows leaves the greeting as it is.
  bool SetGreetings(const std::vector<TRow> &rows);

private:
  bool TakeOver(const std::function<bool(TDataList &loaded)> &load);
  void Take(const TDataList &loaded);
  std::map<std::string, std::vector<TRow>> UnusualAddresses() const;
  std::vector<std::vector<TRow>> Readdressed(const std::vector<TNamedContacts> &lists);
  void KeepApart(const std::vector<std::vector<TRow>> &people);
  bool Join(const std::vector<TCrmContacts::TSamePerson> &people);
  std::string Store(int64_t id, ContactField field, std::string value);
  bool DoesMineHold(const TRow &row, ContactField field, const std::string &theirs);
  TCRM &crm_;
  TCrmGroups &groups_;
  TCrmContacts contacts_;
};
