// Asks for the address of a web page to import.
#pragma once
#include "ui/TradForm.h"
#include <memory>

namespace Ui {
class ImportForm;
}

class TImportForm : public TTradForm {
  Q_OBJECT
public:
  explicit TImportForm(const std::string &address);
  ~TImportForm() override;
  std::string Address() const;

private:
  std::unique_ptr<Ui::ImportForm> ui_;
};
