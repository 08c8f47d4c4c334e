// What people do to the recipient list of the open campaign: edit, mark, delete, and fill it from elsewhere
// (TIncomingLists). Each operation leaves a list that can be sent to: every address with its key, and nobody who was
// reached forgotten.
//
// The rows and columns themselves are the campaign's table: views show it and hear of its changes from it.
#pragma once
#include "data/RowView.h"
#include "recipients/IncomingLists.h"
#include "recipients/RecipientRules.h"
#include "shared/Acts.h"
#include <map>
#include <optional>
#include <set>
#include <span>

class TRenewedPeople;
struct THistoryNode;
struct TPastedRows;

/// Those whom databases alone have brought, and whom none of these addresses names any more.
std::vector<TRow> UnnamedRows(const TDataList &list, const TRenewedPeople &people,
                              const std::vector<std::string> &named);

class TRecipients : public TIncomingLists {
  Q_OBJECT
public:
  TRecipients(TCampaign &campaign, TAsk &ask);
  /// The list as its page shows it, and as that of the results does.
  TRowView View{List()}, ResultsView{List(), TRowView::Place::Second};

  /// Whose addresses were typed anew since the last time.
  using TMoved = TMovedPerson;
  std::vector<TMoved> TakeMoved();
  /// The same while they aren't taken: former addresses by the present ones.
  const std::map<std::string, std::string, std::less<>> &Moved() const { return moved_; }

  /// After an import: offers to mark and to delete what can't be written to, if there is any.
  void OfferToClean();

  // Marks, in the view of the page that asks

  /// Returns how many of them are fine and stand on a list of people not to write to.
  int MarkDest(TRowView &view, unsigned rules);
  /// Those with a letter that the charset of the message lacks: it would reach them as "?". All others lose their mark.
  void MarkLostLetters(TRowView &view);
  /// Of the whole list, also rows that nobody sees now. False when nothing was deleted.
  bool DeleteMarked(const TRowView &view);
  /// Asks with the number of people: always, when several go or one was written to, or of those alone.
  enum class Asking { Always, WhenItMatters, OfReached };
  bool DeleteRows(const std::vector<TRow> &rows, Asking asking = Asking::WhenItMatters);

  /// For a question about them: who isn't seen now, because the list shows some groups only.
  std::string AboutHidden(const std::vector<TRow> &rows) const;

  // Rows

  /// Take back what a person did last to the list, and do it again. Who was reached stays so. The row to look at; none
  /// without one.
  TRow Undo() { return Return(&TListHistory::Undo); }
  TRow Redo() { return Return(&TListHistory::Redo); }

  /// What a person typed into a cell or pasted there.
  void SetCell(const TRow &row, int field, std::string_view text);
  /// The same letter by letter, which are taken back together.
  void TypeInto(const TRow &row, int field, std::string_view text);
  /// Cells of a spreadsheet, with tabs and line ends between them, into these rows and fields. What goes beyond them gets
  /// new rows at the end and new columns.
  void SetCells(const std::vector<TRow> &rows, std::vector<int> fields, std::string_view cells);
  /// Before the row at `index`, at the end for -1. The last new row.
  TRow InsertLines(int index, TPastedRows rows);
  /// A new one without any value, behind the row; at the end without one.
  TRow InsertPerson(const TRow &behind);
  /// Of whom nothing is known goes without a question.
  void DropIfEmpty(const TRow &row);
  /// Rows whose address isn't the one that their key and sent flag belong to get those of their own. `former`: the column that had
  /// the addresses until now; who has the message there is asked about before the next send.
  void AddressesChanged(int former);
  /// Several addresses in a cell that were typed or pasted, or that an older program has left: as in a list that comes in. Returns
  /// what was changed, for people.
  std::vector<std::string> UseFirstOfSeveral();
  int UnlockedDestCount() const; // not sent to yet
  /// The list says whom sends have reached, of this and of other programs. To be called on every way out of a session, with
  /// those whom its run has reached, and before the first message of the next. False when that can't be read: then nothing
  /// more may be sent.
  bool EmailsDbMerge(std::span<const std::string> ofRun = {});
  /// Refresh for who is alone: the list is stored at once, so that nobody is asked about it later. Returns who gets
  /// nothing because of it, for people. Throws ETovarelle.
  std::string RefreshAndSave(const std::vector<TFetchedTable> &tables);
  /// Only the addresses in the databases are known, all of them: who came from there alone and isn't named any more goes. Who
  /// is new there waits for a whole answer: the result.
  std::vector<std::string> DropUnnamed(const std::vector<std::string> &named);
  /// These didn't get the message after all, and can be written to again. False when that couldn't be written down.
  bool FreePeople(std::span<const std::string> addresses);
  /// These have come to the bounces, and the next send wouldn't write to them.
  void LeaveOut(std::span<const std::string> addresses);
  /// Another campaign has brought the message to these.
  void ReachElsewhere(std::span<const std::string> addresses);

  /// The list says what became of the messages, as TReachedPeople::ShowFates has it.
  void ShowFates(const TReachedPeople::TFateOf &fateOf);

  /// The row that the person looks at; none without one.
  TRow GetCurrent() const { return current_; }
  void SetCurrent(const TRow &row);
  /// The page with this view is seen from now on: what is chosen there is what the person looks at.
  void SetSeenView(const TRowView &view);
  /// Of the page that shows the list now, or did last.
  const TRowView &SeenView() const { return *seen_; }

signals:
  void CurrentChanged();
  /// A row has another address now: what its person did is to be looked up.
  void PersonChanged();
  /// By a rule, perhaps a million at once.
  void RowsMarked();
  /// In the campaign's history, or no more.
  void PeopleNamed();
  /// Another room wants people to see the marked rows apart from the others.
  void MarkedWanted();

private:
  struct TEdited {
    bool Campaign, List;
  };
  TRow Return(TRow (TListHistory::*way)());
  void FollowLinks();
  void FollowReached();
  TEdited Edited() const { return {campaign_.IsDirty(), List().IsDirty()}; }
  bool MeetRecord(TReachedPeople &reached, TDataList &list, const TReachedPeople::TStateOf &stateOf = {});
  bool SaveList(TEdited before);
  /// Nothing when the person stops it.
  std::optional<TMarks> MarksBy(unsigned rules);
  bool DeletePeople(std::vector<TRow> rows, bool blocks);
  std::vector<TRow> OtherRowsOf(const std::vector<TRow> &rows) const;
  TAct MayDelete(const std::string &which, const std::vector<TRow> &rows, const char *questionIfSent, bool byHand);
  void Delete(const std::vector<TRow> &rows);
  void DeleteFound(const std::vector<TRow> &rows, bool leavesOut);
  std::string NumberToDelete(const std::vector<TRow> &rows) const;
  std::string AboutCopies(const std::vector<TRow> &marked) const;
  void MarkUnusable();
  void ShowUnusable(std::span<const TRow> added, bool areFromHere = false);
  void NameInHistory(const std::vector<THistoryNode> &session, bool isNamed);
  std::set<std::string> WithFormer(std::set<std::string> keys) const;
  void LeaveOutDeleted(const std::vector<TRow> &rows);
  void AddColumnsFor(const std::vector<std::string> &values, std::vector<int> &fields) const;
  void KeepEntered(std::string_view address);
  std::string NoteMoved(const TRow &row, const std::string &former, const std::string &address);
  struct TEmptied { // keys of people whose cells have lost their addresses, or have some again
    std::set<std::string> Out, Back;
  };
  void PutIntoCell(const TRow &row, int field, std::string_view text, TEmptied &emptied);
  void LeaveOutEmptied(const TEmptied &emptied);
  TListHistory::TBeside BesideCell(int field);
  TListHistory::TBeside BesideAddresses();
  TListHistory::TBeside LeftOutAndBlocked(const std::vector<std::string> &people);
  void NoteMovedBack(const TDataList &former);

  /// Of a row before somebody typed into it: his names, and what else tells of him.
  struct TPersonOfRow {
    std::vector<std::string> Names;
    std::set<std::string> Details;
    explicit TPersonOfRow(const TRow &row);
    bool IsAnother(const TPersonOfRow &present) const;
  };

  std::map<TRowId, TPersonOfRow> typedOver_;
  std::map<std::string, std::string, std::less<>> moved_; // former addresses by the present ones
  std::map<TRowId, std::set<std::string>> emptied_;       // whose addresses these rows have lost
  std::map<std::string, std::string> taken_;              // the same of those that were taken, in lower case
  std::map<std::string, std::string>
      takenBack_;                         // of these, whose former address was typed again: the other is a stranger's
  std::vector<std::string> stillBlocked_; // who were blocked by the step that was just taken back
  TRow current_;
  int markedCopies_ = 0; // rows with an address that another row has, too
  const TRowView *seen_ = &View;
};
