#include "ui/CredentialsForm.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>

TCredentialsForm::TCredentialsForm(const std::string &userName, const std::string &password, const std::string &text)
    : TBoxForm("CredentialsForm", "", Picture::Program), userName_(new QLineEdit), password_(new QLineEdit) {
  SetText(text.empty() ? Loc("qsCredentialsPrompt") : text);
  userName_->setObjectName("UserName");
  userName_->setText(QString::fromStdString(userName));
  password_->setObjectName("Password");
  password_->setEchoMode(QLineEdit::Password);
  password_->setText(QString::fromStdString(password));

  const auto fields = new QFormLayout;
  const auto addField = [&](const char *name, QLineEdit *edit) {
    const auto label = new QLabel;
    label->setObjectName(name);
    label->setBuddy(edit);
    fields->addRow(label, edit);
  };
  addField("UserNameLabel", userName_);
  addField("PasswordLabel", password_);
  Content()->addLayout(fields);
  SetButtons(Buttons::OkCancel);
  SetDefault(Modal::Ok);
  TradControls();
  (userName.empty() ? userName_ : password_)->setFocus();
}

bool TCredentialsForm::Run(std::string &userName, std::string &password) {
  const bool confirmed = ShowModal() == Modal::Ok;
  userName = userName_->text().toStdString();
  password = password_->text().toStdString();
  return confirmed;
}
