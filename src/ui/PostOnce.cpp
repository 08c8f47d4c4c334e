#include "ui/PostOnce.h"
#include "base/Errors.h"
#include "ui/Messages.h"
#include <QTimer>
#include <memory>
#include <set>

namespace {
using TPostedWork = std::pair<const QObject *, std::string>;
std::set<TPostedWork> postedWork;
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
