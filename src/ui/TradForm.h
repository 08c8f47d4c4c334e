// Every dialog of the program: its texts come from the language table, by the names of the form and of its
// components, and change with the language while it is open.
//
//   TWebCopyEdit::TWebCopyEdit() : TTradForm("WebCopyEdit") {
//     ui_->setupUi(this);
//     TradControls();
//   }
#pragma once
#include "ui/FormTexts.h"
#include <QDialog>
#include <string>

class TTradForm : public QDialog {
  Q_OBJECT
public:
  /// Without a parent the dialog belongs to the window in use. `form` is the class name without "T".
  explicit TTradForm(const std::string &form, QWidget *parent = nullptr);
  ~TTradForm() override;

  /// The most recently created form that still exists; none without one.
  static TTradForm *Latest();
  /// Property of a window that closes without the person: no dialog may belong to it.
  static constexpr const char *GoesByItself = "goesByItself";
  /// The window that a dialog opened now would belong to.
  static QWidget *WindowInUse();

  /// Shows the dialog and waits for its answer: 1 OK, 2 Cancel or closed, or what the buttons of the dialog give.
  int ShowModal();
  /// Over the screen instead of the window that the dialog belongs to.
  /// Escape or the window's cross, told apart from the Cancel button.
  bool WasClosed() const { return closed_; }

protected:
  /// Fills the texts: at the end of the constructor, and after components were added.
  void TradControls();
  /// For texts that the form composes itself.
  virtual void LanguageChanged() {}

  void reject() override;
  void done(int result) override;
  void keyPressEvent(QKeyEvent *event) override;
  void closeEvent(QCloseEvent *event) override;

private:
  void FitOnScreen();
  TFormTexts *texts_;
  bool closed_ = false;
};
