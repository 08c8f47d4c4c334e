// Keys that count for one page of a window.
#pragma once
#include <QKeySequence>
#include <QList>

class QAction;
class QWidget;

/// Those of "Redo": people know more than one.
QList<QKeySequence> RedoKeys();

/// Wherever the person is in the window, as long as the page is seen. Menus show the key beside the action. The same key
/// may serve each page: shortcuts of actions can't, since those in the menu bar count on every page and then none runs.
void SetPageKey(QWidget &page, QAction &action, const QKeySequence &key);
