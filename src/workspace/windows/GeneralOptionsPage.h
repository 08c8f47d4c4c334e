// Options: the language of the program, which page comes first, how titles are written, how long tips stay.
#pragma once
#include "ui/FormTexts.h"
#include "ui/dialogs/FormOptionsAffichage.h"

class QCheckBox;
class QComboBox;
class QDoubleSpinBox;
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
  QCheckBox *destFirst_, *shortGreetings_;
  QDoubleSpinBox *hintPause_;
  bool newLanguage_ = false;
};
