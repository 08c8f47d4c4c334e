// Asks for a user name and a password.
#pragma once
#include "ui/BoxForm.h"

class QLineEdit;

class TCredentialsForm : public TBoxForm {
  Q_OBJECT
public:
  /// `text` says who asks; without it the person is asked in general.
  TCredentialsForm(const std::string &userName, const std::string &password, const std::string &text = "");
  /// Both become what was typed, confirmed or not.
  bool Run(std::string &userName, std::string &password);

private:
  QLineEdit *userName_, *password_;
};
