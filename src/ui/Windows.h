// Small services around windows and their controls.
#pragma once
#include <QCursor>
#include <QString>

class QAction;
class QKeyEvent;
class QToolBar;
class QWidget;

/// Centres the window over the given one, else over the window in use, else on its screen.
void CenterWindow(QWidget &window, const QWidget *over = nullptr);
/// The waiting cursor over all windows while it exists.
class TWaitCursor {
public:
  TWaitCursor();
  ~TWaitCursor();
  TWaitCursor(const TWaitCursor &) = delete;
  TWaitCursor &operator=(const TWaitCursor &) = delete;
};
/// Every control inside, at any depth; the container itself stays as it is.
void EnableChildControls(QWidget &container, bool enabled);
/// The item with this component name; none without one.
QAction *GetBarItem(const QToolBar &bar, const QString &name);
/// Names a panel made from a template, and each component inside with the panel's name before its own.
void NameClone(QWidget &panel, const QString &name);

/// The keys of a search bar: Ctrl+F shows it; while it is visible F3 goes to the next place, Shift+F3 to the
/// one before. True when the key was used.
bool SeekKeyDown(const QKeyEvent &key, bool barVisible, QAction &show, QAction &previous, QAction &next);
/// Whether an action of a search bar can be used.
bool SeekActionUpdateByName(const QString &action, const QString &searched, bool canSearch);
