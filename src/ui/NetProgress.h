// The window shown while the program talks to a server. It stands before the main window but nobody waits in
// it: ShowNetProgress returns at once, and whoever called the server closes it.
#pragma once
#include "ui/TradForm.h"
#include <functional>
#include <string>

class QLabel;
class QPushButton;

/// A call while it is shown keeps it open and brings it to the front. `text` says what is waited for; with `onStop` people can
/// give up.
void ShowNetProgress(const std::string &text = "", std::function<void()> onStop = {});
/// At once, or after a moment, so that calls that follow one another don't make it flicker.
void CloseNetProgress(bool now);
bool IsNetProgressShown();
/// Asked before each showing: the person's option, and whether another window tells the progress already.
void SetNetProgressAllowed(std::function<bool()> allowed);

/// As long as it lives somebody reads a question, on which the window mustn't lie.
struct TBehindQuestion {
  TBehindQuestion();
  ~TBehindQuestion();
  TBehindQuestion(const TBehindQuestion &) = delete;
  TBehindQuestion &operator=(const TBehindQuestion &) = delete;
};

class TFormNetProgress : public TTradForm {
  Q_OBJECT
public:
  TFormNetProgress();
  void Tell(const std::string &text, std::function<void()> onStop);

protected:
  void keyPressEvent(QKeyEvent *event) override;
  void closeEvent(QCloseEvent *event) override;

private:
  QLabel *text_;
  QPushButton *stop_;
  std::function<void()> onStop_;
};
