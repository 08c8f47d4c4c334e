#include "ui/PostOnce.h"
#include "base/Errors.h"
#include "ui/Messages.h"
#include <QApplication>
#include <QTimer>
#include <QWidget>
#include <memory>
#include <set>

namespace {

using TPostedWork = std::pair<const QObject *, std::string>;
std::set<TPostedWork> postedWork;
std::multiset<const QWidget *> busyWindows; // with a command that runs

/// A menu belongs to the window that it opens over.
const QWidget *WindowOf(const QObject *object) {
  while (object && !object->isWidgetType()) object = object->parent();
  auto window = static_cast<const QWidget *>(object);
  while (window && window->parentWidget() && (!window->isWindow() || window->windowType() == Qt::Popup))
    window = window->parentWidget();
  return window;
}

bool IsCovered(const QWidget *window) {
  const QWidget *dialog = QApplication::activeModalWidget();
  for (; dialog && window; window = window->parentWidget())
    if (window == dialog) return false;
  return dialog;
}

} // namespace

void PostOnce(QObject *owner, const std::string &name, std::function<void()> work) {
  const TPostedWork key(owner, name);
  if (!postedWork.insert(key).second) return;
  // Erased when the timer drops the work, whether it ran, failed or lost its owner.
  const std::shared_ptr<void> entry(nullptr, [key](void *) { postedWork.erase(key); });
  QTimer::singleShot(0, owner, [entry, work = std::move(work)] {
    try {
      work();
    } catch (const EAbort &) {
    } catch (const std::exception &error) {
      ErrorMessage(error.what());
    }
  });
}

void PostCommand(QObject *owner, const std::string &name, std::function<void()> work) {
  PostOnce(owner, name, [owner, work = std::move(work)] {
    const QWidget *window = WindowOf(owner);
    if (IsCovered(window) || busyWindows.contains(window)) return;
    const auto busy = busyWindows.insert(window);
    const std::shared_ptr<void> end(nullptr, [busy](void *) { busyWindows.erase(busy); });
    work();
  });
}
