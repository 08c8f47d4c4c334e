// Asks for a piece of HTML, which takes the place of another or is inserted.
#pragma once
#include "ui/TradForm.h"
#include <memory>

namespace Ui {
class TextReplaceForm;
}

class TTextReplaceForm : public TTradForm {
  Q_OBJECT
public:
  enum TMode { Replace, Insert };
  /// `old` is shown and offered as the new text when replacing.
  explicit TTextReplaceForm(TMode mode, const std::string &old = "");
  ~TTextReplaceForm() override;
  std::string NewText() const;

private:
  void LanguageChanged() override;
  std::unique_ptr<Ui::TextReplaceForm> ui_;
  TMode mode_;
};
