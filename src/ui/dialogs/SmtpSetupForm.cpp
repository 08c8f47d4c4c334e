#include "ui/dialogs/SmtpSetupForm.h"
#include "ui_SmtpSetupForm.h"

TSmtpSetupForm::TSmtpSetupForm(const TSmtpSetupFields &fields)
    : TTradForm("SmtpSetupForm"), ui_(std::make_unique<Ui::SmtpSetupForm>()) {
  ui_->setupUi(this);
  TradControls();
  ui_->PortEdit->setValue(fields.port);
  ui_->PortEdit->selectAll(); // "587" typed before a "25" would make another port
  ui_->TimeoutEdit->setValue(fields.timeout);
  ui_->AuthUsername->setText(QString::fromStdString(fields.userName));
  ui_->AuthPassword->setText(QString::fromStdString(fields.password));
  for (const auto field : {ui_->AuthUsername, ui_->AuthPassword}) {
    field->setEnabled(fields.authenticated);
    connect(ui_->AuthCb, &QCheckBox::toggled, field, &QWidget::setEnabled);
  }
  ui_->AuthCb->setChecked(fields.authenticated);
  if (fields.isPortWrong) ui_->PortEdit->setFocus();
  if (fields.isPortWrong || !fields.authenticated) return;
  QLineEdit *const field = fields.userName.empty() ? ui_->AuthUsername : ui_->AuthPassword; // what most people come for
  field->setFocus();
  field->selectAll();
}

TSmtpSetupForm::~TSmtpSetupForm() = default;

TSmtpSetupFields TSmtpSetupForm::Fields() const {
  return {.port = ui_->PortEdit->value(),
          .timeout = ui_->TimeoutEdit->value(),
          .authenticated = ui_->AuthCb->isChecked(),
          .userName = ui_->AuthUsername->text().trimmed().toStdString(), // it was copied, say
          .password = ui_->AuthPassword->text().toStdString()};
}
