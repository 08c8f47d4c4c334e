// Options: what each start of the program fetches and tidies up, and the copies of the lists.
#pragma once
#include "ui/dialogs/FormOptionsAffichage.h"
#include <utility>
#include <vector>

class QCheckBox;
class QComboBox;
class QVBoxLayout;
class TNumberEdit;
class TWorkspace;
struct TOptions;

class TStartOptionsPage : public TOptionsPage {
  Q_OBJECT
public:
  enum : int { Number = 1 }; // of the page in the options dialog
  explicit TStartOptionsPage(TWorkspace &workspace);
  void Apply() override;

private:
  void AddHeading(const char *name);
  QCheckBox *AddBox(const char *name, bool isChecked, const std::vector<QWidget *> &beside = {});
  void AddChoice(const char *name, QComboBox &choices, int count, int chosen);
  void AddFetching();
  void AddArchiving();
  void AddBackups();
  TWorkspace &workspace_;
  QVBoxLayout *column_;
  std::vector<std::pair<bool TOptions::*, QCheckBox *>> boxes_;
  QCheckBox *archives_ = nullptr;
  TNumberEdit *campaigns_, *backups_;
  QComboBox *period_, *action_;
};
