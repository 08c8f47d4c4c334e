// Asks for the picture that takes another's place in a message.
#pragma once
#include "ui/TradForm.h"
#include <memory>

namespace Ui {
class ImgReplaceForm;
}

class TImgReplaceForm : public TTradForm {
  Q_OBJECT
public:
  /// `folder` is where choosing a file begins.
  TImgReplaceForm(const std::string &oldAddress, const std::string &folder);
  ~TImgReplaceForm() override;
  std::string NewAddress() const;
  bool KeepsSize() const;

private:
  std::unique_ptr<Ui::ImgReplaceForm> ui_;
};
