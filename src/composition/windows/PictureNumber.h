// A field for a measure of a picture. A number beyond its range becomes the nearest one, an empty field 0.
#pragma once
#include <QSpinBox>

class TPictureNumber : public QSpinBox {
  Q_OBJECT
public:
  using QSpinBox::QSpinBox;

protected:
  QValidator::State validate(QString &text, int &position) const override {
    bool isNumber = false;
    const int number = text.toInt(&isNumber);
    if (isNumber && (number > maximum() || number < minimum())) {
      text = QString::number(number > maximum() ? maximum() : minimum());
      position = int(text.size());
    }
    return QSpinBox::validate(text, position);
  }
  void fixup(QString &text) const override { text = "0"; }
};
