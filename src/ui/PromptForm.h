// Asks for a line of text.
#pragma once
#include "shared/Ask.h"
#include "ui/BoxForm.h"

// A box with one line of text, whose reject is overridden so that a required answer can't be
// cancelled.
class QLineEdit;

class TPromptForm : public TBoxForm {
  Q_OBJECT
public:
  explicit TPromptForm(const TTextQuestion &question);
  TTextAnswer Run();

protected:
  void reject() override;

private:
  bool mustAnswer_;
  QLineEdit *edit_;
  QCheckBox *noMore_ = nullptr;
};
