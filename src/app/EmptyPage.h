// A page whose tabs hold nothing yet, and say so.
#pragma once
#include "workspace/windows/MainPage.h"
#include <vector>

struct TEmptyTab {
  const char *name, *icon;
};

class TEmptyPage : public TMainPage {
  Q_OBJECT
public:
  TEmptyPage(const char *form, TWorkspace &workspace, const std::vector<TEmptyTab> &tabs);
};
