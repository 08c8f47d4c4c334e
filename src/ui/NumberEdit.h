// A field for a whole number. It keeps to its range as one types; left empty it becomes 1, with a beep.
#pragma once
#include <QApplication>
#include <QSpinBox>

class TNumberEdit : public QSpinBox {
  Q_OBJECT
public:
  using QSpinBox::QSpinBox;

protected:
  void fixup(QString &text) const override {
    QApplication::beep();
    text = "1";
  }
};
