// The message box: shows a question and takes its answer.
#pragma once
#include "shared/Ask.h"
#include "ui/BoxForm.h"

class TMsgForm : public TBoxForm {
  Q_OBJECT
public:
  explicit TMsgForm(const TQuestion &question);
  TAnswer Run();

private:
  QCheckBox *noMore_ = nullptr;
};
