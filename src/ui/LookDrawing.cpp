/*
 * Paints single controls for the style. Each function reads the state flags of its option, picks
 * colours from Colors() at that moment and draws mostly through DrawBox, so a change between light
 * and dark needs only a repaint. Nothing is remembered between calls; the moving progress bar
 * takes its place from the clock. Functions that change more of the painter than its pen save and
 * restore it.
 */
#include "ui/LookDrawing.h"
#include "ui/Look.h"
#include <QDateTime>
#include <QPainter>
#include <QPainterPath>
#include <QStyleOption>
#include <QWidget>
#include <algorithm>
#include <cmath>

namespace {

bool Has(const QStyleOption &option, QStyle::StateFlag flag) { return option.state & flag; }

// A dynamic property that a window sets on its button. A missing widget or property means no.
bool IsDanger(const QWidget *widget) { return widget && widget->property("danger").toBool(); }

/// A button filled with colour: the main one of its window, or a dangerous one.
bool IsFilled(const QStyleOptionButton &option, const QWidget *widget) {
  // The property "plain" lets a default button look like the others. Both the ground and the label
  // of a button ask this function, so the light text of a filled button can't end up on a light
  // ground.
  const bool main =
      (option.features & QStyleOptionButton::DefaultButton) && widget && !widget->property("plain").toBool();
  return Has(option, QStyle::State_Enabled) && (main || IsDanger(widget));
}

struct TBoxColors {
  QColor inside, line;
};

TBoxColors IndicatorColors(const QStyleOption &option) {
  const auto &c = Colors();
  // A half-ticked box has the colours of a ticked one; only the mark in it differs.
  const bool on = Has(option, QStyle::State_On) || Has(option, QStyle::State_NoChange);
  if (!Has(option, QStyle::State_Enabled)) return {on ? c.border : c.window, c.border};
  const bool hover = Has(option, QStyle::State_MouseOver);
  if (on) return {hover ? c.fillHover : c.fill, hover ? c.fillHover : c.fill};
  return {hover ? c.hover : c.surface, hover ? c.mutedText : c.control};
}

void DrawFocusAround(QPainter &painter, const QStyleOption &option, const QRectF &area, double radius) {
  // The ring lies two pixels outside the control, with a radius larger by two so that its corners
  // run parallel. Callers must leave that room. It appears only when the focus came by the
  // keyboard.
  if (Has(option, QStyle::State_HasFocus) && Has(option, QStyle::State_KeyboardFocusChange))
    DrawBox(painter, area.adjusted(-2, -2, 2, 2), {}, Colors().accent, radius + 2, 1.5);
}

QRectF CenteredSquare(const QRect &area, double size) {
  // An indicator of 20 by 20 with a square of 16 leaves two pixels on each side, just enough for
  // the ring of DrawFocusAround.
  return {area.x() + (area.width() - size) / 2.0, area.y() + (area.height() - size) / 2.0, size, size};
}

} // namespace

void DrawBox(QPainter &painter, const QRectF &area, const QColor &inside, const QColor &line, double radius,
             double width) {
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setBrush(inside.isValid() ? QBrush(inside) : QBrush(Qt::NoBrush));
  painter.setPen(line.isValid() ? QPen(line, width) : QPen(Qt::NoPen));
  // A pen paints to both sides of its path. Moved in by half its width, the line stays inside the
  // area, and one of width 1 at x = 10 runs along 10.5 and fills exactly one column of pixels.
  const double inset = line.isValid() ? width / 2 : 0;
  painter.drawRoundedRect(area.adjusted(inset, inset, -inset, -inset), radius, radius);
  painter.restore();
}

void DrawChevron(QPainter &painter, const QRectF &area, Qt::ArrowType direction, const QColor &color) {
  // The lines below draw an arrow head that points down, and the painter turns it clockwise: by 90
  // degrees the tip at the bottom comes to the left. A direction not listed stays pointing down.
  static const std::pair<Qt::ArrowType, int> turns[] = {
      {Qt::DownArrow, 0}, {Qt::LeftArrow, 90}, {Qt::UpArrow, 180}, {Qt::RightArrow, 270}};
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.translate(area.center());
  for (const auto &[arrow, angle] : turns)
    if (arrow == direction) painter.rotate(angle);
  // At most 8 pixels wide and 4 high; an area only 6 wide gives half = 3 and so an arrow of 6 by
  // 3.
  const double half = std::min({4.0, area.width() / 2, area.height() / 2});
  painter.setPen(QPen(color, 1.6, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
  painter.drawPolyline(QPolygonF{{-half, -half / 2}, {0, half / 2}, {half, -half / 2}});
  painter.restore();
}

void DrawPushButton(QPainter &painter, const QStyleOptionButton &option, const QWidget *widget) {
  const auto &c = Colors();
  const bool pressed = Has(option, QStyle::State_Sunken), hover = Has(option, QStyle::State_MouseOver);
  TBoxColors colors{c.surface, c.control};
  // The first state that fits wins: disabled, filled, checked, pressed, under the mouse.
  if (!Has(option, QStyle::State_Enabled)) colors = {c.window, c.border};
  else if (IsFilled(option, widget)) {
    colors.inside = IsDanger(widget) ? c.dangerFill : c.fill;
    if (hover) colors.inside = IsDanger(widget) ? c.dangerFill.darker(112) : c.fillHover;
    // Darkens whatever the line before chose, so a filled button pressed under the mouse gets
    // darker than its hover colour.
    if (pressed) colors.inside = colors.inside.darker(112);
    colors.line = colors.inside;
  } else if (Has(option, QStyle::State_On)) colors = {c.accentSoft, c.accent};
  else if (pressed) colors.inside = c.border;
  else if (hover) colors.inside = c.hover;
  // A ground equal to `surface` tells that no state has coloured the button, and then a flat one
  // has neither ground nor line. The colours for states must therefore differ from `surface`.
  if ((option.features & QStyleOptionButton::Flat) && colors.inside == c.surface) colors = {};
  if (option.features & QStyleOptionButton::HasMenu) { // a field, as large as the others
    const bool focus = Has(option, QStyle::State_HasFocus);
    return DrawBox(painter, option.rect, colors.inside, focus ? c.accent : colors.line, Size::Radius, focus ? 2 : 1);
  }
  // These two pixels are the room for the ring. A button 36 high shows a box of 32, as high as the
  // fields beside it.
  const auto box = QRectF(option.rect).adjusted(2, 2, -2, -2);
  DrawBox(painter, box, colors.inside, colors.line);
  DrawFocusAround(painter, option, box, Size::Radius);
}

void DrawPushButtonLabel(QPainter &painter, const QStyleOptionButton &option, const QWidget *widget) {
  const bool enabled = Has(option, QStyle::State_Enabled), filled = IsFilled(option, widget);
  const auto color = !enabled ? Colors().disabledText : filled ? Colors().onFill : Colors().text;
  const int mnemonics = widget && widget->style()->styleHint(QStyle::SH_UnderlineShortcut, &option, widget)
                            ? Qt::TextShowMnemonic
                            : Qt::TextHideMnemonic;
  const int gap = option.icon.isNull() || option.text.isEmpty() ? 0 : 7,
            icon = option.icon.isNull() ? 0 : option.iconSize.width();
  // Measured with mnemonics, so that the & before a letter takes no width. In a button 120 wide, a
  // picture of 18, a gap of 7 and a text of 45 make 70, and the content starts at (120 - 70) / 2 =
  // 25. Content that is too wide starts at the left edge.
  const int text = option.fontMetrics.size(Qt::TextShowMnemonic, option.text).width();
  const bool menu = option.features & QStyleOptionButton::HasMenu;
  auto area = option.rect.adjusted(0, 0, menu ? -16 : 0, 0);
  // What opens a menu is a field with a value, and stands in line with others.
  int x = area.x() + (menu ? 8 : std::max(0, (area.width() - icon - gap - text) / 2));
  if (icon) {
    // The picture is asked for at the scale of the screen, or it would be blurred on a dense one.
    const double scale = painter.device()->devicePixelRatioF();
    auto picture = option.icon.pixmap(option.iconSize, scale, enabled ? QIcon::Normal : QIcon::Disabled,
                                      Has(option, QStyle::State_On) ? QIcon::On : QIcon::Off);
    if (filled) {
      QPainter recolour(&picture);
      // SourceIn keeps the shape, that is the transparency, of the picture and replaces its
      // colours, so that the icon matches the text on the filled ground.
      recolour.setCompositionMode(QPainter::CompositionMode_SourceIn);
      recolour.fillRect(QRect(QPoint(), option.iconSize), color);
    }
    // QRect::center() rounds down for an even height, which the 1 makes good: in a height of 36
    // the centre is 17, and a picture of 18 starts at 17 + 1 - 9 = 9, with 9 pixels left below it.
    painter.drawPixmap(x, area.center().y() + 1 - option.iconSize.height() / 2, picture);
    x += icon + gap;
  }
  painter.setPen(color);
  // right() is the last pixel inside, hence the 1.
  painter.drawText(QRect(x, area.y(), area.right() - x + 1, area.height()),
                   Qt::AlignLeft | Qt::AlignVCenter | mnemonics, option.text);
}

void DrawToolButton(QPainter &painter, const QStyleOption &option) {
  const auto &c = Colors();
  const auto box = QRectF(option.rect).adjusted(1, 1, -1, -1);
  // At rest and when disabled nothing is drawn, and the bar behind shows through.
  if (Has(option, QStyle::State_Enabled)) {
    if (Has(option, QStyle::State_On)) DrawBox(painter, box, c.accentSoft, {});
    else if (Has(option, QStyle::State_Sunken)) DrawBox(painter, box, c.border, {});
    else if (Has(option, QStyle::State_MouseOver))
      DrawBox(painter, box, IsDark() ? c.hover : c.border.lighter(104), {});
  }
}

void DrawToolFocus(QPainter &painter, const QStyleOption &option) {
  if (Has(option, QStyle::State_HasFocus) && Has(option, QStyle::State_KeyboardFocusChange))
    DrawBox(painter, QRectF(option.rect).adjusted(1, 1, -1, -1), {}, Colors().accent, Size::Radius, 1.5);
}

void DrawField(QPainter &painter, const QStyleOption &option) {
  const auto &c = Colors();
  const auto area = QRectF(option.rect);
  if (!Has(option, QStyle::State_Enabled)) return DrawBox(painter, area, c.window, c.border);
  // A locked field has the ground of the window and a paler outline that ignores the mouse, but it
  // still shows the focus, since its text can be selected.
  const bool isLocked = Has(option, QStyle::State_ReadOnly);
  const auto inside = isLocked ? c.window : c.surface;
  if (Has(option, QStyle::State_HasFocus)) return DrawBox(painter, area, inside, c.accent, Size::Radius, 2);
  const auto edge = Has(option, QStyle::State_MouseOver) ? c.mutedText : c.control;
  DrawBox(painter, area, inside, isLocked ? c.border : edge);
}

void DrawCheck(QPainter &painter, const QStyleOption &option) {
  const auto box = CenteredSquare(option.rect, 16);
  const auto colors = IndicatorColors(option);
  DrawBox(painter, box, colors.inside, colors.line, 4);
  DrawFocusAround(painter, option, box, 4);
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(Has(option, QStyle::State_Enabled) ? Colors().onFill : Colors().disabledText, 2, Qt::SolidLine,
                      Qt::RoundCap, Qt::RoundJoin));
  // The marks are given in coordinates of the 16 pixel box.
  painter.translate(box.topLeft());
  // Asked before State_On, so a half-ticked box gets its dash whatever else is set.
  if (Has(option, QStyle::State_NoChange)) painter.drawLine(QPointF(4.5, 8), QPointF(11.5, 8));
  else if (Has(option, QStyle::State_On)) painter.drawPolyline(QPolygonF{{4, 8.4}, {6.9, 11.2}, {12, 5.2}});
  painter.restore();
}

void DrawRadio(QPainter &painter, const QStyleOption &option) {
  const auto box = CenteredSquare(option.rect, 16);
  const auto colors = IndicatorColors(option);
  // Half of 16 as radius makes a circle; so does 3 for the dot, whose box is 16 - 5 - 5 = 6 wide.
  DrawBox(painter, box, colors.inside, colors.line, 8);
  DrawFocusAround(painter, option, box, 8);
  if (Has(option, QStyle::State_On))
    DrawBox(painter, box.adjusted(5, 5, -5, -5),
            Has(option, QStyle::State_Enabled) ? Colors().onFill : Colors().disabledText, {}, 3);
}

void DrawTab(QPainter &painter, const QStyleOptionTab &option) {
  const auto &c = Colors();
  const auto area = QRectF(option.rect);
  const bool selected = Has(option, QStyle::State_Selected);
  if (!selected && Has(option, QStyle::State_MouseOver) && Has(option, QStyle::State_Enabled))
    DrawBox(painter, area.adjusted(2, 4, -2, -4), c.hover, {});
  const auto mark = Has(option, QStyle::State_Enabled) ? c.accent : c.border;
  // The mark lies on the lower edge: a tab 100 wide gets a bar of 84 by 3.
  if (selected) DrawBox(painter, {area.x() + 8, area.bottom() - 3, area.width() - 16, 3}, mark, {}, 1.5);
  // The ring ends five pixels above the lower edge and so stays two clear of the mark.
  if (Has(option, QStyle::State_HasFocus) && Has(option, QStyle::State_KeyboardFocusChange))
    DrawBox(painter, area.adjusted(2, 3, -2, -5), {}, c.accent, Size::Radius, 1.5);
}

void DrawProgress(QPainter &painter, const QRectF &area, double part) {
  const double height = std::min(8.0, area.height()), radius = height / 2;
  const QRectF groove(area.x(), area.center().y() - radius, area.width(), height);
  DrawBox(painter, groove, Colors().border, {}, radius);
  QRectF done = groove;
  if (part >= 0) {
    // Anything above 1 counts as full.
    done.setWidth(groove.width() * std::min(part, 1.0));
    if (done.width() < 1) return;
    // A piece narrower than it is high couldn't have round ends. In a bar of 200 by 8, a part of
    // 0.02 would be 4 pixels and is drawn as 8; 0.004 would be less than one, and nothing is
    // drawn.
    done.setWidth(std::max(done.width(), height));
  } else {
    // A piece of a third that swings from end to end, slower at the ends.
    const double time = double(QDateTime::currentMSecsSinceEpoch() % 2400) / 2400;
    done.setWidth(groove.width() / 3);
    // One swing there and back takes 2.4 seconds. In a bar of 300 the piece is 100 wide and moves
    // between 0 and 200: at 0 ms it is at 0, at 600 ms at 100, at 1200 ms at 200. Somebody has to
    // ask for the repaints; for progress bars the style's KeepMoving does.
    done.moveLeft(groove.x() + (groove.width() - done.width()) * (0.5 - 0.5 * std::cos(time * 2 * M_PI)));
  }
  DrawBox(painter, done, Colors().fill, {}, radius);
}

void DrawMenuItem(QPainter &painter, const QStyleOptionMenuItem &option, const QWidget *widget) {
  const auto &c = Colors();
  const auto area = option.rect;
  if (option.menuItemType == QStyleOptionMenuItem::Separator) {
    const int middle = area.center().y();
    // A separator with a text goes on and is drawn like an item, as a heading.
    if (option.text.isEmpty()) return painter.fillRect(area.x() + 8, middle, area.width() - 16, 1, c.border);
  }
  const bool enabled = Has(option, QStyle::State_Enabled);
  if (enabled && Has(option, QStyle::State_Selected))
    DrawBox(painter, QRectF(area).adjusted(4, 0, -4, 0), c.accentSoft, {});

  // Pictures or marks, text, shortcut or arrow.
  const QRect mark(area.x() + 12, area.y() + (area.height() - Size::Icon) / 2, Size::Icon, Size::Icon);
  // The mark takes the place of the picture, so a checked item doesn't show its icon.
  if (option.checked) {
    QStyleOption check = option;
    check.rect = mark;
    // The state is reduced to these two flags, or the mark would take hover colours and a ring
    // from the chosen row.
    check.state = (option.state & QStyle::State_Enabled) | QStyle::State_On;
    option.checkType == QStyleOptionMenuItem::Exclusive ? DrawRadio(painter, check) : DrawCheck(painter, check);
  } else if (!option.icon.isNull())
    option.icon.paint(&painter, mark, Qt::AlignCenter, enabled ? QIcon::Normal : QIcon::Disabled);

  // Qt puts the shortcut behind a tab in the same string. Without one, `tab` is -1, and left(-1)
  // gives the whole text.
  const auto tab = option.text.indexOf('\t');
  // Texts start at 12 + 18 + 10 = 40 whether or not there is a picture, so that they stand in
  // line. TLookStyle::sizeFromContents adds up the same numbers for the width of an item.
  const QRect text = area.adjusted(12 + Size::Icon + 10, 0, -28, 0);
  const int mnemonics = widget && widget->style()->styleHint(QStyle::SH_UnderlineShortcut, &option, widget)
                            ? Qt::TextShowMnemonic
                            : Qt::TextHideMnemonic;
  painter.save();
  painter.setFont(option.font);
  painter.setPen(enabled ? c.text : c.disabledText);
  painter.drawText(text, Qt::AlignVCenter | Qt::AlignLeft | Qt::TextSingleLine | mnemonics, option.text.left(tab));
  if (tab >= 0) {
    painter.setPen(enabled ? c.mutedText : c.disabledText);
    // The shortcut may reach 14 pixels further right than the text, into the place that arrows of
    // submenus use.
    painter.drawText(text.adjusted(0, 0, 14, 0), Qt::AlignVCenter | Qt::AlignRight | Qt::TextSingleLine,
                     option.text.mid(tab + 1));
  }
  painter.restore();
  if (option.menuItemType == QStyleOptionMenuItem::SubMenu)
    DrawChevron(painter, QRectF(area.right() - 24, area.y(), 12, area.height()), Qt::RightArrow,
                enabled ? c.mutedText : c.disabledText);
}
