/*
 * Adds a line for typing to the common box and returns its text together with whether it was
 * confirmed. When an answer is a must, there is only the OK button and reject does nothing, so the
 * box can't be left by cancelling.
 */
#include "ui/PromptForm.h"
#include <QCheckBox>
#include <QLineEdit>
#include <QVBoxLayout>

TPromptForm::TPromptForm(const TTextQuestion &question)
    : TBoxForm("PromptForm", question.caption, question.picture), mustAnswer_(question.mustAnswer),
      edit_(new QLineEdit) {
  SetText(question.text);
  edit_->setObjectName("Edit");
  edit_->setText(QString::fromStdString(question.value));
  edit_->setAccessibleName(QString::fromStdString(question.text));
  if (question.masked) edit_->setEchoMode(QLineEdit::Password);
  Content()->addWidget(edit_);
  if (!question.noMoreText.empty()) noMore_ = AddNoMoreBox(question.noMoreText, question.noMore);
  SetButtons(mustAnswer_ ? Buttons::Ok : Buttons::OkCancel, question.buttonCaptions);
  SetDefault(Modal::Ok);
  edit_->setFocus();
  // The given value is selected, so that typing replaces it.
  edit_->selectAll();
}

void TPromptForm::reject() {
  if (!mustAnswer_) TBoxForm::reject();
}

TTextAnswer TPromptForm::Run() {
  const bool confirmed = ShowModal() == Modal::Ok;
  // The text comes back even when not confirmed; callers must look at `confirmed` first, as
  // ModalEdit does.
  return {.confirmed = confirmed, .value = edit_->text().toStdString(), .noMore = noMore_ && noMore_->isChecked()};
}
