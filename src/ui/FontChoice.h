// A face as a person chooses it.
#pragma once
#include <QColor>
#include <string>

struct TFontChoice {
  std::string name;
  int size = 10; // points
  bool bold = false, italic = false, underline = false, strikeOut = false;
  QColor color = Qt::black;
};
