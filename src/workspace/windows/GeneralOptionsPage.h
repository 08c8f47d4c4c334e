// Options: the language of the program, and which page comes first.
#pragma once
#include "ui/FormTexts.h"
#include "ui/dialogs/FormOptionsAffichage.h"

class QCheckBox;
class QComboBox;
class TWorkspace;

class TGeneralOptionsPage : public TOptionsPage {
  Q_OBJECT
public:
  explicit TGeneralOptionsPage(TWorkspace &workspace);
  void Apply() override;
  bool HasNewLanguage() const override { return newLanguage_; }

private:
  TWorkspace &workspace_;
  QComboBox *language_;
  QCheckBox *destFirst_;
  bool newLanguage_ = false;
};
