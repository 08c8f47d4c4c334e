/*
 * Lays a combo box over one column of an item view and reports the choice through a callback
 * instead of writing to the model. A click or key leads to EditSelected, which has the view edit
 * the cell of the current row, and the view calls createEditor, which asks Prepare for the
 * choices. The choice returns as commitData, on which the view calls setModelData and so Chosen.
 * Prepare must be set before an editor opens.
 */
#include "ui/grids/PropertyEditLink.h"
#include "ui/RichText.h"
#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <algorithm>

TPropertyEditLink::TPropertyEditLink(QAbstractItemView &view, int column)
    : QStyledItemDelegate(&view), view_(view), column_(column) {
  view.setItemDelegate(this);
  view.installEventFilter(this);
  connect(&view, &QAbstractItemView::clicked, this, [this] {
    if (!list_) EditSelected();
  });
}

/// From whichever column: the others only tell what the choice is for.
bool TPropertyEditLink::eventFilter(QObject *object, QEvent *event) {
  // The view makes its delegate an event filter of each editor, so the events of the combo box
  // arrive here too.
  if (object == list_ && BelongsToView(*event)) return true;
  if (object != &view_) return QStyledItemDelegate::eventFilter(object, event);
  if (event->type() != QEvent::KeyPress) return false;
  const int key = static_cast<QKeyEvent *>(event)->key();
  if (key != Qt::Key_F2 && key != Qt::Key_Space) return false;
  EditSelected();
  // Still null when the cell has no choices; the key counts as used all the same.
  if (!list_) return true;
  list_->setFocus();
  list_->showPopup();
  return true;
}

/// While the choices are folded up, keys and the wheel go through the rows: else who looks at them would change them.
bool TPropertyEditLink::BelongsToView(QEvent &event) {
  if ((event.type() != QEvent::Wheel && event.type() != QEvent::KeyPress) || list_->view()->isVisible()) return false;
  if (event.type() == QEvent::Wheel) {
    event.ignore(); // the view gets it
    return true;
  }
  const auto &key = static_cast<const QKeyEvent &>(event);
  constexpr int keys[] = {Qt::Key_Up,   Qt::Key_Down, Qt::Key_PageUp, Qt::Key_PageDown,
                          Qt::Key_Home, Qt::Key_End,  Qt::Key_Tab,    Qt::Key_Backtab};
  // Keys with Alt stay with the combo box, as Alt+Down unfolds it.
  if (key.modifiers() & Qt::AltModifier || std::ranges::find(keys, key.key()) == std::end(keys)) return false;
  EndEdit();
  view_.setFocus();
  QApplication::sendEvent(&view_, &event);
  return true;
}

void TPropertyEditLink::EndEdit() {
  if (!list_) return;
  // Must come before closeEditor, while the view still knows the editor. It is sent for an
  // unchanged choice too, so Chosen may get the number that was already chosen.
  emit commitData(list_);
  emit closeEditor(list_);
}

void TPropertyEditLink::EditSelected() {
  EndEdit();
  const QModelIndex cell = view_.currentIndex().siblingAtColumn(column_);
  if (cell.isValid()) view_.edit(cell);
}

QWidget *TPropertyEditLink::createEditor(QWidget *parent, const QStyleOptionViewItem &,
                                         const QModelIndex &index) const {
  if (index.column() != column_) { // the keyboard came to another cell of the row
    // Queued, since the view is still busy opening this editor.
    QMetaObject::invokeMethod(const_cast<TPropertyEditLink *>(this), &TPropertyEditLink::EditSelected,
                              Qt::QueuedConnection);
    return nullptr;
  }
  const TCell cell = Prepare(index);
  if (cell.Choices.empty()) return nullptr;
  const auto list = new QComboBox(parent);
  list->setObjectName("Choices");
  list->setMaxVisibleItems(20);
  const QString hint = QString::fromStdString(cell.Hint); // may hold names of columns that somebody else has chosen
  if (!hint.isEmpty()) list->setToolTip(PlainTip(hint));
  list->setAccessibleName(hint);
  for (const TChoice &choice : cell.Choices)
    list->addItem(choice.Picture, QString::fromStdString(choice.Text), choice.Id);
  // A number that isn't among the choices gives -1: the combo box stays blank, and setModelData
  // then reports nothing.
  list->setCurrentIndex(list->findData(cell.Chosen));
  connect(list, &QComboBox::activated, this,
          [this, list] { emit const_cast<TPropertyEditLink *>(this)->commitData(list); });
  return list_ = list;
}

void TPropertyEditLink::setModelData(QWidget *editor, QAbstractItemModel *, const QModelIndex &index) const {
  const QVariant chosen = qobject_cast<QComboBox *>(editor)->currentData();
  if (chosen.isValid() && Chosen) Chosen(index, chosen.toInt());
}

void TPropertyEditLink::updateEditorGeometry(QWidget *editor, const QStyleOptionViewItem &option,
                                             const QModelIndex &) const {
  editor->setGeometry(option.rect);
}
