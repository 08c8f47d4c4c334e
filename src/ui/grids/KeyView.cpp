#include "ui/grids/KeyView.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include <QMouseEvent>
#include <QScopedValueRollback>

TKeyView::TKeyView(QWidget *parent) : TCustomGrille(parent) {
  SetOptions(goTag | goColSize | goLines);
  keyCol_ = &AddCol();
  countCol_ = &AddCol();
  countCol_->SetWidth(80);
  keyCol_->Sizable = countCol_->Sizable = false;
}

void TKeyView::Bind(TDataView &grid) {
  grid_ = &grid;
  ShowKeys();
}

void TKeyView::ChangeKeyField(int field, const KeySpec &spec) {
  if (!grid_) return;
  grid_->View().ChangeKeyField(field, spec);
  ShowKeys();
  emit FiltersChanged();
}

void TKeyView::RefreshKeys() {
  CountKeys();
  if (grid_) ApplyFilters();
}

void TKeyView::CountKeys() {
  if (!grid_) return;
  TRowView &view = grid_->View();
  const int line = GetSelectedRow();
  const std::string current(view.Keys().getKeyValue(line - 1));
  view.RefreshKeys();
  if (!ClearDisabled && HasTickedKey()) {
    std::vector<int> kept;
    for (int key = 0; key < view.Keys().GetCount(); ++key)
      if (GetInFilters(key + 1)) kept.push_back(key);
    view.ClearKeyFilters();
    for (int key : kept) view.AddKeyFilter(key);
    if (kept.empty()) view.ApplyFilters(); // the last ticked one is gone: all are shown
  }
  ShowKeys();
  const QScopedValueRollback quiet(ticking_, true);
  if (line > 0) SetSelectedRow(view.Keys().IndexOf(current) + 1); // it may stand elsewhere now
}

void TKeyView::ShowKeys() {
  const QScopedValueRollback quiet(ticking_, true);
  const int field = grid_ ? grid_->View().GetKeyField() : -1;
  keyCol_->Caption = field >= 0 && field < grid_->Table().GetfieldCount() ? grid_->Table().getFieldCaption(field) : "";
  SetRowCount(field < 0 ? 0 : grid_->View().Keys().GetCount() + 1);
  UpdateCols();
}

bool TKeyView::SelectKeyValue(std::string_view value) {
  const int key = grid_ ? grid_->View().Keys().IndexOf(value) : -1;
  if (key >= 0) SelectKey(key + 1);
  return key >= 0;
}

void TKeyView::SelectKey(int line) {
  if (!grid_) return;
  {
    const QScopedValueRollback quiet(ticking_, true);
    SetSelectedRow(line);
  }
  grid_->View().ClearKeyFilters();
  if (line > 0) grid_->View().AddKeyFilter(line - 1);
  ApplyFilters();
}

void TKeyView::ApplyFilters() {
  grid_->View().ApplyFilters();
  Invalidate();
  emit FiltersChanged();
}

bool TKeyView::GetInFilters(int line) const {
  if (!grid_) return false;
  const TRowView &view = grid_->View();
  if (line <= 0) return !HasTickedKey();
  return grid_->View().Filters().Has(view.GetKeyField(), view.GetKeySpec(), grid_->View().Keys().getKeyValue(line - 1));
}

std::string TKeyView::GetCellText(const TCol &col, int row) const {
  if (!grid_) return "";
  const TKeyList &keys = grid_->View().Keys();
  if (&col == countCol_) return NumberText(row ? keys.GetKeyCount(row - 1) : grid_->Table().GetCount());
  return row ? std::string(keys.getKeyValue(row - 1)) : Loc("qsDTL_AllKeys");
}

bool TKeyView::IsChecked(const TCol &, int row) const { return GetInFilters(row); }

void TKeyView::SetChecked(const TCol &, int row, bool checked) {
  if (!grid_) return;
  TRowView &view = grid_->View();
  if (row <= 0) {
    view.ClearKeyFilters();
  } else if (checked) {
    view.AddKeyFilter(row - 1);
  } else {
    if (ClearDisabled && view.Filters().GetCount() == 1) return;
    view.Filters().Remove(view.GetKeyField(), view.GetKeySpec(), view.Keys().getKeyValue(row - 1));
  }
  ApplyFilters();
}

void TKeyView::currentChanged(const QModelIndex &current, const QModelIndex &previous) {
  TCustomGrille::currentChanged(current, previous);
  if (ticking_ || !grid_ || !current.isValid() || current.row() == previous.row()) return;
  QMetaObject::invokeMethod(
      this,
      [this, row = current.row()] {
        if (row == GetSelectedRow()) SelectKey(row);
      },
      Qt::QueuedConnection);
}

void TKeyView::mousePressEvent(QMouseEvent *event) {
  const QScopedValueRollback ticking(ticking_, indexAt(event->pos()).column() == 0);
  TCustomGrille::mousePressEvent(event);
}

void TKeyView::resizeEvent(QResizeEvent *event) {
  TCustomGrille::resizeEvent(event);
  keyCol_->SetWidth(viewport()->width() - countCol_->GetWidth() - GetSystemCol(2).GetWidth());
}
