#include "ui/Messages.h"
#include "shared/Loc.h"
#include "ui/ChoiceForm.h"
#include "ui/CredentialsForm.h"
#include "ui/DateTimeForm.h"
#include "ui/FontForm.h"
#include "ui/MsgForm.h"
#include "ui/PromptForm.h"

namespace {
std::string refusedCharacter;
}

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

void HtmlErrorMessage(const std::string &html, int picture) {
  TMsgForm({.text = html, .caption = Loc("qsError"), .picture = picture, .html = true}).Run();
}

int NoMoreMessage(bool &dontAskAgain, const std::string &text, const std::string &caption,
                  const std::string &boxCaption, int defaultButton, int buttons) {
  const auto answer = TMsgForm({.text = text,
                                .caption = caption,
                                .buttons = buttons,
                                .picture = Picture::Question,
                                .defaultButton = defaultButton,
                                .noMoreText = boxCaption})
                          .Run();
  dontAskAgain = answer.noMore;
  return answer.button;
}

int HtmlNoMoreMessage(bool &dontAskAgain, const std::string &html, const std::string &caption,
                      const std::string &boxCaption, const std::string &buttonCaptions, int buttons,
                      int defaultButton) {
  const auto answer = TMsgForm({.text = html,
                                .caption = caption,
                                .buttons = buttons,
                                .picture = Picture::Question,
                                .buttonCaptions = buttonCaptions,
                                .defaultButton = defaultButton,
                                .html = true,
                                .noMoreText = boxCaption,
                                .noMore = dontAskAgain})
                          .Run();
  dontAskAgain = answer.noMore;
  return answer.button;
}

int ModalEdit(const std::string &prompt, std::string &value, const std::string &caption, int picture, int flags) {
  const auto answer = TPromptForm({.text = prompt,
                                   .value = value,
                                   .caption = caption,
                                   .picture = picture,
                                   .masked = (flags & EditFlags::Masked) != 0},
                                  refusedCharacter)
                          .Run();
  if (!answer.confirmed) return Modal::Cancel;
  value = answer.value;
  return Modal::Ok;
}

void SetRefusedCharacter(const std::string &character) { refusedCharacter = character; }

int NoMoreModalEdit(const std::string &prompt, const std::string &boxCaption, std::string &text, bool &checked,
                    const std::string &caption, int flags, int picture) {
  const auto answer = TPromptForm({.text = prompt,
                                   .value = text,
                                   .caption = caption,
                                   .picture = picture,
                                   .masked = (flags & EditFlags::Masked) != 0,
                                   .noMoreText = boxCaption},
                                  refusedCharacter)
                          .Run();
  text = answer.value;
  checked = answer.noMore;
  return answer.confirmed ? Modal::Ok : Modal::Cancel;
}

int ModalRadio(const std::string &caption, const std::string &message, const std::vector<std::string> &choices,
               int buttons, int picture, int chosen) {
  return TChoiceForm({.text = message, .choices = choices, .caption = caption, .picture = picture, .chosen = chosen},
                     buttons)
      .Run()
      .value_or(-1);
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

bool AskUserForCredentials(std::string &userName, std::string &password, bool clear) {
  if (clear) userName.clear(), password.clear();
  return TCredentialsForm(userName, password).Run(userName, password);
}

bool SelectFontDialog(TFontChoice &font) { return TFontForm(font).Run(font); }
