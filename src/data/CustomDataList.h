// A row table in memory: columns with a meaning, and rows of text fields with flags. All texts are UTF-8.
//
// A million rows take their text and 13 bytes each, and one edited field copies one row. Copying a table shares
// its text: so a worker thread gets a copy of its own, made in a few milliseconds, and both go on separately.
// The table itself belongs to one thread; several may read it while nobody changes it.
#pragma once
#include "data/FieldList.h"
#include "data/RowList.h"
#include "data/TableText.h"
#include <functional>

/// Told of a table's changes: of columns at once, of rows once for all between BeginUpdate and EndUpdate. Who sets what
/// is set already changes nothing: else a view that sets flags when it is told would never rest.
class TTableListener {
public:
  virtual ~TTableListener() = default;
  /// `origins` has for each column its index before the change, -1 for a new one.
  virtual void ColumnsChanged(const std::vector<int> &origins) { (void)origins; }
  /// Rows were added, removed, moved, shown or hidden, or many of them edited.
  virtual void RowsChanged() {}
  /// Fields or flags of this row alone.
  virtual void RowChanged(const TRow &row) { (void)row; }
};

class TCustomDataList {
public:
  TCustomDataList();
  virtual ~TCustomDataList() = default;
  /// Shares the text; listeners aren't copied.
  TCustomDataList(const TCustomDataList &other);
  /// Takes over columns, rows and their state, shares the text too, and tells this table's own listeners.
  TCustomDataList &operator=(const TCustomDataList &other);
  /// The same, and leave the other table empty without telling its listeners: a copy is made in milliseconds, this in none.
  TCustomDataList(TCustomDataList &&other);
  TCustomDataList &operator=(TCustomDataList &&other);

  // Columns
  TFieldList &Fields() { return fields_; }
  const TFieldList &Fields() const { return fields_; }
  int GetfieldCount() const { return fields_.GetCount(); }
  std::string getFieldCaption(int field) const { return fields_[field].GetCaption(); }
  ContentKind GetFieldContent(int field) const { return fields_[field].Content; }
  /// The first column of the kind, -1 when there is none.
  int GetFieldByContent(ContentKind kind, int option = 0) const { return fields_.FindByContent(kind, option); }
  /// Appended for -1. Returns its index.
  int InsertColumn(int position, FieldType type, ContentKind kind, std::string_view name);
  void DeleteColumn(int field);
  /// For each column of this table one of the source's with its caption, else its kind. Empty when the
  /// numbers of columns differ or a column has no match.
  std::vector<int> BuildFieldMapArray(const TCustomDataList &source) const;

  // Rows
  TRowList &Rows() { return rows_; }
  const TRowList &Rows() const { return rows_; }
  int GetCount() const { return rows_.GetCount(); }
  TRow Get(int index) const { return rows_.Get(index); }
  int IndexOf(const TRow &row) const { return rows_.IndexOf(row); }
  TRow AddLine(std::string_view line) { return rows_[rows_.Add(line)]; }
  TRow InsertLine(int index, std::string_view line) { return rows_[rows_.Insert(index, line)]; }
  /// The lines of a copy that was made of this table as it is now: of its changes those of fields alone.
  void TakeFields(const TCustomDataList &copy);
  /// The rows, their order and the columns of a copy that was made of this table earlier or before such a return. Rows stay
  /// the same ones, with their marks; those that come back are shown.
  void ReturnTo(const TCustomDataList &copy);
  /// Rows that the copy has, too, with other marks.
  std::vector<TRowId> MarkedOtherwise(const TCustomDataList &copy) const;
  /// These get the marks that they have in the copy.
  void TakeMarks(const TCustomDataList &copy, const std::vector<TRowId> &rows);
  /// Another one after each change of rows, their order or the columns; flags, names and widths don't count.
  uint64_t Version() const { return version_; }
  virtual void Clear(bool columnsToo = false);
  /// The columns of another table and copies of its rows that have every flag of the mask.
  void LoadFromDatalist(const TCustomDataList &source, unsigned flagMask = 0);
  int GetFlagCount(RowFlag flag) const;
  /// Sets or clears a flag in every row.
  void SetFlagOfAll(RowFlag flag, bool value);
  /// The same, as `value` says of each.
  template <class TValue> void SetFlags(RowFlag flag, const TValue &value);
  /// What the rows' text takes in memory.
  size_t TextBytes() const { return text_.HeldBytes(); }
  /// Going through it takes more than a moment: it has many rows, or wide ones.
  bool IsLong() const;
  /// What a copy takes beside text that others hold already (see TableText.h).
  size_t BytesBeside(std::unordered_set<const char *> &known) const;

  /// The separator of Getline, SetLine, AddLine and the table's file.
  void SetSplit(char separator) { separator_ = separator; }
  char GetSplit() const { return separator_; }

  // Changes
  void BeginUpdate() { ++updating_; }
  void EndUpdate();
  void AddListener(TTableListener &listener);
  void RemoveListener(TTableListener &listener);
  /// Rows or columns have changed since the table was loaded or saved.
  bool IsDirty() const;
  void SetDirty(bool dirty);
  /// Without telling anybody.
  void SetDirtyQev(bool dirty);
  std::function<void()> OnDirty;
  /// State 1 is loading: changes don't count as such.
  void SetState(unsigned state) { state_ |= state; }
  void ClearState(unsigned state);

protected:
  TFieldList fields_;
  TTableText text_;

  /// Rows that a loader has read: lines in UTF-8 with tabs between the fields. The block is kept, not copied.
  void AddLoadedRows(std::shared_ptr<char[]> lines, size_t length);
  /// Without rows at the end that hold nothing.
  void DropEmptyEnd();
  void ReserveRows(size_t count);
  void SetColumns(std::vector<TFieldDef> columns);

private:
  friend class TRow;
  friend class TRowList;
  static constexpr uint8_t Gone = 0x80; // beside the flags of a row: it was removed

  TRowId NewRow(TLineRef line);
  bool Has(TRowId id) const { return id < flags_.size() && !(flags_[id] & Gone); }
  std::string_view Line(TRowId id) const { return Has(id) ? text_.Get(lines_[id]) : std::string_view(); }
  void SetLine(TRowId id, std::string_view tabLine);
  void RemoveRow(TRowId id);
  void CompactText();
  /// The line in its stored form: split at the separator, no line breaks inside.
  std::string_view Stored(std::string_view line, std::string &room) const;

  enum TChange : unsigned { NoChange = 0, OneRow = 1, ManyRows = 2 };
  void Changed(unsigned change, TRowId row = 0, bool counts = true);
  /// `insertedAt` and `deletedAt` are -1 when the columns are new altogether.
  void ColumnsChanged(int insertedAt, int deletedAt);
  void TellColumns(const std::vector<int> &origins);

  std::vector<TLineRef> lines_; // by row id
  std::vector<uint8_t> flags_;  // by row id
  TRowList rows_;
  char separator_ = '\t';

  std::vector<TTableListener *> listeners_;
  unsigned pending_ = NoChange;
  TRowId pendingRow_ = 0;
  int updating_ = 0;
  unsigned state_ = 0;
  uint64_t version_ = 0;
  bool dirty_ = false;
  TFieldList cleanFields_; // what they were when the table was last clean
};

template <class TValue> void TCustomDataList::SetFlags(RowFlag flag, const TValue &value) {
  const unsigned mask = FlagMask(flag);
  unsigned changed = 0;
  for (const TRow row : rows_) {
    uint8_t &flags = flags_[row.Id()];
    const auto now = static_cast<uint8_t>(value(row) ? flags | mask : flags & ~mask);
    changed |= flags ^ now;
    flags = now;
  }
  if (changed) Changed(ManyRows, 0, false);
}

/// Appends a column of that kind.
int AddContent(TCustomDataList &table, ContentKind kind, std::string_view caption);
