#include "ui/MsgForm.h"
#include <QCheckBox>

TMsgForm::TMsgForm(const TQuestion &question) : TBoxForm("msgform", question.caption, question.picture) {
  SetText(question.text, question.html);
  if (!question.noMoreText.empty()) noMore_ = AddNoMoreBox(question.noMoreText, question.noMore);
  SetButtons(question.buttons, question.buttonCaptions);
  SetDefault(question.defaultButton, question.destroys);
}

TAnswer TMsgForm::Run() {
  const int button = ShowModal();
  return {.button = button, .closed = WasClosed(), .noMore = noMore_ && noMore_->isChecked()};
}
