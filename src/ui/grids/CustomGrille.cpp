#include "ui/grids/CustomGrille.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "ui/EditText.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/PostOnce.h"
#include "ui/grids/CellDelegate.h"
#include "ui/grids/GridHeader.h"
#include "ui/grids/GridModel.h"
#include "ui/grids/RowHeader.h"
#include <QGuiApplication>
#include <QHeaderView>
#include <QInputMethodEvent>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QPainter>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <algorithm>
#include <initializer_list>
#include <utility>

namespace {
constexpr unsigned DefaultOptions =
    goMultiSelect | goCellSelect | goColMove | goColSize | goSort | goMultiSort | goLines;
constexpr int MarkWidth = 30;
} // namespace

TCustomGrille::TCustomGrille(QWidget *parent)
    : QTableView(parent), model_(new TGridModel(*this)), markCol_(*this, TCol::MarkField),
      indexCol_(*this, TCol::IndexField) {
  markCol_.Kind = CellKind::Check;
  markCol_.Movable = markCol_.Sizable = false;
  markCol_.width_ = MarkWidth;
  auto *header = new TGridHeader(*this);
  setHorizontalHeader(header);
  setModel(model_);
  setItemDelegate(new TCellDelegate(*this));
  // Qt would choose whole columns while a header is clicked or dragged.
  disconnect(header, &QHeaderView::sectionPressed, this, nullptr);
  disconnect(header, &QHeaderView::sectionEntered, this, nullptr);
  connect(header, &QHeaderView::sectionResized, this,
          [this](int section, int, int width) { HeaderResized(section, width); });
  connect(header, &QHeaderView::sectionMoved, this, &TCustomGrille::HeaderMoved);
  connect(header, &QHeaderView::sectionClicked, this, &TCustomGrille::HeaderPressed);
  connect(header, &QHeaderView::sectionDoubleClicked, this, &TCustomGrille::HeaderDoubleClicked);
  connect(header, &QHeaderView::sectionHandleDoubleClicked, this, &TCustomGrille::HeaderDoubleClicked);

  setVerticalHeader(new TRowHeader(this));
  disconnect(verticalHeader(), &QHeaderView::sectionPressed, this, nullptr);
  disconnect(verticalHeader(), &QHeaderView::sectionEntered, this, nullptr);
  connect(verticalHeader(), &QHeaderView::sectionPressed, this, &TCustomGrille::RowHeaderPressed);
  connect(verticalHeader(), &QHeaderView::sectionEntered, this, [this](int row) {
    if (anchorRow_ >= 0 && (options_ & goMultiSelect)) SelectRows(std::min(anchorRow_, row), std::max(anchorRow_, row));
  });
  SetRowHeight(28);
  setShowGrid(false); // the cells draw their lines
  setWordWrap(false);
  setTabKeyNavigation(false); // the tab key leaves the grid
  setHorizontalScrollMode(ScrollPerPixel);
  setMouseTracking(true);
  SetOptions(DefaultOptions);
}

TCustomGrille::~TCustomGrille() = default;

void TCustomGrille::SetPopup(QMenu &popup) {
  for (QAbstractScrollArea *const place : std::initializer_list<QAbstractScrollArea *>{this, horizontalHeader()}) {
    place->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(place, &QWidget::customContextMenuRequested, &popup,
            [&popup, place](const QPoint &at) { popup.popup(place->viewport()->mapToGlobal(at)); });
  }
}

void TCustomGrille::SetOptions(unsigned options) {
  options_ = options;
  setSelectionBehavior(options & goCellSelect ? QAbstractItemView::SelectItems : QAbstractItemView::SelectRows);
  setSelectionMode(options & goMultiSelect ? ContiguousSelection : SingleSelection);
  setEditTriggers(options & goCellEdit ? DoubleClicked | EditKeyPressed | AnyKeyPressed : NoEditTriggers);
  horizontalHeader()->setSectionsMovable(options & goColMove);
  verticalHeader()->setVisible(options & goIndex);
  markCol_.visible_ = options & goTag;
  UpdateCols();
}

// Columns

TCol &TCustomGrille::AddCol(const std::string &caption) {
  TCol &col = InsertCol(-1);
  col.Caption = caption;
  return col;
}

TCol &TCustomGrille::InsertCol(int position, int field) {
  const int count = GetColCount();
  model_->InsertSection(count + FirstColSection, [&] { cols_.push_back(std::make_unique<TCol>(*this, field)); });
  TCol &col = *cols_.back();
  ShowCol(col);
  if (position >= 0 && position < count) MoveCol(col, position);
  emit ColsChanged();
  return col;
}

TCol *TCustomGrille::GetCol(int position) const {
  return position < 0 || position >= GetColCount()
             ? nullptr
             : ColOfSection(horizontalHeader()->logicalIndex(position + FirstColSection));
}

int TCustomGrille::GetVisibleCount() const {
  return static_cast<int>(std::count_if(cols_.begin(), cols_.end(), [](const auto &col) { return col->visible_; }));
}

int TCustomGrille::FirstVisible() const {
  for (int position = 0; position < GetColCount(); ++position)
    if (GetCol(position)->visible_) return position;
  return -1;
}

TCol &TCustomGrille::GetSystemCol(int kind) { return kind == 1 ? indexCol_ : markCol_; }

void TCustomGrille::MoveCol(TCol &col, int position) {
  const int target = std::clamp(position, 0, GetColCount() - 1) + FirstColSection;
  horizontalHeader()->moveSection(horizontalHeader()->visualIndex(SectionOf(col)), target);
}

void TCustomGrille::DeleteCol(TCol &col) {
  const int section = SectionOf(col);
  if (section < FirstColSection) return;
  if (chosenCol_ == &col) {
    chosenCol_ = nullptr;
    mode_ = SelectMode::Cell;
  }
  model_->RemoveSection(section, [&] { cols_.erase(cols_.begin() + (section - FirstColSection)); });
  emit ColsChanged();
}

void TCustomGrille::UpdateCols() {
  ShowCol(markCol_);
  for (const auto &col : cols_) ShowCol(*col);
  horizontalHeader()->viewport()->update();
  Invalidate();
}

void TCustomGrille::ShowCol(TCol &col) {
  if (&col == &indexCol_) return verticalHeader()->setVisible(col.visible_);
  const int section = SectionOf(col);
  if (section < 0) return;
  QHeaderView &header = *horizontalHeader();
  const int width = col.width_; // showing a hidden section gives it a width from before
  header.setSectionResizeMode(section,
                              col.Sizable && (options_ & goColSize) ? QHeaderView::Interactive : QHeaderView::Fixed);
  header.setSectionHidden(section, !col.visible_);
  col.width_ = width;
  if (col.visible_) header.resizeSection(section, width);
}

void TCustomGrille::AdjustLeftCol(const TCol &col) {
  const QModelIndex index = CellIndex(std::max(0, rowAt(0)), &col);
  if (index.isValid()) scrollTo(index);
}

void TCustomGrille::FitCol(TCol &col) {
  const int arrow = 24;
  const int caption = horizontalHeader()->fontMetrics().horizontalAdvance(QString::fromStdString(col.Caption)) + arrow;
  if (col.Sizable) col.SetWidth(std::max(caption, ContentWidth(col)) + Space::Group);
}

int TCustomGrille::ContentWidth(const TCol &col) const {
  int width = 0;
  for (int row = 0; row < std::min(GetRowCount(), 1000); ++row)
    width = std::max(width, fontMetrics().horizontalAdvance(QString::fromStdString(GetCellText(col, row))));
  return width;
}

TCol *TCustomGrille::ColOfSection(int section) const {
  if (section < FirstColSection) return section == 0 ? const_cast<TCol *>(&markCol_) : nullptr;
  const auto index = static_cast<size_t>(section - FirstColSection);
  return index < cols_.size() ? cols_[index].get() : nullptr;
}

int TCustomGrille::SectionOf(const TCol &col) const {
  if (&col == &markCol_) return 0;
  // From the end, where new ones come.
  const auto found = std::find_if(cols_.rbegin(), cols_.rend(), [&](const auto &own) { return own.get() == &col; });
  return found == cols_.rend() ? -1 : static_cast<int>(cols_.rend() - found) - 1 + FirstColSection;
}

int TCustomGrille::PositionOf(const TCol &col) const {
  const int section = SectionOf(col);
  return section < FirstColSection ? -1 : horizontalHeader()->visualIndex(section) - FirstColSection;
}

bool TCustomGrille::CanChange(const TCol &col) const {
  if (&col == &markCol_) return true;
  return (options_ & goCellEdit) && !col.ReadOnly;
}

// The header

void TCustomGrille::HeaderResized(int section, int width) {
  TCol *col = ColOfSection(section);
  if (!col || !width || width == col->width_) return; // 0 is a hidden one
  col->width_ = std::clamp(width, col->minWidth_, std::max(col->minWidth_, col->maxWidth_));
  if (col->width_ != width) horizontalHeader()->resizeSection(section, col->width_);
  emit ColsChanged();
}

void TCustomGrille::HeaderMoved() {
  QHeaderView &header = *horizontalHeader();
  if (header.visualIndex(0) != 0) return header.moveSection(header.visualIndex(0), 0); // the marks stay at the left
  ColMoved();
  emit ColsChanged();
}

void TCustomGrille::HeaderPressed(int section) {
  TCol *col = ColOfSection(section);
  if (!col) return;
  const auto &header = static_cast<const TGridHeader &>(*horizontalHeader());
  const Qt::KeyboardModifiers keys = header.Keys();
  const bool isMenu = QGuiApplication::mouseButtons() & Qt::RightButton;
  const bool isAllowed = !isMenu && (options_ & goSort) && col->IsSortable() && (!sortKey_ || col != &markCol_);
  const bool sorts = isAllowed && (!sortKey_ || (keys & sortKey_));
  const bool adds =
      isAllowed && (options_ & goMultiSort) && (keys & (sortKey_ ? Qt::ControlModifier : Qt::ShiftModifier));
  EndEdit(true);
  if (sorts || adds) SortByHeader(*col, adds);
  else if (col != &markCol_ && (options_ & goCellSelect)) SelectCol(PositionOf(*col));
  if (!isMenu) emit HeaderClicked(col, keys, false);
}

void TCustomGrille::HeaderDoubleClicked(int section) {
  TCol *col = ColOfSection(section);
  if (!col || col == &markCol_) return;
  FitCol(*col);
  emit HeaderClicked(col, static_cast<const TGridHeader &>(*horizontalHeader()).Keys(), true);
}

void TCustomGrille::RowHeaderPressed(int row) {
  const Qt::KeyboardModifiers keys = QGuiApplication::keyboardModifiers();
  if ((keys & Qt::ControlModifier) && takesGaps_ && (options_ & goMultiSelect)) return ToggleRow(row);
  const bool extends = (keys & Qt::ShiftModifier) && (options_ & goMultiSelect) && anchorRow_ >= 0;
  if (!extends) anchorRow_ = row;
  const int anchor = anchorRow_;
  if (!extends) selectionModel()->setCurrentIndex(CellIndex(row, GetSelectedCol()), QItemSelectionModel::NoUpdate);
  anchorRow_ = anchor;
  SelectRows(std::min(anchor, row), std::max(anchor, row));
}

// Rows

void TCustomGrille::SetRowCount(int count) {
  model_->SetRows(count);
  if (!chosen_.empty() && chosen_.back().Last >= count)
    SetSelectedRow(std::min(std::max(GetSelectedRow(), chosen_.front().First), count - 1));
  const int digits = QString::fromStdString(NumberText(count)).size() + 1;
  verticalHeader()->setFixedWidth(verticalHeader()->fontMetrics().horizontalAdvance('0') * std::max(digits, 3) +
                                  Space::Group);
}

int TCustomGrille::GetRowCount() const {
  Sync();
  return model_->rowCount();
}

void TCustomGrille::SetRowHeight(int height) {
  verticalHeader()->setMinimumSectionSize(std::min(height, 16));
  verticalHeader()->setDefaultSectionSize(height);
}

QModelIndex TCustomGrille::CellIndex(int row, const TCol *col) const {
  const int visible = FirstVisible();
  if (!col || !col->visible_) col = visible < 0 ? &markCol_ : GetCol(visible);
  return model_->index(row, SectionOf(*col));
}

// What is chosen

SelectMode TCustomGrille::GetSelectMode() const { return state() == EditingState ? SelectMode::Editing : mode_; }

void TCustomGrille::SetSelectMode(SelectMode mode) {
  if (mode == SelectMode::Editing) return Edit();
  const int row = GetSelectedRow();
  if (mode == SelectMode::Rows) SelectRows(row, row);
  else if (mode == SelectMode::Column && GetSelectedCol()) SelectCol(PositionOf(*GetSelectedCol()));
  else SetSelectedRow(row);
}

int TCustomGrille::GetSelectedRow() const {
  Sync();
  return currentIndex().row();
}

void TCustomGrille::SetSelectedRow(int row) {
  row = std::min(row, GetRowCount() - 1);
  if (row < 0) {
    selectionModel()->clear();
    chosen_.clear();
    return;
  }
  const auto whole = options_ & goCellSelect ? QItemSelectionModel::NoUpdate : QItemSelectionModel::Rows;
  selectionModel()->setCurrentIndex(CellIndex(row, GetSelectedCol()), QItemSelectionModel::ClearAndSelect | whole);
}

TCol *TCustomGrille::GetSelectedCol() const {
  if (chosenCol_) return chosenCol_; // also when there are no rows
  TCol *col = currentIndex().isValid() ? ColOfSection(currentIndex().column()) : nullptr;
  return col == &markCol_ ? nullptr : col;
}

void TCustomGrille::SetSelectedCol(const TCol &col) {
  const int row = std::max(0, GetSelectedRow());
  if (row < GetRowCount()) selectionModel()->setCurrentIndex(CellIndex(row, &col), QItemSelectionModel::ClearAndSelect);
}

void TCustomGrille::SetSelectedColInPlace(const TCol &col) {
  setAutoScroll(false);
  SetSelectedCol(col);
  setAutoScroll(true);
}

void TCustomGrille::SelectCol(int position) {
  TCol *col = GetCol(position);
  if (!col) return;
  choosing_ = true;
  chosenCol_ = col;
  mode_ = SelectMode::Column;
  chosen_.clear();
  if (const int rows = GetRowCount()) {
    const int section = SectionOf(*col), row = std::max({0, GetSelectedRow(), rowAt(0)});
    selectionModel()->setCurrentIndex(model_->index(row, section), QItemSelectionModel::NoUpdate);
    selectionModel()->select({model_->index(0, section), model_->index(rows - 1, section)},
                             QItemSelectionModel::ClearAndSelect);
  }
  choosing_ = false;
  horizontalHeader()->viewport()->update();
  TellSelected();
}

void TCustomGrille::SelectRows(int first, int last) {
  first = std::max(first, 0);
  last = std::min(last, GetRowCount() - 1);
  if (first > last) return;
  const int current = GetSelectedRow();
  ChooseSpans({{first, last}}, current >= first && current <= last ? current : first);
}

void TCustomGrille::ChooseSpans(std::vector<TRowSpan> spans, int current) {
  choosing_ = true;
  chosenCol_ = nullptr;
  mode_ = SelectMode::Rows;
  chosen_ = std::move(spans);
  if (current != GetSelectedRow())
    selectionModel()->setCurrentIndex(CellIndex(current, GetSelectedCol()), QItemSelectionModel::NoUpdate);
  QItemSelection rows;
  for (const auto [first, last] : chosen_)
    rows.select(model_->index(first, 0), model_->index(last, model_->columnCount() - 1));
  selectionModel()->select(rows, QItemSelectionModel::ClearAndSelect);
  choosing_ = false;
  horizontalHeader()->viewport()->update();
  TellSelected();
}

/// One more row, or one less; the last one stays.
void TCustomGrille::ToggleRow(int row) {
  const bool wasChosen = IsSelected(row);
  std::vector<TRowSpan> spans;
  for (const auto [first, last] : chosen_) {
    if (const int end = std::min(last, wasChosen ? row - 1 : last); first <= end) spans.push_back({first, end});
    if (wasChosen && last > row) spans.push_back({std::max(first, row + 1), last});
  }
  if (!wasChosen || spans.empty())
    spans.insert(std::ranges::upper_bound(spans, row, {}, &TRowSpan::First), TRowSpan(row, row));
  const int current = wasChosen ? spans.front().First : row;
  ChooseSpans(std::move(spans), current);
  anchorRow_ = row;
}

bool TCustomGrille::IsSelected(int row) const {
  Sync();
  return std::ranges::any_of(chosen_, [row](const TRowSpan &span) { return row >= span.First && row <= span.Last; });
}

std::vector<int> TCustomGrille::ChosenRows() const {
  Sync();
  std::vector<int> rows;
  for (const auto [first, last] : chosen_)
    for (int row = first; row <= last; ++row) rows.push_back(row);
  return rows;
}

/// Qt lays out new rows later, and would scroll no further than to the last one of before.
void TCustomGrille::scrollTo(const QModelIndex &index, ScrollHint hint) {
  executeDelayedItemsLayout();
  QTableView::scrollTo(index, hint);
}

/// Qt asks for the cells of a rectangle, drawn with the mouse or by moving with Shift. Cells of several rows become whole rows.
void TCustomGrille::setSelection(const QRect &rect, QItemSelectionModel::SelectionFlags command) {
  if (command == QItemSelectionModel::NoUpdate || toggling_) return; // a menu is wanted for what is chosen
  const auto rowOf = [this](int y) {
    const int row = verticalHeader()->logicalIndexAt(y);
    return row >= 0 ? row : y < 0 ? 0 : GetRowCount() - 1;
  };
  const bool extends = byKeys_ && anchorRow_ >= 0; // Qt begins at the last cell that was clicked
  const int from = extends ? anchorRow_ : rowOf(rect.top()), to = extends ? currentIndex().row() : rowOf(rect.bottom());
  if ((options_ & goMultiSelect) && from != to && !(command & QItemSelectionModel::Deselect))
    return SelectRows(std::min(from, to), std::max(from, to));
  const auto whole = options_ & goCellSelect ? QItemSelectionModel::NoUpdate : QItemSelectionModel::Rows;
  selectionModel()->select(currentIndex(), QItemSelectionModel::ClearAndSelect | whole);
}

void TCustomGrille::selectionChanged(const QItemSelection &selected, const QItemSelection &deselected) {
  QTableView::selectionChanged(selected, deselected);
  if (choosing_) return;
  const QItemSelection chosen = selectionModel()->selection();
  const bool wasColumn = std::exchange(chosenCol_, nullptr);
  mode_ = options_ & goCellSelect ? SelectMode::Cell : SelectMode::Rows;
  chosen_.clear();
  if (!chosen.isEmpty()) chosen_.push_back({chosen.first().top(), chosen.first().bottom()});
  anchorRow_ = chosen_.empty() ? -1 : chosen_.front().First;
  if (wasColumn) horizontalHeader()->viewport()->update();
  TellSelected();
}

void TCustomGrille::currentChanged(const QModelIndex &current, const QModelIndex &previous) {
  QTableView::currentChanged(current, previous);
  TellSelected();
}

void TCustomGrille::TellSelected() {
  if (std::exchange(told_, true)) return;
  QMetaObject::invokeMethod(
      this,
      [this] {
        told_ = false;
        emit Selected();
      },
      Qt::QueuedConnection);
}

// Editing

void TCustomGrille::Edit() {
  if (currentIndex().isValid()) QTableView::edit(currentIndex());
}

void TCustomGrille::EndEdit(bool accept) {
  QWidget *editor = static_cast<const TCellDelegate &>(*itemDelegate()).Editor();
  if (!editor || state() != EditingState) return;
  if (accept) commitData(editor);
  closeEditor(editor, QAbstractItemDelegate::NoHint);
}

bool TCustomGrille::edit(const QModelIndex &index, EditTrigger trigger, QEvent *event) {
  // With rows or a column chosen, nobody sees which cell a letter would go to.
  if (trigger == AnyKeyPressed && mode_ != SelectMode::Cell) return false;
  const bool begins =
      (trigger == AllEditTriggers || (trigger & editTriggers())) && (index.flags() & Qt::ItemIsEditable);
  if (begins && state() != EditingState) {
    const TCol &col = *ColOfSection(index.column());
    if (GetCellText(col, index.row()).size() > LongestEditedText) {
      PostOnce(this, "long", [] { ModalMessage(Loc("qsTextTooLongToEdit"), "", Picture::Information); });
      return false;
    }
    if (OnBeginEdit && !OnBeginEdit(col)) return false;
  }
  return QTableView::edit(index, trigger, event);
}

void TCustomGrille::BeginUpdate() {
  if (!updating_++) setUpdatesEnabled(false);
}

void TCustomGrille::EndUpdate() {
  if (updating_ && !--updating_) setUpdatesEnabled(true);
}

std::string TCustomGrille::GetCellText(const TCol &col, int row) const {
  return OnGetStringCell ? OnGetStringCell(col, row) : "";
}

void TCustomGrille::SetCellText(const TCol &col, int row, const std::string &text) {
  if (OnSetStringCell) OnSetStringCell(col, row, text);
}

bool TCustomGrille::IsChecked(const TCol &col, int row) const {
  const std::string text = GetCellText(col, row);
  return text == "1" || text == "True" || text == "Oui";
}

void TCustomGrille::SetChecked(const TCol &col, int row, bool checked) { SetCellText(col, row, checked ? "True" : ""); }

void TCustomGrille::paintEvent(QPaintEvent *event) {
  Sync(); // not while the cells are drawn
  QTableView::paintEvent(event);
  if (GetRowCount() > 0 || emptyText_.isEmpty()) return;
  QPainter painter(viewport());
  painter.setPen(Colors().mutedText);
  painter.drawText(viewport()->rect().adjusted(Space::Page, Space::Page, -Space::Page, -Space::Page),
                   Qt::AlignHCenter | Qt::AlignVCenter | Qt::TextWordWrap, emptyText_);
}

void TCustomGrille::SetEmptyText(const std::string &text) {
  emptyText_ = QString::fromStdString(text);
  viewport()->update();
}

// Mouse and keys

void TCustomGrille::keyPressEvent(QKeyEvent *event) {
  if (OnKeyDown && state() != EditingState && OnKeyDown(*event)) return;
  const Qt::KeyboardModifiers keys = event->modifiers();
  const bool isSpace = event->key() == Qt::Key_Space && GetSelectedRow() >= 0;
  if (isSpace && keys == Qt::ShiftModifier) return SetSelectMode(SelectMode::Rows);
  if (isSpace && keys == Qt::ControlModifier) return SetSelectMode(SelectMode::Column);
  if (isSpace && (options_ & goTag) && mode_ == SelectMode::Rows) return ToggleMarks();
  if (event->key() == Qt::Key_Return && chosenCol_ && (options_ & goSort) && chosenCol_->IsSortable())
    return SortByHeader(*chosenCol_, keys & Qt::ShiftModifier);
  if (event->matches(QKeySequence::SelectAll)) {
    if (options_ & goMultiSelect) SelectAll();
    return;
  }
  const QScopedValueRollback byKeys(byKeys_, true);
  QTableView::keyPressEvent(event);
}

/// With several cells chosen no edit begins. The rest of the word would go into the cell that its first letter found.
void TCustomGrille::keyboardSearch(const QString &search) {
  if (!(options_ & goCellEdit)) QTableView::keyboardSearch(search);
}

/// A letter of two keys ("^" and "e") begins an edit as any other does; the table view itself would drop it.
void TCustomGrille::inputMethodEvent(QInputMethodEvent *event) {
  const bool begins = state() != EditingState && event->preeditString().isEmpty() && !event->commitString().isEmpty();
  if (!begins || !edit(currentIndex(), AnyKeyPressed, nullptr)) return QTableView::inputMethodEvent(event);
  QWidget *editor = static_cast<const TCellDelegate &>(*itemDelegate()).Editor();
  if (auto *line = qobject_cast<QLineEdit *>(editor)) line->setText(event->commitString());
}

void TCustomGrille::mousePressEvent(QMouseEvent *event) {
  const bool isToggle = event->button() == Qt::LeftButton && event->modifiers() == Qt::ControlModifier;
  const QModelIndex index = indexAt(event->pos());
  toggling_ = isToggle && takesGaps_ && (options_ & goMultiSelect) && index.isValid() &&
              ColOfSection(index.column()) != &markCol_;
  QTableView::mousePressEvent(event);
  if (toggling_) ToggleRow(index.row());
}

void TCustomGrille::mouseMoveEvent(QMouseEvent *event) {
  QTableView::mouseMoveEvent(event);
  const QModelIndex index = indexAt(event->pos());
  emit MouseOverCell(index.isValid() ? ColOfSection(index.column()) : nullptr, index.row());
}

void TCustomGrille::mouseReleaseEvent(QMouseEvent *event) {
  QTableView::mouseReleaseEvent(event);
  toggling_ = false;
  const QModelIndex index = indexAt(event->pos());
  if (event->button() == Qt::LeftButton && index.isValid())
    emit CellClicked(ColOfSection(index.column()), index.row(), event->modifiers(), false);
}

void TCustomGrille::mouseDoubleClickEvent(QMouseEvent *event) {
  QTableView::mouseDoubleClickEvent(event);
  const QModelIndex index = indexAt(event->pos());
  if (event->button() == Qt::LeftButton && index.isValid())
    emit CellClicked(ColOfSection(index.column()), index.row(), event->modifiers(), true);
}
