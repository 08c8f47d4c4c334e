/*
 * Paints a row of texts behind an icon on one line, with font and colour by the style of each.
 * Show stores the parts and asks for a repaint; paintEvent walks them from left to right, so the
 * first ones get the room and the later ones are cut.
 */
#include "contents/windows/NameBox.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QPainter>

TNameBox::TNameBox(const char *icon) : icon_(Icon(icon, Tone::Accent)) {
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void TNameBox::Show(std::vector<TPart> parts) {
  parts_ = std::move(parts);
  // The texts are only painted, so a screen reader would find nothing without this joined name.
  QString all;
  for (const TPart &part : parts_) all += (all.isEmpty() ? "" : " - ") + part.Text;
  setAccessibleName(all);
  update();
}

QSize TNameBox::sizeHint() const { return {200, Size::Control}; }

void TNameBox::paintEvent(QPaintEvent *) {
  if (parts_.empty()) return;
  QPainter painter(this);
  const QRect area = contentsRect();
  icon_.paint(&painter, area.left(), (height() - Size::Icon) / 2, Size::Icon, Size::Icon);
  int left = area.left() + int(Size::Icon) + Space::Near;
  for (const TPart &part : parts_) {
    painter.setFont(Face(part.Style == Look::Strong ? Type::Strong : Type::Body));
    painter.setPen(part.Style == Look::Strong  ? Colors().text
                   : part.Style == Look::Muted ? Colors().mutedText
                                               : Colors().danger);
    const QFontMetrics metrics = painter.fontMetrics();
    const QString text = metrics.elidedText(part.Text, Qt::ElideRight, area.right() - left);
    painter.drawText(QRect(left, 0, width() - left, height()), Qt::AlignVCenter | Qt::TextSingleLine, text);
    // Moves on by the width of the cut text, not of the full one.
    left += metrics.horizontalAdvance(text) + Space::Row;
  }
}
