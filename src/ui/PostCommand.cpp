/*
 * Posts a command through PostOnce and decides only when its turn comes whether it may still run.
 * It is dropped if a modal dialog covers its window or that window is busy; then the program's own
 * condition is asked. A window counts as busy until the command returns.
 */
#include "ui/PostCommand.h"
#include "ui/PostOnce.h"
#include <QApplication>
#include <QWidget>
#include <memory>
#include <set>
#include <utility>

namespace {

std::multiset<const QWidget *> busyWindows; // with a command that runs
std::function<bool()> areCommandsPossible;

/// A menu belongs to the window that it opens over.
const QWidget *WindowOf(const QObject *object) {
  while (object && !object->isWidgetType()) object = object->parent();
  auto window = static_cast<const QWidget *>(object);
  // Climbs from a child widget to its window, and from a popup on to the window beneath; a dialog
  // is where it stops.
  while (window && window->parentWidget() && (!window->isWindow() || window->windowType() == Qt::Popup))
    window = window->parentWidget();
  return window;
}

bool IsCovered(const QWidget *window) {
  const QWidget *dialog = QApplication::activeModalWidget();
  // A window is free if it is the dialog itself or descends from it. With a dialog open, an owner
  // without a window counts as covered.
  for (; dialog && window; window = window->parentWidget())
    if (window == dialog) return false;
  return dialog;
}

} // namespace

void PostCommand(QObject *owner, const std::string &name, std::function<void()> work) {
  PostOnce(owner, name, [owner, work = std::move(work)] {
    const QWidget *window = WindowOf(owner);
    if (IsCovered(window) || busyWindows.contains(window)) return;
    const auto busy = busyWindows.insert(window);
    // Removes exactly this entry when the command ends, also by an exception.
    const std::shared_ptr<void> end(nullptr, [busy](void *) { busyWindows.erase(busy); });
    if (!areCommandsPossible || areCommandsPossible()) work();
  });
}

void SetCommandsPossible(std::function<bool()> arePossible) { areCommandsPossible = std::move(arePossible); }
