// The style that draws every standard control: flat, with thin outlines, soft corners and a clear focus ring.
#pragma once
#include <QProxyStyle>

class TLookStyle : public QProxyStyle {
  Q_OBJECT
public:
  TLookStyle();
};
