// Runs work that opens dialogs or takes long from a place that must return at once, such as a call of a web
// page or a click. While work posted under the same name is waiting or running, posting it again does nothing:
// a second click never starts it twice, also when the first one has a dialog open.
#pragma once
#include <QObject>
#include <functional>
#include <string>

/// The work is dropped when `owner` goes before it starts.
void PostOnce(QObject *owner, const std::string &name, std::function<void()> work);
