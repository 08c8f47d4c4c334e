// Asks for a face, its size, style and colour, and shows how it looks.
#pragma once
#include "ui/BoxForm.h"
#include "ui/FontChoice.h"

class QFontComboBox;
class QSpinBox;
class QToolButton;

class TFontForm : public TBoxForm {
  Q_OBJECT
public:
  explicit TFontForm(const TFontChoice &font);
  /// `font` changes only when confirmed.
  bool Run(TFontChoice &font);

private:
  TFontChoice Chosen() const;
  void ShowSample();
  void ChooseColor();
  QToolButton *AddStyle(const char *name, const char *icon, bool checked);
  QFontComboBox *name_;
  QSpinBox *size_;
  QToolButton *bold_, *italic_, *underline_, *strikeOut_, *colorButton_;
  QColor color_;
  QLabel *sample_;
};
