// Asks for the address of a link, whether it is followed, and whether people unsubscribe by it.
#pragma once
#include "composition/Hyperlink.h"
#include "ui/TradForm.h"
#include <memory>

class TAsk;
namespace Ui {
class HyperlinkForm;
}

class THyperlinkForm : public TTradForm {
  Q_OBJECT
public:
  /// `servicePage` describes the page of the service by which people unsubscribe.
  THyperlinkForm(THyperlinkEdit &link, const std::vector<std::string> &known, const std::string &servicePage,
                 TAsk &ask);
  ~THyperlinkForm() override;

private:
  void accept() override;
  void LanguageChanged() override;
  void FillKinds();
  /// `withText`: the address too, which otherwise is being typed.
  void Show(bool withText);

  std::unique_ptr<Ui::HyperlinkForm> ui_;
  THyperlinkEdit &link_;
  std::string servicePage_;
  TAsk &ask_;
};
