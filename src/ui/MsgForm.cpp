/*
 * Fills a box from a question: text, links, the optional check box, buttons, and the default
 * button last. Run shows it and gathers the button, the way it was closed and the state of the
 * check box.
 */
#include "ui/MsgForm.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include <QCheckBox>
#include <QTimer>

TMsgForm::TMsgForm(const TQuestion &question) : TBoxForm("msgform", question.caption, question.picture) {
  SetText(question.text, question.html);
  // Texts name pages of the online service by their keys.
  connect(this, &TBoxForm::LinkClicked, this, [](const QString &anchor) {
    BrowseUrl(anchor.startsWith('~') ? LocUrl(anchor.toStdString()) : anchor.toStdString());
  });
  if (!question.noMoreText.empty()) noMore_ = AddNoMoreBox(question.noMoreText, question.noMore);
  SetButtons(question.buttons, question.buttonCaptions);
  SetDefault(question.defaultButton, question.destroys);
  if (!question.isSettled) return;
  const auto look = new QTimer(this);
  connect(look, &QTimer::timeout, this, [this, isSettled = question.isSettled] {
    // Looks once a second whether the question has settled itself, and then closes the box without
    // a button.
    if (isSettled()) close();
  });
  look->start(1000);
}

TAnswer TMsgForm::Run() {
  const int button = ShowModal();
  return {.button = button, .closed = WasClosed(), .noMore = noMore_ && noMore_->isChecked()};
}
