/*
 * Remembers when the last key and click came, by filtering the events of the whole application.
 * Calling the object tells whether a question may open now; once a modal window has opened
 * unasked, the same filter keeps keys from pressing its buttons.
 */
#include "app/AtRest.h"
#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QKeyEvent>

namespace {

constexpr int Pause = 1500;  // milliseconds
constexpr int Notice = 1000; // until somebody who types has seen a new window

// A timer that never started counts as over, so a fresh program is at rest.
bool IsOver(const QElapsedTimer &timer, int time) { return !timer.isValid() || timer.hasExpired(time); }

bool IsWriting(const QKeyEvent &key) {
  const QString text = key.text();
  return !(key.modifiers() & (Qt::AltModifier | Qt::ControlModifier)) && !text.isEmpty() && text[0].isPrint() &&
         !text[0].isSpace();
}

bool IsEditingCell() {
  QWidget *const focused = QApplication::focusWidget();
  // Begins at the parent, because a focused list isn't itself an editor.
  for (QWidget *widget = focused ? focused->parentWidget() : nullptr; widget; widget = widget->parentWidget())
    if (qobject_cast<QAbstractItemView *>(widget)) return true;
  return false;
}

} // namespace

TAtRest::TAtRest() { qApp->installEventFilter(this); }

bool TAtRest::eventFilter(QObject *object, QEvent *event) {
  switch (event->type()) {
  case QEvent::MouseButtonRelease:
    lastClick_.start();
    surprise_.invalidate();
    break;
  case QEvent::Show:
    if (const auto window = qobject_cast<QWidget *>(object); window && window->isModal()) {
      if (IsOver(lastKey_, Pause) && IsOver(lastClick_, Pause)) surprise_.start();
      else surprise_.invalidate();
    }
    break;
  case QEvent::KeyPress:
    lastKey_.start();
    if (!QApplication::activeModalWidget() || !qobject_cast<QAbstractButton *>(QApplication::focusWidget())) break;
    // Who writes there looks at the paper, not at the screen; who writes into a field of the window has seen it.
    if (!IsWriting(*static_cast<QKeyEvent *>(event)) && IsOver(surprise_, Notice)) break;
    // Starting anew extends the wait: after a letter at 0 ms and a swallowed Space at 400, Enter
    // works only after 1400.
    surprise_.start();
    return true;
  default: break;
  }
  return false;
}

bool TAtRest::operator()() const {
  return !QApplication::activeModalWidget() && !IsEditingCell() && IsOver(lastKey_, Pause);
}
