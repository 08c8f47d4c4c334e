// Options: how campaigns are sent, and the questions that people asked not to see again.
#pragma once
#include "ui/dialogs/FormOptionsAffichage.h"
#include <utility>
#include <vector>

class QCheckBox;
class TWorkspace;
struct TOptions;

class TSendOptionsPage : public TOptionsPage {
  Q_OBJECT
public:
  enum : int { Number = 2 }; // of the page in the options dialog
  explicit TSendOptionsPage(TWorkspace &workspace);
  void Apply() override;

private:
  QCheckBox *Add(const char *name, bool isChecked);
  TWorkspace &workspace_;
  std::vector<std::pair<bool TOptions::*, QCheckBox *>> boxes_;
  QCheckBox *askAgain_ = nullptr;
};
