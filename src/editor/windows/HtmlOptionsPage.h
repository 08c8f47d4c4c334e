// Options: in which form the editor writes HTML.
#pragma once
#include "ui/dialogs/FormOptionsAffichage.h"
#include <utility>
#include <vector>

class QCheckBox;
class TWorkspace;

class THtmlOptionsPage : public TOptionsPage {
  Q_OBJECT
public:
  explicit THtmlOptionsPage(TWorkspace &workspace);
  void Apply() override;

private:
  QCheckBox *Add(const char *key, bool checked);
  TWorkspace &workspace_;
  std::vector<std::pair<const char *, QCheckBox *>> boxes_; // by their keys in "Options.Ini"
};
