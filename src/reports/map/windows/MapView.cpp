/*
 * Mouse, wheel and key events change either the frame, which says what part of the map is in
 * sight, or the selection, and the result is painted in two layers. Land and towns are kept in the
 * pixmap ground_, while labels, circles and the zoom rectangle are painted anew over it at each
 * paint event. Redraw drops the pixmap after a change, and only MoveBy may scroll it instead. A
 * press starts a gesture, enough movement makes it a drag and the release carries it out. The mode
 * is asked again at each step, so a held key can change it midway.
 */
#include "reports/map/windows/MapView.h"
#include "reports/map/windows/WindowsKeys.h"
#include "shared/Loc.h"
#include "ui/Language.h"
#include <QImage>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

namespace {

// A click or key doubles the scale, and three notches of the wheel come close to that: 1.25³ is
// about 1.95.
constexpr double ZoomStep = 2, WheelStep = 1.25;
// Qt gives the wheel in eighths of a degree, and a usual notch is 15 degrees.
constexpr int WheelNotch = 120;
constexpr double StartOfDrag = 4;     // pixels
constexpr double NearestPixels = 120; // a town farther away isn't "here"
constexpr double DotPixels = 6;       // around the middle of a town's dot

// Modifiers without a key, in the form that ShortcutOf gives for a modifier alone, so that both
// can be compared with the stored shortcuts.
uint16_t ChordOf(Qt::KeyboardModifiers down) {
  unsigned chord = 0;
  if (down & Qt::ShiftModifier) chord |= TShortcut::Shift;
  if (down & Qt::ControlModifier) chord |= TShortcut::Ctrl;
  if (down & Qt::AltModifier) chord |= TShortcut::Alt;
  return static_cast<uint16_t>(chord);
}

// The sign becomes a word: -3.7 with east and west gives "3.70° " and the text for west. Zero
// takes the positive one.
QString Degrees(double value, const char *positive, const char *negative) {
  return InterfaceLocale().toString(std::abs(value), 'f', 2) + "° " +
         QString::fromStdString(Loc(value < 0 ? negative : positive));
}

} // namespace

// views_ and selection_ are built from the member map_, which is declared before them, because the
// parameter has been moved from by then. Towns and options are kept as references and must outlive
// the widget.
TMapView::TMapView(std::shared_ptr<const TMapData> map, const TTrackingTowns &towns, const TMapOptions &options)
    : map_(std::move(map)), towns_(towns), options_(options), views_(map_), selection_(map_) {
  setObjectName("PanelWPF");
  // Without tracking, moves would arrive only while a button is down and TellPlace couldn't follow
  // the pointer.
  setMouseTracking(true);
  setFocusPolicy(Qt::StrongFocus);
  setMinimumSize(200, 150);
  setAttribute(Qt::WA_OpaquePaintEvent);
  ShowCursor();
}

// What is seen

void TMapView::Redraw() {
  // A null pixmap tells paintEvent to draw the ground again. As update() only asks for a paint,
  // several calls in a row cost one drawing.
  ground_ = {};
  update();
}

void TMapView::ApplySettings() { Redraw(); }

void TMapView::Zoom(bool in) {
  frame_.ZoomAt(width() / 2.0, height() / 2.0, in ? ZoomStep : 1 / ZoomStep);
  Redraw();
}

void TMapView::ShowView(const std::string &key) {
  frame_.Show(views_.BoundsOf(key));
  Redraw();
}

void TMapView::MoveBy(const QPoint &pixels) {
  // Where the center goes if nothing stops it; it has to be taken before Move changes the frame. Y
  // of the map grows upwards and that of the screen downwards: at scale 10 a move by (20, 10)
  // pixels takes 2 from X and adds 1 to Y.
  const TMapPoint wanted{frame_.Center.X - pixels.x() / frame_.Scale, frame_.Center.Y + pixels.y() / frame_.Scale};
  frame_.Move(pixels.x(), pixels.y());
  const double ratio = devicePixelRatio();
  // The pixmap can only be scrolled by whole device pixels: at a ratio of 1.5 a move by 2 becomes
  // 3 and is scrolled, one by 3 becomes 4.5 and all is drawn again. The same happens when the
  // frame didn't go where it was wanted, since the old pixels would then be off.
  const QPointF moved = QPointF(pixels) * ratio;
  if (ground_.isNull() || !(frame_.Center == wanted) || moved != QPointF(moved.toPoint())) return Redraw();
  // What was drawn moves along, and only what comes into sight is drawn.
  QRegion exposed;
  ground_.scroll(static_cast<int>(moved.x()), static_cast<int>(moved.y()), ground_.rect(), &exposed);
  QPainter painter(&ground_);
  // The exposed parts are in device pixels, but the painter counts in those of the widget, hence
  // the division.
  for (const QRect &part : exposed)
    Painter().DrawGround(painter, frame_, QRectF(QPointF(part.topLeft()) / ratio, QSizeF(part.size()) / ratio));
  update();
}

void TMapView::paintEvent(QPaintEvent *) {
  const double ratio = devicePixelRatio();
  // The size also differs when the window has come to a screen with another pixel ratio.
  if (ground_.isNull() || ground_.size() != size() * ratio) {
    ground_ = QPixmap(size() * ratio);
    ground_.setDevicePixelRatio(ratio);
    QPainter painter(&ground_);
    Painter().DrawGround(painter, frame_, rect());
  }
  QPainter painter(this);
  painter.drawPixmap(0, 0, ground_);
  // Labels and circles are never part of ground_, so scrolling it doesn't carry them along.
  Painter().DrawLabels(painter, frame_);
  if (circle_) Painter().DrawCircle(painter, frame_, *circle_, TextOf(*circle_));
  else if (const TMapCircle *active = selection_.ActiveCircle())
    Painter().DrawCircle(painter, frame_, *active, TextOf(*active));
  // A drag may go left or up, which gives a negative width or height until it is normalized.
  if (isDragging_ && pressed_ && ModeNow() == MouseMode::Zoom) {
    painter.setPen(QPen(ToColor(options_.MapColors[MapColor::SelectedTownActive]), 1, Qt::DashLine));
    painter.drawRect(QRectF(*pressed_, last_).normalized());
  }
}

void TMapView::resizeEvent(QResizeEvent *) {
  frame_.Width = width();
  frame_.Height = height();
  // Each resize fits the initial view again, up to and including the first one that comes while
  // the widget is visible. Later ones leave the place and scale that people have chosen.
  if (!isFitted_) frame_.Show(views_.BoundsOf("InitialView"));
  isFitted_ = isFitted_ || isVisible();
  Redraw();
}

void TMapView::changeEvent(QEvent *event) {
  if (event->type() == QEvent::PaletteChange) Redraw();
  QWidget::changeEvent(event);
}

QImage TMapView::MakePicture(const QSize &size) const {
  QImage picture(size, QImage::Format_RGB32);
  QPainter painter(&picture);
  // The scale is that of the tighter side and at least 1: a widget of 800 × 600 and a picture of
  // 1600 × 900 give min(2, 1.5) = 1.5.
  DrawPicture(painter, QRectF(QPointF(), QSizeF(size)),
              std::max(1.0, std::min(size.width() / double(width()), size.height() / double(height()))));
  return picture;
}

void TMapView::DrawPicture(QPainter &painter, const QRectF &area, double scale) const {
  Painter().DrawPicture(painter, area, frame_, scale);
}

void TMapView::SetLegend(std::string legend) {
  legend_ = std::move(legend);
  update();
}

// Selections

void TMapView::SelectAll(bool select, std::string_view country) {
  selection_.SelectAll(select, country);
  SelectionMade();
}

void TMapView::ClearSelections() {
  selection_.ClearSelections();
  SelectionMade();
}

// Each method that changes selection_ ends with this call; without it the old ground would stay in
// sight and the owner wouldn't hear of the change.
void TMapView::SelectionMade() {
  Redraw();
  emit SelectionChanged();
}

// The limit is in pixels, so it covers less land the closer the view is: a town 25 units away is
// found at scale 4 (100 pixels) but not at scale 8 (200). The pointer is into map_ and lives as
// long as that.
const TMapData::TTown *TMapView::NearestTown(const TMapPoint &place) const {
  const auto distance = [&](const TMapData::TTown &town) {
    return std::hypot(town.Place.X - place.X, town.Place.Y - place.Y);
  };
  const auto nearest = std::ranges::min_element(map_->Towns, {}, distance);
  return nearest == map_->Towns.end() || distance(*nearest) * frame_.Scale > NearestPixels ? nullptr : &*nearest;
}

TMapPoint TMapView::CenterOfCircle(const QPointF &at) const {
  const TMapPoint place = frame_.PlaceAt(at.x(), at.y());
  const TMapData::TTown *town = NearestTown(place);
  return town ? town->Place : place;
}

std::string TMapView::TextOf(const TMapCircle &circle) const {
  const auto towns = static_cast<int>(
      std::ranges::count_if(map_->Towns, [&](const TMapData::TTown &town) { return circle.Has(town.Place); }));
  // Rounded before the singular is chosen: 1.4 kilometers read as 1 and take the singular.
  const int kilometers = static_cast<int>(std::lround(circle.Kilometers));
  return LocFormat("qsMapRadiusHint", LocFormat(towns == 1 ? "qsMapXTown" : "qsMapXTowns", towns),
                   LocFormat(kilometers == 1 ? "qsMapXKilometer" : "qsMapXKilometers", kilometers));
}

bool TMapView::TakesSeveral() const {
  // held_ is tested for 0 first, or an action stored as 0 would match while no key is down.
  if (options_.Shortcuts.Active && held_ && held_ == options_.Shortcuts[MapAction::SelectSingle]) return false;
  if (options_.Shortcuts.Active && held_ && held_ == options_.Shortcuts[MapAction::SelectMulti]) return true;
  return options_.MultiSelect;
}

// The mouse

MouseMode TMapView::ModeNow() const {
  if (options_.Shortcuts.Active && held_) {
    if (held_ == options_.Shortcuts[MapAction::Zoom]) return MouseMode::Zoom;
    if (held_ == options_.Shortcuts[MapAction::Move]) return MouseMode::Move;
  }
  return mode_;
}

void TMapView::SetMouseMode(MouseMode mode) {
  mode_ = mode;
  ShowCursor();
}

void TMapView::ShowCursor() {
  const MouseMode mode = ModeNow();
  setCursor(mode == MouseMode::Zoom               ? Qt::CrossCursor
            : mode == MouseMode::Select           ? Qt::PointingHandCursor
            : isDragging_ || pressed_.has_value() ? Qt::ClosedHandCursor
                                                  : Qt::OpenHandCursor);
}

void TMapView::mousePressEvent(QMouseEvent *event) {
  if (event->button() != Qt::LeftButton) return;
  // The low byte is the code of a key. While one is held it stays; otherwise the modifiers of the
  // click replace held_, which also covers those pressed while another widget had the focus.
  if (!(held_ & 0xFF)) held_ = ChordOf(event->modifiers());
  pressed_ = last_ = event->position();
  isDragging_ = false;
  ShowCursor();
}

void TMapView::mouseMoveEvent(QMouseEvent *event) {
  const QPointF now = event->position();
  TellPlace(now);
  if (!pressed_) return;
  // The sum of both directions counts: (2, 1) is still a click, (2, 2) begins a drag.
  if (!isDragging_ && (now - *pressed_).manhattanLength() < StartOfDrag) return;
  isDragging_ = true;
  const MouseMode mode = ModeNow();
  if (mode == MouseMode::Move) {
    const QPoint moved = (now - last_).toPoint();
    // Only the whole pixels are taken off, so fractions add up instead of getting lost: of 1.4
    // pixels 1 is moved and 0.4 waits for the next event.
    last_ += moved;
    return MoveBy(moved);
  }
  last_ = now;
  if (mode == MouseMode::Select && target_ == TargetKind::Town) {
    const TMapPoint center = CenterOfCircle(*pressed_);
    circle_ = {center, KilometersBetween(center, frame_.PlaceAt(now.x(), now.y()))};
  }
  update();
}

void TMapView::mouseReleaseEvent(QMouseEvent *event) {
  if (event->button() != Qt::LeftButton || !pressed_) return;
  const QPointF start = *pressed_, end = event->position();
  // The gesture is cleared before it is carried out, whatever the mode, so the next move finds no
  // press.
  const bool wasDragged = std::exchange(isDragging_, false);
  pressed_.reset();
  const std::optional<TMapCircle> circle = std::exchange(circle_, {});
  const MouseMode mode = ModeNow();
  const TMapPoint place = frame_.PlaceAt(end.x(), end.y());
  // The dot has a fixed size on the screen, so its reach in map units shrinks with the scale: 2
  // units at scale 3.
  const double reach = DotPixels / frame_.Scale;
  if (mode == MouseMode::Zoom && !wasDragged) {
    frame_.ZoomAt(end.x(), end.y(), ZoomStep);
    Redraw();
  } else if (mode == MouseMode::Zoom) {
    TMapBounds bounds;
    bounds.Add(frame_.PlaceAt(start.x(), start.y()));
    bounds.Add(frame_.PlaceAt(end.x(), end.y()));
    frame_.Show(bounds);
    Redraw();
  } else if (mode == MouseMode::Select && target_ == TargetKind::Town) {
    // A click takes the town alone.
    constexpr double townItself = 0.5;
    // A circle that was dragged counts wherever it ends, but a click must hit an area. It then
    // gets a radius of half a kilometer around the nearest town.
    if (circle || map_->AreaAt(place, reach) >= 0) {
      selection_.SelectCircle(circle.value_or(TMapCircle{CenterOfCircle(end), townItself}), TakesSeveral());
      SelectionMade();
    }
  } else if (mode == MouseMode::Select && !wasDragged) {
    if (selection_.SelectAt(place, target_, TakesSeveral(), reach)) SelectionMade();
  }
  ShowCursor();
}

void TMapView::leaveEvent(QEvent *) { emit MouseMoved(""); }

void TMapView::wheelEvent(QWheelEvent *event) {
  const double notches = event->angleDelta().y() / double(WheelNotch);
  if (notches == 0) return;
  // Parts of a notch work, too: a delta of 60 gives 1.25^0.5, about 1.12, and two of them make one
  // notch. Turning back gives 0.8.
  frame_.ZoomAt(event->position().x(), event->position().y(), std::pow(WheelStep, notches));
  Redraw();
  event->accept();
}

void TMapView::TellPlace(const QPointF &at) {
  // The name is that of the nearest town, but the coordinates are those of the pointer itself.
  const TMapPoint place = frame_.PlaceAt(at.x(), at.y());
  const TMapData::TTown *town = NearestTown(place);
  if (!town) return emit MouseMoved("");
  const TMapData::TArea &area = map_->Areas[static_cast<size_t>(town->Area)];
  emit MouseMoved(QString::fromStdString(town->Name + " (" + area.Name + ")") + "   ·   " +
                  QString::fromStdString(Loc("qsMapLat")) + " " +
                  Degrees(place.Latitude(), "qsMapNorth", "qsMapSouth") + "   " +
                  QString::fromStdString(Loc("qsMapLon")) + " " + Degrees(place.X, "qsMapEast", "qsMapWest"));
}

// Keys

bool TMapView::IsShortcut(uint16_t pressed, MapAction action) const {
  return options_.Shortcuts.Active && pressed && pressed == options_.Shortcuts[action];
}

void TMapView::keyPressEvent(QKeyEvent *event) {
  const uint16_t pressed = ShortcutOf(*event);
  if (IsShortcut(pressed, MapAction::ZoomPlus)) return Zoom(true);
  if (IsShortcut(pressed, MapAction::ZoomMinus)) return Zoom(false);
  if (IsShortcut(pressed, MapAction::Help)) return emit ControlHelp();
  if (IsShortcut(pressed, MapAction::DeleteSelection)) {
    selection_.DeleteActive();
    return SelectionMade();
  }
  // X11 keeps Ctrl+Alt with the "+" and "-" of the pad, the shortcuts of old, to itself.
  if (event->key() == Qt::Key_Plus || event->key() == Qt::Key_Minus) return Zoom(event->key() == Qt::Key_Plus);
  const bool isHeld = std::ranges::any_of(
      std::initializer_list{MapAction::Zoom, MapAction::Move, MapAction::SelectSingle, MapAction::SelectMulti},
      [&](MapAction action) { return IsShortcut(pressed, action); });
  // A press of any key that isn't one of these four ends the held shortcut. Such a key goes on to
  // the base class, so that parents can have it.
  held_ = isHeld ? pressed : 0;
  ShowCursor();
  if (!isHeld) QWidget::keyPressEvent(event);
}

void TMapView::keyReleaseEvent(QKeyEvent *event) {
  // A key held down may repeat as pairs of release and press, and the mode would flicker between
  // them.
  if (event->isAutoRepeat()) return;
  held_ = 0;
  ShowCursor();
  QWidget::keyReleaseEvent(event);
}

void TMapView::focusOutEvent(QFocusEvent *event) {
  // The release of the key will go to whatever has the focus then, and the mode would stick.
  held_ = 0;
  ShowCursor();
  QWidget::focusOutEvent(event);
}
