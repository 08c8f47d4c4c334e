#include "ui/grids/PropertyEditLink.h"
#include <QAbstractItemView>
#include <QComboBox>
#include <QKeyEvent>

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
  if (object != &view_) return QStyledItemDelegate::eventFilter(object, event);
  if (event->type() != QEvent::KeyPress) return false;
  const int key = static_cast<QKeyEvent *>(event)->key();
  if (key != Qt::Key_F2 && key != Qt::Key_Space) return false;
  EditSelected();
  if (list_) list_->setFocus();
  return true;
}

void TPropertyEditLink::EndEdit() {
  if (!list_) return;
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
    QMetaObject::invokeMethod(const_cast<TPropertyEditLink *>(this), &TPropertyEditLink::EditSelected,
                              Qt::QueuedConnection);
    return nullptr;
  }
  const TCell cell = Prepare(index);
  if (cell.Choices.empty()) return nullptr;
  const auto list = new QComboBox(parent);
  list->setObjectName("Choices");
  list->setMaxVisibleItems(20);
  list->setToolTip(QString::fromStdString(cell.Hint));
  list->setAccessibleName(list->toolTip());
  for (const TChoice &choice : cell.Choices)
    list->addItem(choice.Picture, QString::fromStdString(choice.Text), choice.Id);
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
