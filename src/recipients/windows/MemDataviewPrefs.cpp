/*
 * Takes a snapshot of how a grid shows the shared list and puts it back later. GetDatas copies the
 * sort keys, the ids of the marked rows and the key filter. SetDatas applies them in that order
 * between BeginUpdate and EndUpdate, and has the key view show the result.
 */
#include "recipients/windows/MemDataviewPrefs.h"
#include "ui/grids/KeyView.h"

void TMemDataviewPrefs::GetDatas(const TDataView &grid) {
  // The loops below only append, so an earlier snapshot has to go first.
  Clear();
  isPresent_ = true;
  const TDataList &list = grid.Table();
  for (const TCol *col : grid.GetSortList()) sorted_.push_back({col->Field, col->Descending});
  for (const TRow row : list.Rows())
    if (row.GetFlag(RowFlag::Marked)) marked_.push_back(row.Id());
  keyField_ = list.GetKeyField();
  keySpec_ = list.GetKeySpec();
  TDataList &keyed = grid.Table();
  if (keyField_ >= 0 && keyed.Filters().GetCount())
    for (int key = 0; key < keyed.Keys().GetCount(); ++key)
      if (const auto value = keyed.Keys().getKeyValue(key); keyed.Filters().Has(keyField_, keySpec_, value))
        keyValues_.emplace_back(value);
}

void TMemDataviewPrefs::SetDatas(TDataView &grid, TKeyView &keys) const {
  if (!isPresent_) return;
  TDataList &list = grid.Table();
  list.BeginUpdate();
  std::vector<TSortKey> order;
  for (const auto &[field, descending] : sorted_) order.push_back({field, CompareType::ByType, descending});
  list.SetState(1); // the person has sorted it so before: no change to save
  if (!order.empty()) list.Rows().Sort(order);
  list.ClearState(1);
  // The marks are in the shared list: those that another page has set there must go.
  list.SetFlagOfAll(RowFlag::Marked, false);
  for (const TRowId id : marked_) TRow(list, id).SetFlag(RowFlag::Marked, true);
  list.ChangeKeyField(keyField_, keySpec_);
  for (const std::string &value : keyValues_) list.Filters().Add(keyField_, keySpec_, value);
  list.ApplyFilters();
  list.EndUpdate();
  keys.ShowKeys();
}
