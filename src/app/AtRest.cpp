#include "app/AtRest.h"
#include <QAbstractItemView>
#include <QApplication>
#include <QEvent>

namespace {

constexpr int Pause = 1500; // milliseconds

bool IsEditingCell() {
  QWidget *const focused = QApplication::focusWidget();
  for (QWidget *widget = focused ? focused->parentWidget() : nullptr; widget; widget = widget->parentWidget())
    if (qobject_cast<QAbstractItemView *>(widget)) return true;
  return false;
}

} // namespace

TAtRest::TAtRest() { qApp->installEventFilter(this); }

bool TAtRest::eventFilter(QObject *, QEvent *event) {
  if (event->type() == QEvent::KeyPress) lastKey_.start();
  return false;
}

bool TAtRest::operator()() const {
  return !QApplication::activeModalWidget() && !IsEditingCell() && (!lastKey_.isValid() || lastKey_.hasExpired(Pause));
}
