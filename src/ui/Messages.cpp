#include "ui/Messages.h"
#include "shared/Loc.h"
#include "ui/ChoiceForm.h"
#include "ui/DateTimeForm.h"
#include "ui/FontForm.h"
#include "ui/MsgForm.h"
#include "ui/PromptForm.h"

int ModalMessage(const std::string &text, const std::string &caption, int buttons, const std::string &buttonCaptions,
                 bool centred, int picture, int defaultButton, bool *closed) {
  TMsgForm box({.text = text,
                .caption = caption,
                .buttons = buttons,
                .picture = picture,
                .buttonCaptions = buttonCaptions,
                .defaultButton = defaultButton});
  if (centred) box.CenterOnScreen();
  const auto answer = box.Run();
  if (closed) *closed = answer.closed;
  return answer.button;
}

void ErrorMessage(const std::string &text, int picture) {
  ModalMessage(text, Loc("qsError"), Buttons::Ok, "", false, picture);
}

int HtmlModalMessage(const std::string &html, const std::string &caption, int buttons, const TLinkCallback &onLink,
                     const std::string &buttonCaptions, int defaultButton, bool *closed) {
  TMsgForm box({.text = html,
                .caption = caption,
                .buttons = buttons,
                .buttonCaptions = buttonCaptions,
                .defaultButton = defaultButton,
                .html = true});
  if (onLink) QObject::connect(&box, &TBoxForm::LinkClicked, [&](const QString &link) { onLink(link.toStdString()); });
  const auto answer = box.Run();
  if (closed) *closed = answer.closed;
  return answer.button;
}

int ModalEdit(const std::string &prompt, std::string &value, const std::string &caption, int picture, int flags) {
  const auto answer = TPromptForm({.text = prompt,
                                   .value = value,
                                   .caption = caption,
                                   .picture = picture,
                                   .masked = (flags & EditFlags::Masked) != 0})
                          .Run();
  if (!answer.confirmed) return Modal::Cancel;
  value = answer.value;
  return Modal::Ok;
}

int ModalRadioCombo(const std::string &caption, const std::string &text, const std::vector<std::string> &choices,
                    const std::vector<std::string> &items, int picture) {
  TChoiceForm box({.text = text, .choices = choices, .caption = caption, .picture = picture}, Buttons::OkCancel, items);
  const auto chosen = box.Run();
  if (chosen != 0) return chosen.value_or(-1);
  return box.ChosenItem() < 0 ? 0 : -1000 - box.ChosenItem();
}

bool AskUserForDateTime(QDateTime &when, bool notBeforeToday, int days, const std::string &help) {
  return TDateTimeForm(notBeforeToday, days, help).Run(when);
}

bool SelectFontDialog(TFontChoice &font) { return TFontForm(font).Run(font); }
