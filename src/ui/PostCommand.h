// Commands that people choose, one at a time.
#pragma once
#include <functional>
#include <string>

class QObject;

/// Runs once the click or key has come to its end, as PostOnce does. It is dropped when another command of its window is
/// running by then, or when a dialog covers the window, since it was chosen before the person saw that. What an open
/// dialog posts for itself runs.
void PostCommand(QObject *owner, const std::string &name, std::function<void()> work);
/// Asked before each: what it needs may be out of reach. It tells the person why not.
void SetCommandsPossible(std::function<bool()> arePossible);
