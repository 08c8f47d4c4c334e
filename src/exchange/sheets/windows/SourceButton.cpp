/*
 * Draws a wide button by hand: a picture at the left, and beside it a strong title above a smaller
 * line, both cut from the button's text at its line break. The size hint and the painting reckon
 * with the same parts, fonts and gaps, so a change to one needs the same in the other.
 */
#include "exchange/sheets/windows/SourceButton.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/LookDrawing.h"
#include <QPainter>
#include <QStyleOptionButton>

namespace {
constexpr int PictureSize = 28, Height = 50;
} // namespace

TSourceButton::TSourceButton(const char *name, const char *icon) : icon_(icon) {
  setObjectName(name);
  setAutoDefault(true); // Enter chooses it
}

// A part that isn't there comes back empty, so a text without a line break shows as a title only.
QString TSourceButton::Part(int number) const { return text().section('\n', number, number).trimmed(); }

QSize TSourceButton::sizeHint() const {
  // The wider line counts. The three gaps stand before the picture, behind it and at the right
  // edge.
  const int text = std::max(QFontMetrics(Face(Type::Strong)).horizontalAdvance(Part(0)),
                            QFontMetrics(Face(Type::Small)).horizontalAdvance(Part(1)));
  return {std::max(text + PictureSize + 3 * Space::Row, 380), Height};
}

void TSourceButton::paintEvent(QPaintEvent *) {
  QStyleOptionButton option;
  initStyleOption(&option);
  const TColors &colors = Colors();
  QPainter painter(this);
  const bool isActive = isEnabled() && option.state & (QStyle::State_MouseOver | QStyle::State_Sunken);
  if (isActive || hasFocus())
    DrawBox(painter, rect(), isActive ? colors.hover : QColor(), hasFocus() ? colors.accent : QColor());
  const QRect picture(Space::Row, (height() - PictureSize) / 2, PictureSize, PictureSize);
  Icon(icon_, isEnabled() ? Tone::Accent : Tone::Muted)
      .paint(&painter, picture, Qt::AlignCenter, isEnabled() ? QIcon::Normal : QIcon::Disabled);
  const QRect texts = rect().adjusted(picture.right() + Space::Row, 6, -Space::Row, -6);
  painter.setFont(Face(Type::Strong));
  painter.setPen(isEnabled() ? colors.text : colors.disabledText);
  painter.drawText(texts, Qt::AlignTop, Part(0));
  painter.setFont(Face(Type::Small));
  painter.setPen(isEnabled() ? colors.mutedText : colors.disabledText);
  painter.drawText(texts, Qt::AlignBottom, Part(1));
}
