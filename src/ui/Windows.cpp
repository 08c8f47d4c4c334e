#include "ui/Windows.h"
#include <QApplication>
#include <QWidget>

TWaitCursor::TWaitCursor() { QApplication::setOverrideCursor(Qt::WaitCursor); }
TWaitCursor::~TWaitCursor() { QApplication::restoreOverrideCursor(); }

void EnableChildControls(QWidget &container, bool enabled) {
  for (const auto child : container.findChildren<QWidget *>())
    if (!child->isWindow()) child->setEnabled(enabled);
}
