// Options: in which form the editor writes HTML.
#pragma once
#include "ui/dialogs/FormOptionsAffichage.h"
#include <utility>
#include <vector>

// Pairs check boxes with members of TOptions for the options page.
class QCheckBox;
class TWorkspace;
struct TOptions;

class THtmlOptionsPage : public TOptionsPage {
  Q_OBJECT
public:
  explicit THtmlOptionsPage(TWorkspace &workspace);
  void Apply() override;

private:
  QCheckBox *Add(const char *name, bool TOptions::*option);
  TWorkspace &workspace_;
  // Raw pointers: the boxes belong to the page's layout and go with the page.
  std::vector<std::pair<bool TOptions::*, QCheckBox *>> boxes_;
};
