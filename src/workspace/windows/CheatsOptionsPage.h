// Options for developers: other servers than those of the installation. Only who has the file "Cheats.ini" sees them.
#pragma once
#include "ui/dialogs/FormOptionsAffichage.h"

class QCheckBox;
class QLineEdit;
class QPlainTextEdit;
class TWorkspace;

class TCheatsOptionsPage : public TOptionsPage {
  Q_OBJECT
public:
  enum : int { Number = 9 }; // of the page in the options dialog
  explicit TCheatsOptionsPage(TWorkspace &workspace);
  static bool IsWanted(const TWorkspace &workspace);
  void Apply() override;

private:
  TWorkspace &workspace_;
  QCheckBox *activated_;
  QLineEdit *polling_, *send_;
  QPlainTextEdit *addresses_; // "name=address" a line
};
