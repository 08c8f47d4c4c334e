#include "ui/Windows.h"
#include <QApplication>
#include <QWidget>

TWaitCursor::TWaitCursor() { QApplication::setOverrideCursor(Qt::WaitCursor); }
TWaitCursor::~TWaitCursor() { QApplication::restoreOverrideCursor(); }

void EnableChildControls(QWidget &container, bool enabled) {
  for (const auto child : container.findChildren<QWidget *>(QString(), Qt::FindDirectChildrenOnly))
    if (!child->isWindow()) child->setEnabled(enabled);
}
