#include "ui/PageKeys.h"
#include <QAction>
#include <QEvent>
#include <QList>
#include <QShortcut>
#include <QWidget>

namespace {

/// While the menu bar has the keyboard, after a look into a menu, Qt finds the key at the action as well, and runs neither.
class TShownKey : public QObject {
public:
  using QObject::QObject;
  bool eventFilter(QObject *action, QEvent *event) override {
    if (event->type() != QEvent::Shortcut) return false;
    static_cast<QAction *>(action)->trigger();
    return true;
  }
};

} // namespace

QList<QKeySequence> RedoKeys() {
  QList<QKeySequence> keys = QKeySequence::keyBindings(QKeySequence::Redo);
  for (const QKeySequence &key : {QKeySequence(Qt::CTRL | Qt::SHIFT | Qt::Key_Z), QKeySequence(Qt::CTRL | Qt::Key_Y)})
    if (!keys.contains(key)) keys.append(key);
  return keys;
}

void SetPageKey(QWidget &page, QAction &action, const QKeySequence &key) {
  page.removeAction(&action);
  action.setShortcut(key);
  action.setShortcutContext(Qt::WidgetShortcut); // shown, not caught
  action.installEventFilter(new TShownKey(&action));
  const bool isRedo = key == QKeySequence(QKeySequence::Redo);
  for (const QKeySequence &each : isRedo ? RedoKeys() : QList<QKeySequence>{key}) {
    const auto shortcut = new QShortcut(each, &page);
    for (const auto pressed : {&QShortcut::activated, &QShortcut::activatedAmbiguously})
      QObject::connect(shortcut, pressed, &action, &QAction::trigger);
  }
}
