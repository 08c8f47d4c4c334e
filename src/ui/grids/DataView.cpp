/*
 * Shows a row table as a grid: columns stand for the table's fields, and the rows are those of the
 * view's order that carry its flag, kept in shown_. Column changes in the table are taken over at
 * once, while row changes only mark the list as stale until Sync calls UpdateRows, which builds it
 * anew and finds the chosen rows again. Sorting rearranges the view's order and then takes the
 * same path. While the grid itself changes columns, changing_ is set, so that the handlers for
 * widths, places and table columns do nothing. The grid starts with a table of its own; Bind
 * replaces it with another view, which must outlive the grid.
 */
#include "ui/grids/DataView.h"
#include "data/ColumnNames.h"
#include "data/Folding.h"
#include "ui/Look.h"
#include <QApplication>
#include <QHeaderView>
#include <QPainter>
#include <QScopeGuard>
#include <QScopedValueRollback>
#include <algorithm>
#include <ranges>
#include <utility>

namespace {

/// Marks a text that was put into a list as it is.
constexpr std::string_view PlainTextMark = "¤NT¤";

// Qt keeps override cursors on a stack, so each one set has to be restored once. Tying the pair to
// a scope keeps that true when sorting ends by an exception.
class TWaitCursor {
public:
  TWaitCursor() { QApplication::setOverrideCursor(Qt::WaitCursor); }
  ~TWaitCursor() { QApplication::restoreOverrideCursor(); }
};

} // namespace

TDataView::TDataView(QWidget *parent)
    : TCustomGrille(parent), ownTable_(std::make_unique<TDataList>()), ownView_(std::make_unique<TRowView>(*ownTable_)),
      view_(ownView_.get()), shown_(std::make_unique<TRowList>(*ownTable_)) {
  takesGaps_ = true;
  Table().AddListener(*this);
  connect(this, &TCustomGrille::Selected, this, [this] { view_->Chosen = GetCurrentRow(); });
  connect(this, &TCustomGrille::ColsChanged, this, [this] {
    if (changing_) return; // columns that are just being made don't know their widths yet
    // Writing widths into the fields must not change whether the table counts as edited, so its
    // state from before is put back below.
    const bool wasDirty = Table().IsDirty();
    for (int i = 0; i < GetColCount(); ++i)
      if (const TCol &col = *GetCol(i); col.Field >= 0 && col.Field < Table().GetfieldCount())
        Table().Fields()[col.Field].Width = col.GetWidth();
    if (!wasDirty) Table().SetDirtyQev(false); // a width alone is no reason to ask for saving
  });
}

TDataView::~TDataView() { Table().RemoveListener(*this); }

// The order matters: the listener leaves the old table while view_ still points to it, and joins
// the new one after the switch. The grid's own view goes before the own table that it was built
// on. From then on an empty ownTable_ tells SetCellText that the rows belong to others.
void TDataView::Bind(TRowView &view) {
  Table().RemoveListener(*this);
  view_ = &view;
  shown_ = std::make_unique<TRowList>(Table());
  Table().AddListener(*this);
  ownView_.reset();
  ownTable_.reset();
  RecreateCols();
  UpdateRows();
}

bool TDataView::LoadFromFile(const std::string &path, const TLoadOptions &options) {
  return Table().LoadFromFile(path, options);
}

void TDataView::Clear() {
  // The open editor is dropped without accepting its text, before the row that it belongs to goes.
  EndEdit(false);
  ClearSortList();
  Table().Clear(true);
}

// Columns

/// Else the header would be measured anew for each column that comes or goes.
static auto Unmeasured(QHeaderView &header) {
  const bool wasHidden = header.isHidden();
  header.hide();
  // The caller has to hold the guard in a variable, as the header returns to its former state when
  // that goes out of scope. A header that was hidden before stays hidden.
  return qScopeGuard([&header, wasHidden] { header.setHidden(wasHidden); });
}

// Calls the base class's DeleteCol and InsertCol by name, because the overrides here would delete
// and insert columns in the table as well.
void TDataView::RecreateCols() {
  const QScopedValueRollback changing(changing_, true);
  // Declared after the rollback and so destroyed before it: the header comes back while changing_
  // is still set, and widths reported at that moment are not written to the fields.
  const auto unmeasured = Unmeasured(*horizontalHeader());
  sortList_.clear();
  while (GetColCount()) TCustomGrille::DeleteCol(*GetCol(GetColCount() - 1));
  for (int field = 0; field < Table().GetfieldCount(); ++field) ShowField(TCustomGrille::InsertCol(-1, field));
  Arrange();
}

/// New columns come to where the person had them. One without a place follows the column before it.
void TDataView::Arrange() {
  // Pairs of place and column. Places 2, -1, 0 for A, B, C become 2, 2, 0, and the stable sort
  // gives C, A, B, so that B stays behind A. When no column has a place, all get -1 and nothing
  // moves.
  std::vector<std::pair<int, TCol *>> order;
  for (int i = 0; i < GetColCount(); ++i) {
    const int place = Table().Fields()[GetCol(i)->Field].Place;
    order.emplace_back(place >= 0 || order.empty() ? place : order.back().first, GetCol(i));
  }
  const auto isBefore = [](const auto &a, const auto &b) { return a.first < b.first; };
  if (std::is_sorted(order.begin(), order.end(), isBefore)) return;
  std::stable_sort(order.begin(), order.end(), isBefore);
  // Positions below i are settled already, so each column can only move forward to i and leaves
  // those before it alone.
  for (size_t i = 0; i < order.size(); ++i)
    if (order[i].second->Position() != int(i)) MoveCol(*order[i].second, int(i));
}

/// The place is kept with the list; the second page that shows it follows.
void TDataView::ColMoved() {
  // Only a view that shows rows by the Shown flag writes places; moving columns in a view with
  // another flag leaves the table as it is.
  if (changing_ || view_->Shown != RowFlag::Shown) return;
  for (int i = 0; i < GetColCount(); ++i)
    if (const int field = GetCol(i)->Field; field >= 0 && field < Table().GetfieldCount())
      Table().Fields()[field].Place = i;
  Table().SetDirty(true);
}

void TDataView::UnderlineFault(QPainter &painter, const std::string &value, const QRect &area) const {
  // The line is as long as the text, but ends with the cell when the text is wider than that.
  const int width =
      std::min(fontMetrics().horizontalAdvance(QString::fromStdString(value)), area.width() - Space::Near);
  painter.fillRect(area.x() + Space::Near, area.center().y() + fontMetrics().height() / 2, width, 2, Colors().danger);
}

void TDataView::ShowField(TCol &col) {
  const TFieldDef &field = Table().Fields()[col.Field];
  col.Caption = field.GetCaption();
  col.Kind = field.Type == FieldType::Bool   ? CellKind::Check
             : field.Type == FieldType::Date ? CellKind::Date
                                             : CellKind::Text;
  col.SetWidth(field.Width);
}

/// Others changed the table's columns: those that are still there stay as the person has arranged them.
void TDataView::ColumnsChanged(const std::vector<int> &origins) {
  // The grid's own inserts and deletes have their columns in order already; taking them over again
  // here would do the work twice.
  if (changing_) return;
  const QScopedValueRollback changing(changing_, true);
  const auto unmeasured = Unmeasured(*horizontalHeader());
  // origins has one entry for each field as it is now: the field's former number, or a negative
  // one for a new field. With {0, -1, 1} the column of field 1 becomes field 2, and a new column
  // for field 1 is put before it.
  const auto isGone = [&](int col) { return std::ranges::find(origins, GetCol(col)->Field) == origins.end(); };
  if (std::ranges::all_of(std::views::iota(0, GetColCount()),
                          isGone)) // else screen readers are told of cells that have gone
    selectionModel()->clearSelection();
  // Runs backwards, since deleting a column shifts the positions of those after it.
  for (int i = GetColCount() - 1; i >= 0; --i) {
    TCol &col = *GetCol(i);
    const auto now = std::find(origins.begin(), origins.end(), col.Field);
    if (now != origins.end()) {
      col.Field = static_cast<int>(now - origins.begin());
      continue;
    }
    // The sort list holds plain pointers, so the column has to leave it before it is deleted.
    std::erase(sortList_, &col);
    TCustomGrille::DeleteCol(col);
  }
  // No column survived, so this is a different table: new columns are appended and then arranged
  // by their stored places, as in RecreateCols.
  const bool isOther = GetColCount() == 0;
  for (size_t field = 0; field < origins.size(); ++field)
    if (origins[field] < 0) {
      const TCol *next = isOther ? nullptr : getColByField(static_cast<int>(field) + 1); // others after it are new too
      ShowField(TCustomGrille::InsertCol(next ? next->Position() : -1, static_cast<int>(field)));
    }
  if (isOther) Arrange();
}

TCol &TDataView::AddCol(const std::string &caption) {
  TCol &col = InsertCol(-1);
  if (!caption.empty()) Table().Fields()[col.Field].FName = col.Caption = caption;
  return col;
}

TCol &TDataView::InsertCol(int position, int field) {
  QScopedValueRollback changing(changing_, true);
  // Without a field the table gets a new column first. changing_ is set by now, so ColumnsChanged
  // doesn't add a second grid column for it.
  if (field < 0) field = Table().InsertColumn(-1, FieldType::Str, ContentKind::None, GetNewColCaption(Table()));
  TCol &col = TCustomGrille::InsertCol(position, field);
  ShowField(col);
  // Cleared by hand because ColMoved does nothing while it is set. A column whose position equals
  // its field number stands where the table has it, and no places need to be stored.
  changing_ = false;
  if (col.Position() != field) ColMoved();
  return col;
}

void TDataView::DeleteCol(TCol &col) {
  const QScopedValueRollback changing(changing_, true);
  // Read before the column is deleted; it is still needed to renumber the others and to delete the
  // field in the table.
  const int field = col.Field;
  std::erase(sortList_, &col);
  TCustomGrille::DeleteCol(col);
  // Fields after the deleted one move down by one: after deleting field 2, the column of field 5
  // shows field 4.
  for (int i = 0; i < GetColCount(); ++i)
    if (GetCol(i)->Field > field) --GetCol(i)->Field;
  Table().DeleteColumn(field);
}

TCol *TDataView::getColByCaption(std::string_view caption) const {
  for (int i = 0; i < GetColCount(); ++i)
    if (SameCaption(GetCol(i)->Caption, caption)) return GetCol(i);
  return nullptr;
}

TCol *TDataView::getColByField(int field) const {
  for (int i = 0; i < GetColCount(); ++i)
    if (GetCol(i)->Field == field) return GetCol(i);
  return nullptr;
}

TCol *TDataView::EmailCol() const {
  const int field = Table().GetFieldByContent(ContentKind::Email);
  return field < 0 ? nullptr : getColByField(field);
}

// Rows

/// Rows may come one by one, a million times: they are taken over once, when somebody asks or looks.
void TDataView::RowsChanged() {
  stale_ = true;
  // Further changes find the call queued and return, so a million inserted rows cost one update. A
  // hidden grid stays stale until it is shown or asked.
  if (std::exchange(queued_, true)) return;
  QMetaObject::invokeMethod(
      this,
      [this] {
        queued_ = false;
        if (isVisible()) Sync();
      },
      Qt::QueuedConnection);
}

void TDataView::showEvent(QShowEvent *event) {
  // Comes before the base class's handling, because the queued call skips a grid that isn't
  // visible.
  Sync();
  TCustomGrille::showEvent(event);
}

void TDataView::Sync() const {
  // Under an open editor the rows stay where they are: its text belongs to the one that it was opened on.
  if (IsBehind()) const_cast<TDataView *>(this)->UpdateRows();
}

// Takes the rows over and keeps the choice on the same rows, not on the same positions. What was
// chosen is therefore remembered as rows before the list is built anew, and looked up in it
// afterwards.
void TDataView::UpdateRows() {
  // Cleared first, as the getters below call Sync, which would otherwise lead back into this
  // method.
  stale_ = false; // what follows still sees the rows as they were
  const TRow current = GetCurrentRow();
  const int row = GetSelectedRow();
  std::vector<std::pair<TRow, TRow>> ends; // of what is chosen
  for (const auto [first, last] : ChosenSpans()) ends.emplace_back(GetRow(first), GetRow(last));
  const SelectMode mode = GetSelectMode();
  shown_->AssignFlagged(view_->Order(), view_->Shown);
  SetRowCount(shown_->GetCount());
  Invalidate();
  // Whose row was deleted chose a row: a cell there would be emptied by the next press of the same key.
  const auto choose = [&](int index) {
    mode == SelectMode::Rows &&GetRowCount() ? SelectRows(std::max(index, 0), std::max(index, 0))
                                             : SetSelectedRow(index);
  };
  if (!current) {
    // There was a position but no row to follow, so the choice stays at that position or goes to
    // the last row. In an empty list this gives -1, which chooses nothing.
    if (row >= 0) choose(std::min(row, GetRowCount() - 1));
    return;
  }
  const int now = getRowIndex(current);
  if (now == row && mode != SelectMode::Rows) return;
  std::vector<TRowSpan> chosen = ChosenSpans();
  // The stretches are kept only if each still begins and ends with the same rows at the same
  // distance. Rows 3 to 5 become 4 to 6 when one is inserted above; when row 4 is deleted the
  // length no longer fits, and just the current row is chosen.
  bool isWhole = mode == SelectMode::Rows && now >= 0 && chosen.size() == ends.size();
  for (size_t i = 0; isWhole && i < chosen.size(); ++i) {
    const int length = chosen[i].Last - chosen[i].First;
    chosen[i] = {getRowIndex(ends[i].first), getRowIndex(ends[i].second)};
    isWhole = chosen[i].First >= 0 && chosen[i].Last - chosen[i].First == length;
  }
  // Sorting the table can swap whole stretches, while ChosenSpans promises them in their order.
  std::ranges::sort(chosen, {}, &TRowSpan::First);
  if (isWhole) ChooseSpans(std::move(chosen), now);
  else if (mode != SelectMode::Column) choose(now >= 0 ? now : std::min(row, GetRowCount() - 1));
}

void TDataView::GoToFirstMarked() {
  for (int row = 0; row < GetRowCount(); ++row)
    if (GetRow(row).GetFlag(RowFlag::Marked)) return SetSelectedRow(row);
}

std::vector<TRow> TDataView::SelectedRows() const {
  std::vector<TRow> rows;
  for (const int place : ChosenRows()) rows.push_back(GetRow(place));
  return rows;
}

void TDataView::refreshRow(const TRow &row) {
  if (row) Invalidate(); // the cells in view are drawn anew, whatever their number
}

TRow TDataView::InsertRow(int index) {
  // The index counts shown rows, which may be filtered and sorted, so it is translated by way of
  // the row into the table's own index.
  const TRow before = index < 0 ? TRow() : GetRow(index);
  return Table().InsertLine(before ? Table().IndexOf(before) : -1, "");
}

void TDataView::DeleteRow(int index) {
  const TRow row = GetRow(index);
  if (!row) return;
  row.SetFlag(RowFlag::ToDelete, true);
  Table().Rows().PackToDelete();
}

// Sorting

void TDataView::Sort(const std::function<void(TRowList &)> &sort) {
  const TWaitCursor wait;
  // The typed text is accepted before the rows move, and outside the state set below, so that it
  // isn't taken for a part of the sorting.
  EndEdit(true);
  Table().SetState(1); // who sorts has changed nothing
  // Only the view's order is sorted here; UpdateRows then derives the shown rows from it and lets
  // the choice follow its rows.
  sort(view_->Order());
  Table().ClearState(1);
  UpdateRows();
  horizontalHeader()->viewport()->update();
  if (GetSelectedRow() >= 0) scrollTo(currentIndex());
  emit Sorted();
}

void TDataView::Sort(std::vector<TSortKey> keys) {
  for (TSortKey &key : keys) key.Mark = view_->Marked;
  Sort([&](TRowList &rows) { rows.Sort(keys); });
}

void TDataView::DoColSort(TCol &col, CompareType type) {
  SetSortCol(&col);
  Sort({{col.Field, type, col.Descending}});
}

void TDataView::DoMultiColSort(const std::vector<TCol *> &cols) {
  std::vector<TSortKey> keys;
  // The order of the columns is that of the keys: the first decides, later ones come in where
  // those before are equal.
  for (const TCol *col : cols) keys.push_back({col->Field, CompareType::ByType, col->Descending});
  if (!keys.empty()) Sort(keys);
}

void TDataView::SetSortCol(TCol *col) {
  for (TCol *sorted : sortList_)
    if (sorted != col) {
      sorted->Arrow = SortImage::None;
      sorted->Sort = SortKind::None;
    }
  sortList_.clear();
  if (col) AddColToSortList(*col);
  horizontalHeader()->viewport()->update();
}

void TDataView::AddColToSortList(TCol &col) {
  if (!IsColSorted(col)) sortList_.push_back(&col);
  col.Sort = SortKind::Value;
  col.Arrow = col.Descending ? SortImage::Descending : SortImage::Ascending;
}

bool TDataView::IsColSorted(const TCol &col) const {
  return std::find(sortList_.begin(), sortList_.end(), &col) != sortList_.end();
}

void TDataView::SortByHeader(TCol &col, bool add) {
  // A first click sorts ascending, the next one descending, then ascending again. This must be
  // worked out before DoColSort, which puts the column into the list.
  col.Descending = IsColSorted(col) && !col.Descending;
  if (!add) return DoColSort(col);
  AddColToSortList(col);
  DoMultiColSort(sortList_);
}

void TDataView::DoColAction(ColAction action, TCol &col) {
  if (action == FitWidth) return FitCol(col);
  // Neither chance nor frequency follows the values of a column, so no header keeps its arrow, and
  // the next click on one starts ascending.
  SetSortCol(nullptr);
  Sort([&](TRowList &rows) { action == SortByChance ? rows.SortByChance() : rows.SortByFrequency(col.Field); });
}

int TDataView::FullSearch(const TSearchOptions &options) {
  const bool selects = options.Action == SearchAction::Select;
  // Selecting looks through the shown rows only, other actions through all rows of the table. For
  // selecting, the result is a position counted from 1, with 0 for nothing found.
  const int found = ::FullSearch(*view_, selects ? *shown_ : Table().Rows(), options, GetSelectedRow());
  if (!selects) emit RowStateChanged();
  else if (found) SetSelectedRow(found - 1);
  return found;
}

// Cells

std::string TDataView::GetCellText(const TCol &col, int row) const {
  // The handler takes precedence over the table. Without it the mark at the start of a text is
  // left out, as it is not meant for display.
  if (OnGetStringCell) return OnGetStringCell(col, row);
  std::string_view text = GetRow(row).GetField(col.Field);
  if (text.starts_with(PlainTextMark)) text.remove_prefix(PlainTextMark.size());
  return std::string(text);
}

void TDataView::SetCellText(const TCol &col, int row, const std::string &text) {
  if (OnSetStringCell) OnSetStringCell(col, row, text);
  else if (ownTable_) // rows of others follow rules that this grid doesn't know
    GetRow(row).SetField(col.Field, text);
}

bool TDataView::IsChecked(const TCol &col, int row) const {
  return col.Field == TCol::MarkField ? view_->IsMarked(GetRow(row)) : TCustomGrille::IsChecked(col, row);
}

void TDataView::SetChecked(const TCol &col, int row, bool checked) {
  if (col.Field != TCol::MarkField) return TCustomGrille::SetChecked(col, row, checked);
  view_->Mark(GetRow(row), checked);
  emit RowStateChanged();
}

std::vector<std::string> TDataView::ValuesOf(const TCol &col) const {
  if (col.Field < 0 || col.Field >= Table().GetfieldCount()) return {};
  // A field without a list of its own ends the loop at once and stays free text. Otherwise values
  // found in the first rows of the table, shown or not, are added once each.
  std::vector<std::string> values = Table().Fields()[col.Field].ValueList;
  constexpr int rows = 500; // which tell what the list calls people
  for (int row = 0; !values.empty() && row < std::min(rows, Table().GetCount()); ++row)
    if (const std::string_view value = Table().Get(row).GetField(col.Field);
        !value.empty() && std::ranges::find(values, value) == values.end())
      values.emplace_back(value);
  return values;
}

void TDataView::ToggleMarks() {
  // The first chosen row decides for all: if it is marked, all lose their marks, else all get one,
  // so a mixed choice becomes uniform.
  const bool mark = !view_->IsMarked(GetRow(GetFirstRow()));
  Table().BeginUpdate();
  for (const TRow &row : SelectedRows()) view_->Mark(row, mark);
  Table().EndUpdate();
  emit RowStateChanged();
}

/// Of the longest values: measuring each of a million texts would take seconds.
int TDataView::ContentWidth(const TCol &col) const {
  constexpr size_t enough = 50;
  std::vector<std::pair<size_t, int>> longest; // a heap with the shortest first
  for (int row = 0; row < GetRowCount(); ++row) {
    const size_t length = CharacterCount(GetRow(row).GetField(col.Field));
    // With 50 texts kept and 12 characters as the shortest, another of 12 is skipped, while one of
    // 13 takes its place. The heap has the shortest in front, so one comparison is enough.
    if (longest.size() == enough && length <= longest.front().first) continue;
    if (longest.size() == enough) {
      std::pop_heap(longest.begin(), longest.end(), std::greater());
      longest.pop_back();
    }
    longest.emplace_back(length, row);
    std::push_heap(longest.begin(), longest.end(), std::greater());
  }
  int width = 0;
  for (const auto &[length, row] : longest)
    width = std::max(width, fontMetrics().horizontalAdvance(QString::fromStdString(GetCellText(col, row)).left(200)));
  return width;
}
