// What people do to the recipient list of the open campaign: fill it from a file, edit, mark, delete. Each operation
// leaves a list that can be sent to: every address with its key, and nobody who was reached forgotten.
//
// The rows and columns themselves are the campaign's table: views show it and hear of its changes from it.
#pragma once
#include "campaign/Campaign.h"
#include "data/RowView.h"
#include "recipients/ColumnRules.h"
#include "recipients/RecipientDialogs.h"
#include "recipients/RecipientRules.h"
#include "shared/Ask.h"
#include <QObject>

class TColumnPairs;
struct TImportedList;
struct TPastedRows;

class TRecipients : public QObject {
  Q_OBJECT
  TCampaign &campaign_;

public:
  TRecipients(TCampaign &campaign, TAsk &ask);
  TDataList &List() const { return campaign_.Recipients; }
  /// The list as its page shows it, and as that of the results does.
  TRowView View{List()}, ResultsView{List(), TRowView::Place::Second};

  /// Set by the window that has these dialogs; without them nobody is asked.
  TRecipientDialogs *Dialogs = nullptr;
  /// Set by the room of the deliverability lists.
  TAddressLists AddressLists;

  // Other lists, from exchange/sheets/ListSources.h or a text

  /// What becomes of this list when another comes in. An empty one asks nothing.
  enum class ImportMode { Replace, Complete, Cancel };
  ImportMode AddorReplaceDests();
  /// The other list takes the place of this one. The number of recipients, -1 when nothing was imported.
  int ReplaceWith(TImportedList imported);
  /// Its people are added to this one, and the person says which columns fill which. The number of new rows, -1 when
  /// nothing was imported.
  int Complete(TImportedList imported);
  /// The same people again, from the database that `AutoUpdate` of the campaign names. Who is known by address keeps
  /// what the program knows of them. Asks nothing; throws ETovarelle, and the list stays as it was.
  void Refresh(const TDataList &source);
  /// Replaces, too. Asks for the file when none is given.
  int SrcSelectText(const std::string &path = "");
  /// The same for a text that was pasted.
  int ImportText(const std::string &text);
  /// After an import: offers to mark and to delete what can't be written to.
  void OfferToClean();

  // Marks, in the view of the page that asks

  /// Returns how many of them are fine and stand on a list of people not to write to.
  int MarkDest(TRowView &view, unsigned rules);
  /// Those with a letter that the charset of the message lacks: it would reach them as "?". All others lose their mark.
  void MarkLostLetters(TRowView &view);
  /// Of the whole list, also rows that nobody sees now. False when nothing was deleted.
  bool DeleteMarked(const TRowView &view);
  /// Asks with the number of people: always, or when several go or the campaign knows something of one.
  enum class Asking { Always, WhenItMatters };
  bool DeleteRows(const std::vector<TRow> &rows, Asking asking = Asking::WhenItMatters);

  // Rows

  /// What a person typed into a cell or pasted there.
  void SetCell(const TRow &row, int field, std::string_view text);
  /// Cells of a spreadsheet, with tabs and line ends between them, into these rows and fields. What goes beyond them gets
  /// new rows at the end and new columns.
  void SetCells(const std::vector<TRow> &rows, std::vector<int> fields, std::string_view cells);
  /// Before the row at `index`, at the end for -1. The last new row.
  TRow InsertLines(int index, TPastedRows rows);
  /// A new one without any value, behind the row; at the end without one.
  TRow InsertPerson(const TRow &behind);
  /// Of whom nothing is known goes without a question.
  void DropIfEmpty(const TRow &row);
  /// Rows whose address isn't the one that their key and sent flag belong to get those of their own.
  void AddressesChanged();
  int UnlockedDestCount() const; // not sent to yet
  /// Puts the journal of a send into the list and saves it. To be called on every way out of a session, and before
  /// the first message of the next. False when it couldn't be read or saved: then the journal stays, and nothing more
  /// may be sent. `unwritten` are addresses that the journal couldn't take.
  bool EmailsDbMerge(std::span<const std::string> unwritten = {});
  /// Whom another program has reached since the list was read or saved. To be called before each save, which writes over
  /// what it has written. False when that can't be read: then it must not be written over.
  bool TakeReachedFromDisk();
  /// These didn't get the message after all, and can be written to again once this was saved. False when it wasn't.
  bool FreePeople(std::span<const std::string> addresses);

  /// The row that the person looks at; none without one.
  TRow GetCurrent() const { return current_; }
  void SetCurrent(const TRow &row);
  /// The page with this view is seen from now on: what is chosen there is what the person looks at.
  void SetSeenView(const TRowView &view);
  /// Of the page that shows the list now, or did last.
  const TRowView &SeenView() const { return *seen_; }

signals:
  /// The list is another one now, or its columns have other names.
  void DestFileChanged();
  void CurrentChanged();
  /// By a rule, perhaps a million at once.
  void RowsMarked();
  /// Another room wants people to see the marked rows apart from the others.
  void MarkedWanted();

private:
  /// With all that tells who was reached, and nothing else of the campaign.
  bool SaveList(bool wasDirty);
  bool MayDelete(const std::string &which, const std::vector<TRow> &rows, const char *questionIfSent);
  void Delete(const std::vector<TRow> &rows);
  std::optional<int> AskEmailColumn(const TDataList &list) const;
  void AddressChanged(const TRow &row);
  void AddColumnsFor(const std::vector<std::string> &values, std::vector<int> &fields) const;
  void RunLong(const char *caption, int rows, const std::function<void(TProgress *)> &work);
  bool IsTracked() const;
  bool MayForgetTracking();
  /// Says that nobody came in, or why.
  void TellImport(const std::string &text, int picture);
  void Append(const TDataList &source, TColumnPairs &pairs);
  bool Replace(TDataList &list, bool isImport, std::vector<std::string> *changed = nullptr,
               TEquivNames *names = nullptr);
  void RememberSource(const TImportedList &imported, const TEquivNames &names, bool completes);
  bool KeepReached(TDataList &list);
  std::optional<TDataList> ReadFromDisk();
  bool TakeFlags();

  TAsk &ask_;
  TRow current_;
  const TRowView *seen_ = &View;
};
