#include "ui/PageKeys.h"
#include <QAction>
#include <QShortcut>
#include <QWidget>

void SetPageKey(QWidget &page, QAction &action, const QKeySequence &key) {
  page.removeAction(&action);
  action.setShortcut(key);
  action.setShortcutContext(Qt::WidgetShortcut); // shown, never caught
  QObject::connect(new QShortcut(key, &page), &QShortcut::activated, &action, &QAction::trigger);
}
