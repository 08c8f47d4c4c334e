// The messages and prompts of the program. They wait for the person, so they are called from windows and posted work,
// never from inside a call of a web page; code without windows tells and asks through a TAsk. Questions name their acts
// (shared/Acts.h).
#pragma once
#include "shared/Ask.h"
#include "ui/FontChoice.h"
#include <QDateTime>
#include <string>
#include <vector>

void ModalMessage(const std::string &text, const std::string &caption, int picture = Picture::None);
void ErrorMessage(const std::string &text, int picture = Picture::Error);
/// What comes from outside is escaped (EscapeHtml) before it enters the text.
void HtmlModalMessage(const std::string &html, const std::string &caption);

/// 1 when confirmed, 2 when not; `value` changes only with 1.
int ModalEdit(const std::string &prompt, std::string &value, const std::string &caption, int picture = Picture::None,
              int flags = 0);
/// A character that prompts refuse as it is typed; none when empty.
struct EditFlags {
  enum : int { Modal = 1, Masked = 16 };
};

/// The first choice has a list beside it: with it the answer is -1000 minus the index of the chosen entry,
/// with the others their index, and -1 when not confirmed. `chosen` is the choice that Enter takes.
int ModalRadioCombo(const std::string &caption, const std::string &text, const std::vector<std::string> &choices,
                    const std::vector<std::string> &items, int picture = Picture::None, int chosen = 0);

/// From today on with `notBeforeToday`, and within `days` days when above 0. `when` is set in any case.
bool AskUserForDateTime(QDateTime &when, bool notBeforeToday, int days, const std::string &help);

bool SelectFontDialog(TFontChoice &font);
