// Asks for the background sound of a message, a file or an address.
#pragma once
#include "ui/TradForm.h"
#include <memory>

namespace Ui {
class SoundForm;
}

class TSoundForm : public TTradForm {
  Q_OBJECT
public:
  TSoundForm(const std::string &address, const std::string &folder);
  ~TSoundForm() override;
  std::string Address() const;

private:
  std::unique_ptr<Ui::SoundForm> ui_;
};
