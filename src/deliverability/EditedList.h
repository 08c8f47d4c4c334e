// A list of the blacklists folder that a person works on: its rows, which a grid shows, and its file. Results and
// collections may put people into the file meanwhile; saving keeps them.
//
// Of bounces and complaints one address may have several rows, one for each source: what is done to an address is done
// to all of them.
#pragma once
#include "data/RowView.h"
#include "deliverability/lists/ListFiles.h"
#include "deliverability/lists/RoutingBounces.h"
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class TEditedList {
public:
  TDataList Rows;
  TRowView View{Rows};

  // The file
  /// A missing file gives an empty list. Throws ETovarelle when it can't be read; no list is open then.
  void Open(const std::string &path);
  void Reload() { Open(std::string(path_)); }
  void Close();
  bool IsOpen() const { return !path_.empty(); }
  const std::string &Path() const { return path_; }
  ListKind Kind() const { return KindOfList(path_); }
  bool HasSources() const { return Kind() == ListKind::Bounces || Kind() == ListKind::Abuses; }
  bool IsDirty() const { return IsOpen() && Rows.IsDirty(); }
  /// Without the rows that have no address. Throws ETovarelle, and the changes are still here.
  void Save();
  /// Takes over what others have put into the file; what the person has changed stays, saved or not.
  void Merge();
  /// Somebody else has written the file, and isn't writing any more: to be asked every now and then.
  bool HasChangedOnDisk();
  /// The file holds more than was read or merged: for who is about to use the rows.
  bool IsBehindDisk() const { return FileTimeNow() && FileTimeNow() != savedTime_; }
  /// The person keeps the rows that are here: this change is not reported again.
  void KeepAgainstDisk() { seenTime_ = knownTime_ = FileTimeNow(); }

  // The rows. Entries are addresses or domains, by the kind of the list.
  int EntryColumn() const { return LookUpColumn(Rows, Kind()); }
  TBounceColumns Columns() const { return TBounceColumns(Rows); }
  /// An entry to be filled in, before another one or at the end; the one that is there when there is one already. It is no change
  /// yet.
  TRow Insert(const TRow &before = {});
  /// Nobody has filled it in.
  void DropInserted();
  TRow Duplicate(const TRow &row);
  /// One entry a line, or each address of a line; the last one is returned.
  TRow Paste(const TRow &before, std::string_view text, const std::vector<std::string> &leftOut = {});
  std::vector<std::string> EntriesToPaste(std::string_view text) const;
  void SetEntry(const TRow &row, std::string_view text);
  /// Which rows an operation may touch.
  using TPart = std::function<bool(const TRow &row)>;
  /// Also the other rows of the same addresses. Returns how many rows are gone.
  int Delete(const std::vector<TRow> &rows, const TPart &part);
  int DeleteAll(const TPart &part);
  /// Entries read from a file; those that are there already stay alone. Returns how many were of use; `added` gets the
  /// new ones.
  int Import(const std::vector<std::string> &entries, std::vector<std::string> *added = nullptr);

  /// Goes up when any number of rows may have come or changed.
  int Changes() const { return changes_; }
  /// The few that came or got another address since the last call.
  std::vector<TRow> TakeTouched() { return std::exchange(touched_, {}); }
  /// What a person has typed, pasted or imported since the last call.
  std::vector<std::string> TakeEntered() { return std::exchange(entered_, {}); }

private:
  void DropRowsWithoutEntry();
  void KeepForeignRows(const TDataList &disk);
  int64_t FileTimeNow() const;
  TRow NewRow(int index, std::string_view entry);
  std::string KeyOf(std::string_view line) const;
  std::vector<std::string_view> EntriesOf(std::string_view line) const;
  std::string Cleaned(std::string_view entry) const;
  int DeleteFlagged();

  std::string path_;
  std::unique_ptr<TCustomDataList> saved_; // what the file held when it was read or written here
  int64_t savedTime_ = 0;                  // of that file
  int64_t knownTime_ = 0;                  // of the file that the person knows about
  int64_t seenTime_ = 0;                   // at the last look
  int changes_ = 0;
  std::vector<TRow> touched_;
  std::vector<std::string> entered_;
};
