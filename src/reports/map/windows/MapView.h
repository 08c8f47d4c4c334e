// The map of France and Spain with the towns where mail was read. People zoom, move it, and select departments, regions
// or circles around towns.
//
// It holds no results: its owner places towns in Towns and calls ApplySettings.
#pragma once
#include "reports/map/MapViews.h"
#include "reports/map/windows/MapPainter.h"
#include <QPixmap>
#include <QWidget>
#include <functional>

enum class MouseMode { Select = 0, Move = 1, Zoom = 2 };

class TMapView : public QWidget {
  Q_OBJECT
public:
  /// `towns` and `options` are its owner's.
  TMapView(std::shared_ptr<const TMapData> map, const TTrackingTowns &towns, const TMapOptions &options);

  void SetMouseMode(MouseMode mode);
  void SetTargetKind(TargetKind target) { target_ = target; }
  TargetKind Target() const { return target_; }
  /// One step in or out.
  void Zoom(bool in);
  void ShowView(const std::string &key);
  const TMapViews &Views() const { return views_; }
  const TMapFrame &Frame() const { return frame_; }

  const TMapSelection &Selection() const { return selection_; }
  void SelectAll(bool select, std::string_view country);
  void ClearSelections();

  /// What the numbers on it count; nothing while there are none.
  void SetLegend(std::string legend);
  const std::string &Legend() const { return legend_; }
  /// Towns or options have changed.
  void ApplySettings();
  /// A picture of exactly this size.
  QImage MakePicture(const QSize &size) const;
  void DrawPicture(QPainter &painter, const QRectF &area, double scale) const;

signals:
  /// What the pointer is over: the nearest town, its department and where that is; empty outside.
  void MouseMoved(const QString &nearestTown);
  void SelectionChanged();
  void ControlHelp();

protected:
  void paintEvent(QPaintEvent *event) override;
  void resizeEvent(QResizeEvent *event) override;
  void changeEvent(QEvent *event) override;
  void mousePressEvent(QMouseEvent *event) override;
  void mouseMoveEvent(QMouseEvent *event) override;
  void mouseReleaseEvent(QMouseEvent *event) override;
  void leaveEvent(QEvent *event) override;
  void wheelEvent(QWheelEvent *event) override;
  void keyPressEvent(QKeyEvent *event) override;
  void keyReleaseEvent(QKeyEvent *event) override;
  void focusOutEvent(QFocusEvent *event) override;

private:
  TMapPainter Painter() const { return {*map_, towns_, selection_, options_, legend_}; }
  /// What the mouse does now: a held key may have changed it.
  MouseMode ModeNow() const;
  bool TakesSeveral() const;
  void ShowCursor();
  void Redraw();
  void SelectionMade();
  void MoveBy(const QPoint &pixels);
  /// Of the town that a circle is drawn around.
  TMapPoint CenterOfCircle(const QPointF &at) const;
  const TMapData::TTown *NearestTown(const TMapPoint &place) const;
  std::string TextOf(const TMapCircle &circle) const;
  void TellPlace(const QPointF &at);
  bool IsShortcut(uint16_t pressed, MapAction action) const;

  std::shared_ptr<const TMapData> map_;
  const TTrackingTowns &towns_;
  const TMapOptions &options_;
  TMapViews views_;
  std::string legend_;
  TMapSelection selection_;
  TMapFrame frame_;
  MouseMode mode_ = MouseMode::Select;
  TargetKind target_ = TargetKind::Department;

  QPixmap ground_; // land and towns as they were drawn last; none when they have changed
  bool isFitted_ = false;
  std::optional<QPointF> pressed_; // where the mouse was
  QPointF last_;
  bool isDragging_ = false;
  std::optional<TMapCircle> circle_; // while it is drawn
  uint16_t held_ = 0;                // the shortcut that is held down
};
