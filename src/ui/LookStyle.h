// The style that draws every standard control: flat, with thin outlines, soft corners and a clear ring around
// what has the keyboard. A push button with the property "danger" is drawn as one that loses something,
// one with "plain" never as the main one.
#pragma once
#include <QBasicTimer>
#include <QPointer>
#include <QProxyStyle>
#include <vector>

class QKeyEvent;

class TLookStyle : public QProxyStyle {
  Q_OBJECT
public:
  TLookStyle();
  void drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *painter,
                     const QWidget *widget) const override;
  void drawControl(ControlElement element, const QStyleOption *option, QPainter *painter,
                   const QWidget *widget) const override;
  void drawComplexControl(ComplexControl control, const QStyleOptionComplex *option, QPainter *painter,
                          const QWidget *widget) const override;
  QRect subControlRect(ComplexControl control, const QStyleOptionComplex *option, SubControl part,
                       const QWidget *widget) const override;
  QRect subElementRect(SubElement element, const QStyleOption *option, const QWidget *widget) const override;
  QSize sizeFromContents(ContentsType type, const QStyleOption *option, const QSize &contents,
                         const QWidget *widget) const override;
  int pixelMetric(PixelMetric metric, const QStyleOption *option, const QWidget *widget) const override;
  /// Between controls of a layout that doesn't say.
  int layoutSpacing(QSizePolicy::ControlType, QSizePolicy::ControlType, Qt::Orientation, const QStyleOption *,
                    const QWidget *) const override;
  int styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget,
                QStyleHintReturn *result) const override;
  QIcon standardIcon(StandardPixmap picture, const QStyleOption *option, const QWidget *widget) const override;
  void polish(QWidget *widget) override;
  using QProxyStyle::polish;

protected:
  void timerEvent(QTimerEvent *event) override;
  bool eventFilter(QObject *object, QEvent *event) override;

private:
  void KeepMoving(const QWidget *bar) const;
  bool RepeatsElsewhere(const QWidget &widget, const QKeyEvent &event);
  mutable std::vector<QPointer<QWidget>> movingBars_; // progress bars without an end, while they are seen
  mutable QBasicTimer movement_;
  bool showMnemonics_ = false; // while Alt is held
  QPointer<QWidget> answered_; // the window in which Enter or another answer was pressed last
  quint64 releasedAt_ = 0;
};
