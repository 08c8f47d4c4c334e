// The fonts for a message: those that nearly all recipients have, and those of this machine. Each is drawn in itself.
#pragma once
#include <QComboBox>
#include <string>

class TFontBox : public QComboBox {
  Q_OBJECT
public:
  TFontBox();
  /// Chooses the first known one of a style's families ("Arial, sans-serif"); none when no entry has it.
  void ShowFont(const std::string &families);
};
