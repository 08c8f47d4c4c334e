// Asks how large a picture is to be, in pixels.
#pragma once
#include "ui/TradForm.h"
#include <QSpinBox>

/// Keeps to its range while one types: 6000 becomes 5000, letters become 1, with a beep.
class TSizeEdit : public QSpinBox {
  Q_OBJECT
public:
  using QSpinBox::QSpinBox;

protected:
  QValidator::State validate(QString &input, int &position) const override;
  void fixup(QString &input) const override;
};

class TGetSizeForm : public TTradForm {
  Q_OBJECT
public:
  TGetSizeForm(const QSize &size, int step, const std::string &html);
  QSize Size() const { return {width_->value(), height_->value()}; }

private:
  void Accept();
  TSizeEdit *width_, *height_;
};

/// `size` changes only when it was confirmed.
bool GetSizeExecute(QSize &size, int step, const std::string &html);
