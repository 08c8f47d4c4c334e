// What one page makes of a row table that others show too: which rows it has marked, how it groups them and which
// groups it shows, their order there, and the row that is chosen. Commands take the view that they are to work on.
//
// Marks and hidden rows lie in the table as flags of the rows, so that they follow them wherever they go.
#pragma once
#include "data/DataFilterList.h"
#include "data/DataList.h"
#include "data/KeyList.h"
#include "data/SearchOptions.h"

class TRowView : private TTableListener {
public:
  /// A table has room for two views. The order of the first is the table's own, which is saved with it.
  enum class Place { First, Second };
  explicit TRowView(TDataList &table, Place place = Place::First);
  ~TRowView();
  TRowView(const TRowView &) = delete;
  TRowView &operator=(const TRowView &) = delete;
  TDataList &Table() const { return table_; }

  // The flags that are this view's own
  const RowFlag Shown, Marked;

  // Marks
  bool IsMarked(const TRow &row) const { return row.GetFlag(Marked); }
  void Mark(const TRow &row, bool mark) const { row.SetFlag(Marked, mark); }
  void MarkAll(bool mark) const { table_.SetFlagOfAll(Marked, mark); }
  int MarkedCount() const { return table_.GetFlagCount(Marked); }
  /// Also those that the filters hide.
  std::vector<TRow> MarkedRows() const;

  // Groups: rows are grouped by the key of one column, and shown when theirs is among the filters.
  int GetKeyField() const { return field_; }
  const KeySpec &GetKeySpec() const { return spec_; }
  /// -1 for none. Clears the filters; with `refresh` the keys are gathered and every row is shown.
  void ChangeKeyField(int field, const KeySpec &spec = {}, bool refresh = true);
  void RefreshKeys();
  TKeyList &Keys() { return keys_; }
  const TKeyList &Keys() const { return keys_; }
  TDataFilterList &Filters() { return filters_; }
  const TDataFilterList &Filters() const { return filters_; }
  void ClearKeyFilters() { filters_.Clear(); }
  /// Of a key by its index; the empty value outside the keys.
  void AddKeyFilter(int keyIndex);
  /// Shows the rows that pass the filters and hides the others.
  void ApplyFilters();

  /// All rows as the page orders them.
  TRowList &Order();
  /// None without one.
  TRow Chosen;

private:
  void ColumnsChanged(const std::vector<int> &origins) override;
  void RowsChanged() override;
  void MoveKeyField(int field);
  void CountKeys();

  TDataList &table_;
  int field_ = -1;
  KeySpec spec_;
  TKeyList keys_;
  TDataFilterList filters_;
  std::unique_ptr<TRowList> order_; // none: the table's
  bool isOrderOld_ = false;
};

/// Runs a search over rows in their order. SearchAction::Select gives the place of the first match + 1, sought behind
/// `current` to continue; the others mark every match in the view and give how many there were. 0 when nothing matches.
int FullSearch(const TRowView &view, const TRowList &rows, const TSearchOptions &options, int current = -1);
