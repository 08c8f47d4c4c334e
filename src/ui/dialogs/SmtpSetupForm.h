// The sending server's port, time-out and sign-in details.
#pragma once
#include "ui/TradForm.h"
#include <memory>

namespace Ui {
class SmtpSetupForm;
}

struct TSmtpSetupFields {
  int port = 25;    // 0 to 65535
  int timeout = 60; // seconds, 0 to 1000
  bool authenticated = false;
  std::string userName = {}, password = {};
  bool isPortWrong = false; // the server has said so
};

class TSmtpSetupForm : public TTradForm {
  Q_OBJECT
public:
  explicit TSmtpSetupForm(const TSmtpSetupFields &fields);
  ~TSmtpSetupForm() override;
  TSmtpSetupFields Fields() const;

private:
  std::unique_ptr<Ui::SmtpSetupForm> ui_;
};
