// The pages of the main window.
#pragma once
#include "workspace/windows/MainPage.h"
#include <functional>
#include <vector>

struct TPageEntry {
  const char *name;   // by which other windows ask for it
  const char *button; // component name of its button at the left
  const char *icon;   // picture of the program's family
  std::function<TMainPage *(TWorkspace &)> make;
};

/// In the order of the buttons; the first two change places by an option.
const std::vector<TPageEntry> &Pages();
