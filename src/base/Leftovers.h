// What programs leave behind that were killed in the middle of a save. Such files and folders lie beside what they were to
// replace, under a name of NewFileBeside.
#pragma once
#include <string>

/// False for other names, and while somebody may still be writing there. A program on another computer that shares the
/// folder can't be asked: it gets a day.
bool IsLeftBehind(const std::string &path);
