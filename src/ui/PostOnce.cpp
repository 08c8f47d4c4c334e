/*
 * Runs work from the event loop, after the caller has returned, and lets each pair of owner and
 * name be pending only once. While a THeldWork lives, work whose turn comes is put aside, unless
 * its owner belongs to the modal dialog in front. The last holder to go posts it all again.
 */
#include "ui/PostOnce.h"
#include "base/Errors.h"
#include "ui/Messages.h"
#include <QApplication>
#include <QPointer>
#include <QTimer>
#include <QWidget>
#include <memory>
#include <set>
#include <utility>
#include <vector>

namespace {
using TPostedWork = std::pair<const QObject *, std::string>;
std::set<TPostedWork> postedWork;
int holders = 0;
std::vector<std::pair<QPointer<QObject>, std::function<void()>>> heldWork;

bool IsInFront(const QObject *owner) {
  const QObject *const dialog = QApplication::activeModalWidget();
  while (owner && owner != dialog) owner = owner->parent();
  // Without a modal dialog the climb ends at null, so nothing is in front and all work is held.
  return owner;
}

void Post(QObject *owner, std::function<void()> work) {
  QTimer::singleShot(0, owner, [owner, work = std::move(work)] {
    if (holders && !IsInFront(owner)) heldWork.emplace_back(owner, work);
    else work();
  });
}
} // namespace

THeldWork::THeldWork() { ++holders; }

THeldWork::~THeldWork() {
  if (--holders) return;
  // The list is emptied first and the work goes through the timer again, so a new holder can hold
  // it once more. Work whose owner has gone is left out.
  for (auto &[owner, work] : std::exchange(heldWork, {}))
    if (owner) Post(owner, std::move(work));
}

void PostOnce(QObject *owner, const std::string &name, std::function<void()> work) {
  const TPostedWork key(owner, name);
  if (!postedWork.insert(key).second) return;
  // Erased when the timer drops the work, whether it ran, failed or lost its owner.
  const std::shared_ptr<void> entry(nullptr, [key](void *) { postedWork.erase(key); });
  // The captured entry keeps the name taken for as long as the work exists, also while it is held
  // or its error message is open.
  Post(owner, [entry, work = std::move(work)] {
    try {
      work();
    } catch (const EAbort &) {
    } catch (const std::exception &error) {
      ErrorMessage(error.what());
    }
  });
}
