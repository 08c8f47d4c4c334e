// What all message boxes and prompts share: a picture at the left, the text, whatever a prompt adds below
// it, and the buttons.
#pragma once
#include "ui/TradForm.h"
#include <string>
#include <string_view>

class QCheckBox;
class QDialogButtonBox;
class QLabel;
class QPushButton;
class QVBoxLayout;

class TBoxForm : public TTradForm {
  Q_OBJECT
public:
  TBoxForm(const std::string &form, const std::string &caption, int picture);

  /// Of a long one all but the last paragraph scrolls: behind many names comes what is asked.
  void SetText(const std::string &text, bool html = false);
  /// The buttons of the set, and those that only a line of `captions` names.
  void SetButtons(int buttons, std::string_view captions = "");
  /// What Enter answers. `destroys` marks the confirming buttons as dangerous.
  void SetDefault(int result, bool destroys = false);
  /// The box "don't ask again", left of the buttons.
  QCheckBox *AddNoMoreBox(const std::string &text, bool checked);

signals:
  /// The anchor of a link in an HTML text was clicked.
  void LinkClicked(const QString &anchor);

protected:
  QVBoxLayout *Content() const { return content_; }
  QPushButton *Button(int result) const;

private:
  void ScrollText(int width, int height);
  QLabel *picture_, *text_;
  QVBoxLayout *content_, *footer_;
  QDialogButtonBox *buttons_;
};
