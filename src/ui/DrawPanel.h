// A panel painted by its owner; without OnPaint it is a surface with a thin frame.
#pragma once
#include "ui/Look.h"
#include "ui/LookDrawing.h"
#include <QFrame>
#include <QPainter>
#include <functional>

class TDrawPanel : public QFrame {
  Q_OBJECT
public:
  using QFrame::QFrame;
  std::function<void(QPainter &painter, const QRect &area)> OnPaint;

protected:
  void paintEvent(QPaintEvent *) override {
    QPainter painter(this);
    if (OnPaint) OnPaint(painter, rect());
    else DrawBox(painter, rect(), Colors().surface, Colors().border, 8);
  }
};
