/*
 * Shows the waiting cursor for the lifetime of an object, stacks widgets in a column, and switches
 * the contents of a container on or off.
 */
#include "ui/Windows.h"
#include <QApplication>
#include <QVBoxLayout>
#include <QWidget>

// Qt stacks override cursors, so these objects may be nested; each takes back its own.
TWaitCursor::TWaitCursor() { QApplication::setOverrideCursor(Qt::WaitCursor); }
TWaitCursor::~TWaitCursor() { QApplication::restoreOverrideCursor(); }

QVBoxLayout *FillColumn(QWidget &page, std::initializer_list<QWidget *> widgets) {
  const auto column = new QVBoxLayout(&page);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  for (QWidget *widget : widgets) column->addWidget(widget);
  column->setStretch(column->count() - 1, 1);
  return column;
}

void EnableChildControls(QWidget &container, bool enabled) {
  // Direct children are enough, since Qt disables what lies inside them. Deeper controls that were
  // switched off themselves stay off when their parent comes on again. Windows that belong to the
  // container are left out.
  for (const auto child : container.findChildren<QWidget *>(QString(), Qt::FindDirectChildrenOnly))
    if (!child->isWindow()) child->setEnabled(enabled);
}
