/*
 * Paints a sample of a page from its properties: background colour, tiled picture, border, and
 * four lines in the colours of text and links. SetPage and SetTile only store and ask for a
 * repaint; paintEvent does the rest.
 */
#include "composition/windows/PagePreview.h"
#include "shared/Loc.h"
#include "ui/ColorButton.h"
#include "ui/Look.h"
#include <QPainter>

TPagePreview::TPagePreview(QWidget *parent) : QWidget(parent) {
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
  setMinimumHeight(sizeHint().height());
}

void TPagePreview::SetPage(const TPageProperties &page) {
  page_ = page;
  update();
}

void TPagePreview::SetTile(const QPixmap &picture) {
  tile_ = picture;
  update();
}

void TPagePreview::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  // drawRect with a thin pen reaches one pixel past the right and bottom edges, so the border
  // would be cut off without this.
  const QRect page = rect().adjusted(0, 0, -1, -1);
  const QColor back = ColorOfHtml(page_.BackColor);
  // A missing or unreadable colour becomes white, and the tiles go over it.
  painter.fillRect(page, back.isValid() ? back : QColor(Qt::white));
  if (!tile_.isNull()) painter.drawTiledPixmap(page, tile_);
  painter.setPen(Colors().border);
  painter.drawRect(page);

  struct TLine {
    const char *key;
    const std::string &color;
    QColor usual;
  };
  const TLine lines[] = {{"qsPreviewText", page_.TextColor, Qt::black},
                         {"qsPreviewLink", page_.LinkColor, QColor(0, 0, 238)},
                         {"qsPreviewVisited", page_.VisitedLinkColor, QColor(85, 26, 139)},
                         {"qsPreviewActive", page_.ActiveLinkColor, QColor(255, 0, 0)}};
  const int height = (page.height() - 2 * Space::Near) / static_cast<int>(std::size(lines));
  QRect line(page.left() + Space::Row, page.top() + Space::Near, page.width() - 2 * Space::Row, height);
  for (const auto &[key, color, usual] : lines) {
    const QColor chosen = ColorOfHtml(color);
    QFont face = font();
    // Compares addresses, not colours: only the text line stays without underline, even if a link
    // has the same colour.
    face.setUnderline(&color != &page_.TextColor);
    painter.setFont(face);
    painter.setPen(chosen.isValid() ? chosen : usual);
    painter.drawText(line, Qt::AlignVCenter | Qt::AlignLeft, QString::fromStdString(Loc(key)));
    line.translate(0, height);
  }
}
