// Runs work that opens dialogs or takes long from a place that must return at once, such as a call of a web
// page or a click. While work posted under the same name is waiting or running, posting it again does nothing:
// a second click never starts it twice, also when the first one has a dialog open.
#pragma once
#include <QObject>
#include <functional>
#include <string>

/// The work is dropped when `owner` goes before it starts.
void PostOnce(QObject *owner, const std::string &name, std::function<void()> work);

/// Who waits while events go on holds rows and copies, which nobody may change by then: until this goes, posted work stays
/// where it is, but for that of a dialog in front.
struct THeldWork {
  THeldWork();
  ~THeldWork();
  THeldWork(const THeldWork &) = delete;
  THeldWork &operator=(const THeldWork &) = delete;
};
