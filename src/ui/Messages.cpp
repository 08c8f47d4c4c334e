/*
 * Each function here builds one form, runs it until the person answers and turns the answer into a
 * plain return value. The forms live only for the call, so what is needed from them is read before
 * the function returns. Callers are held up until then.
 */
#include "ui/Messages.h"
#include "shared/Loc.h"
#include "ui/ChoiceForm.h"
#include "ui/DateTimeForm.h"
#include "ui/FontForm.h"
#include "ui/MsgForm.h"
#include "ui/PromptForm.h"

void ModalMessage(const std::string &text, const std::string &caption, int picture) {
  TMsgForm({.text = text, .caption = caption, .picture = picture}).Run();
}

void ErrorMessage(const std::string &text, int picture) { ModalMessage(text, Loc("qsError"), picture); }

void HtmlModalMessage(const std::string &html, const std::string &caption) {
  TMsgForm({.text = html, .caption = caption, .html = true}).Run();
}

int ModalEdit(const std::string &prompt, std::string &value, const std::string &caption, int picture, int flags) {
  const auto answer = TPromptForm({.text = prompt,
                                   .value = value,
                                   .caption = caption,
                                   .picture = picture,
                                   .masked = (flags & EditFlags::Masked) != 0})
                          .Run();
  if (!answer.confirmed) return Modal::Cancel;
  // Without a confirmation the function has returned above, so the caller's text stays as it was.
  value = answer.value;
  return Modal::Ok;
}

int ModalRadioCombo(const std::string &caption, const std::string &text, const std::vector<std::string> &choices,
                    const std::vector<std::string> &items, int picture, int chosen) {
  // The form has a name here, unlike in the other functions, because the chosen entry is read from
  // it after Run.
  TChoiceForm box({.text = text, .choices = choices, .caption = caption, .picture = picture, .chosen = chosen},
                  Buttons::OkCancel, items);
  const auto answer = box.Run();
  // An empty answer also differs from 0 and so leaves here as -1; the other choices leave as their
  // index.
  if (answer != 0) return answer.value_or(-1);
  // Choice 0 with entry 2 of the list gives -1002, with entry 0 it gives -1000; without a chosen
  // entry it stays 0.
  return box.ChosenItem() < 0 ? 0 : -1000 - box.ChosenItem();
}

bool AskUserForDateTime(QDateTime &when, bool notBeforeToday, int days, const std::string &help) {
  return TDateTimeForm(notBeforeToday, days, help).Run(when);
}

bool SelectFontDialog(TFontChoice &font) { return TFontForm(font).Run(font); }
