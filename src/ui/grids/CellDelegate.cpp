#include "ui/grids/CellDelegate.h"
#include "ui/Look.h"
#include "ui/grids/CustomGrille.h"
#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPainter>
#include <QTimer>

namespace {
// What no cell can show is not measured either.
constexpr int LongestDrawnText = 1000;
} // namespace

TCellDelegate::TCellDelegate(TCustomGrille &grid) : QStyledItemDelegate(&grid), grid_(grid) {
  grid.installEventFilter(this);
  grid.viewport()->installEventFilter(this);
}

void TCellDelegate::paint(QPainter *painter, const QStyleOptionViewItem &given, const QModelIndex &index) const {
  const TCol *col = grid_.ColOfSection(index.column());
  if (!col) return;
  QStyleOptionViewItem option = given;
  option.index = index;
  const QStyle &style = *grid_.style();
  style.drawPrimitive(QStyle::PE_PanelItemViewItem, &option, painter, &grid_);
  const bool isCurrent = (option.state & QStyle::State_HasFocus) && grid_.GetSelectMode() == SelectMode::Cell;
  constexpr size_t mostBytes = 4 * LongestDrawnText; // whole characters, and a few more
  QString text =
      grid_.IsCheckCol(*col)
          ? QString()
          : QString::fromStdString(grid_.GetCellText(*col, index.row()).substr(0, mostBytes)).left(LongestDrawnText);
  painter->save();
  painter->setFont(grid_.font());
  const bool isPainted = grid_.OnPaintCell && grid_.OnPaintCell(*painter, text, *col, index.row(), option.rect);
  if (!isPainted && grid_.IsCheckCol(*col)) {
    PaintCheck(*painter, option, *col, grid_.IsChecked(*col, index.row()));
  } else if (!isPainted && !text.isEmpty()) {
    const QRect area = option.rect.adjusted(Space::Near, 0, -Space::Tight, 0);
    const bool isChosen = option.state & QStyle::State_Selected;
    painter->setPen(!grid_.isEnabled() ? Colors().disabledText
                                       : grid_.palette().color(isChosen ? QPalette::HighlightedText : QPalette::Text));
    painter->drawText(area, Qt::AlignVCenter | Qt::TextSingleLine,
                      grid_.fontMetrics().elidedText(text, Qt::ElideRight, area.width()));
  }
  if (grid_.GetOptions() & goLines)
    painter->fillRect(option.rect.x(), option.rect.bottom(), option.rect.width(), 1, Colors().border);
  if (isCurrent) {
    painter->setPen(Colors().accent);
    painter->setBrush(Qt::NoBrush);
    painter->drawRect(option.rect.adjusted(0, 0, -1, -1));
  }
  painter->restore();
}

void TCellDelegate::PaintCheck(QPainter &painter, const QStyleOptionViewItem &option, const TCol &col,
                               bool checked) const {
  const QIcon &image = checked ? col.TrueImage : col.FalseImage;
  if (!col.TrueImage.isNull() || !col.FalseImage.isNull()) {
    const QRect area(0, 0, Size::Icon, Size::Icon);
    image.paint(&painter, area.translated(option.rect.center() - area.center()), Qt::AlignCenter);
    return;
  }
  QStyleOptionViewItem check = option;
  check.rect = QStyle::alignedRect(option.direction, Qt::AlignCenter, QSize(16, 16), option.rect);
  check.state &= ~(QStyle::State_HasFocus | QStyle::State_Selected | QStyle::State_On | QStyle::State_Off);
  check.state |= checked ? QStyle::State_On : QStyle::State_Off;
  check.features |= QStyleOptionViewItem::HasCheckIndicator;
  check.checkState = checked ? Qt::Checked : Qt::Unchecked;
  grid_.style()->drawPrimitive(QStyle::PE_IndicatorItemViewItemCheck, &check, &painter, &grid_);
}

QWidget *TCellDelegate::createEditor(QWidget *parent, const QStyleOptionViewItem &, const QModelIndex &index) const {
  const TCol &col = *grid_.ColOfSection(index.column());
  const QString caption = QString::fromStdString(col.Caption);
  const std::vector<std::string> values = grid_.ValuesOf(col);
  if (values.empty()) {
    auto *line = new QLineEdit(parent);
    line->setFrame(false);
    line->setAccessibleName(caption);
    editor_ = line;
    return line;
  }
  auto *box = new QComboBox(parent); // it proposes: "Dr." and what a list of another language says may be written too
  box->setEditable(true);
  box->setInsertPolicy(QComboBox::NoInsert);
  box->setAccessibleName(caption);
  for (const std::string &value : values) box->addItem(QString::fromStdString(value));
  connect(box, &QComboBox::activated, this, [this, box] {
    auto *self = const_cast<TCellDelegate *>(this);
    emit self->commitData(box);
    emit self->closeEditor(box);
  });
  box->view()->setMinimumWidth(box->sizeHint().width());
  if (byMouse_) QTimer::singleShot(0, box, &QComboBox::showPopup); // it would take the letters of who types
  editor_ = box;
  return box;
}

/// With Tab Qt would go to the box of the next row's mark, where what is typed is lost; with Return it would stay, and what
/// is typed next would replace this value. With an arrow beyond the last row it would go on editing.
bool TCellDelegate::eventFilter(QObject *editor, QEvent *event) {
  if (editor == &grid_ || editor == grid_.viewport()) return LeavesCell(*event);
  const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent *>(event)->key() : 0;
  const bool isArrow = (key == Qt::Key_Up || key == Qt::Key_Down) && qobject_cast<QLineEdit *>(editor);
  if (key == Qt::Key_Return || key == Qt::Key_Enter || isArrow) {
    grid_.EndEdit(true);
    const int next = grid_.GetSelectedRow() + (key == Qt::Key_Up ? -1 : 1);
    if (next >= 0 && next < grid_.GetRowCount()) grid_.SetSelectedRow(next);
    return true;
  }
  if (key != Qt::Key_Tab && key != Qt::Key_Backtab) return QStyledItemDelegate::eventFilter(editor, event);
  grid_.EndEdit(true);
  if (SelectBeside(key == Qt::Key_Tab ? 1 : -1)) grid_.Edit();
  return true;
}

/// As in a spreadsheet: what is typed after a click and the Tab key belongs into the next cell.
bool TCellDelegate::LeavesCell(const QEvent &event) {
  if (event.type() == QEvent::KeyPress) byMouse_ = false;
  if (event.type() == QEvent::MouseButtonPress || event.type() == QEvent::MouseButtonDblClick) byMouse_ = true;
  if (event.type() == QEvent::MouseButtonPress) byTab_ = false;
  if (event.type() == QEvent::FocusIn) {
    const Qt::FocusReason reason = static_cast<const QFocusEvent &>(event).reason();
    if (reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason) byTab_ = true;
  }
  const int key = event.type() == QEvent::KeyPress ? static_cast<const QKeyEvent &>(event).key() : 0;
  if (byTab_ || (key != Qt::Key_Tab && key != Qt::Key_Backtab)) return false;
  const bool isInCells = grid_.GetOptions() & goCellEdit && grid_.GetSelectMode() == SelectMode::Cell;
  return isInCells && SelectBeside(key == Qt::Key_Tab ? 1 : -1);
}

/// The next cell that takes a text, in this row or another.
bool TCellDelegate::SelectBeside(int step) {
  const TCol *col = grid_.GetSelectedCol();
  if (!col) return false;
  const int columns = grid_.GetColCount(), cells = columns * grid_.GetRowCount();
  for (int cell = grid_.GetSelectedRow() * columns + col->Position() + step; cell >= 0 && cell < cells; cell += step) {
    const TCol &next = *grid_.GetCol(cell % columns);
    if (!next.GetVisible() || !grid_.CanChange(next) || grid_.IsCheckCol(next)) continue;
    grid_.selectionModel()->setCurrentIndex(grid_.CellIndex(cell / columns, &next),
                                            QItemSelectionModel::ClearAndSelect);
    return true;
  }
  return false;
}

void TCellDelegate::setEditorData(QWidget *editor, const QModelIndex &index) const {
  const QString text = index.data(Qt::EditRole).toString();
  if (auto *line = qobject_cast<QLineEdit *>(editor)) {
    line->setText(text);
    line->selectAll();
  } else if (auto *box = qobject_cast<QComboBox *>(editor)) {
    if (box->findText(text) < 0) box->insertItem(0, text); // a value from elsewhere isn't lost by looking at the list
    box->setCurrentIndex(box->findText(text));
    box->lineEdit()->selectAll();
  }
}

void TCellDelegate::setModelData(QWidget *editor, QAbstractItemModel *model, const QModelIndex &index) const {
  const auto *line = qobject_cast<QLineEdit *>(editor);
  const auto *box = qobject_cast<QComboBox *>(editor);
  const QString text = line ? line->text() : box ? box->currentText() : QString();
  if (text != index.data(Qt::EditRole).toString()) model->setData(index, text, Qt::EditRole);
}

bool TCellDelegate::editorEvent(QEvent *event, QAbstractItemModel *model, const QStyleOptionViewItem &option,
                                const QModelIndex &index) {
  if (!(index.flags() & Qt::ItemIsUserCheckable)) return QStyledItemDelegate::editorEvent(event, model, option, index);
  const bool isClick = event->type() == QEvent::MouseButtonRelease &&
                       static_cast<QMouseEvent *>(event)->button() == Qt::LeftButton &&
                       option.rect.contains(static_cast<QMouseEvent *>(event)->pos());
  const bool isKey = event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Space;
  if (!isClick && !isKey) return event->type() == QEvent::MouseButtonDblClick;
  const bool isChecked = index.data(Qt::CheckStateRole).toInt() == Qt::Checked;
  return model->setData(index, isChecked ? Qt::Unchecked : Qt::Checked, Qt::CheckStateRole);
}
