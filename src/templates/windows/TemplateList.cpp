/*
 * Shows a grid of cards, each with a picture and a name. The delegate paints a card and asks the
 * list for the pixmap of its row; the list gets it through OnPicture the first time, scales it and
 * keeps it. The cache goes by row number, so whoever fills the list must call Forget or ForgetAll
 * when a row gets another picture or the rows change. Both repaint, and painting then fetches what
 * is in view again.
 */
#include "templates/windows/TemplateList.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/LookDrawing.h"
#include <QEvent>
#include <QPainter>
#include <QStyledItemDelegate>

namespace {
// PictureOf takes 8 off this width for the 4 pixels that paint leaves free on either side of a
// card, so the two must change together.
constexpr QSize CardSize(170, 206);
constexpr int PictureHeight = 150;
} // namespace

class TTemplateDelegate : public QStyledItemDelegate {
public:
  explicit TTemplateDelegate(TTemplateList &list) : QStyledItemDelegate(&list), list_(list) {}
  QSize sizeHint(const QStyleOptionViewItem &, const QModelIndex &) const override { return CardSize; }

  void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override {
    const bool isChosen = option.state & QStyle::State_Selected, isHovered = option.state & QStyle::State_MouseOver;
    const QRect card = option.rect.adjusted(4, 4, -4, -4);
    if (isChosen || isHovered)
      DrawBox(*painter, card, isChosen ? Colors().accentSoft : Colors().hover, isChosen ? Colors().fill : QColor(),
              Size::Radius, 2);
    const QRect area(card.left() + Space::Near, card.top() + Space::Near, card.width() - 2 * Space::Near,
                     PictureHeight);
    // This may call OnPicture in the middle of painting, so the callback should be quick.
    const QPixmap &picture = list_.PictureOf(index.row());
    if (picture.isNull()) {
      DrawBox(*painter, area, Colors().panel, Colors().border, 2);
      const QPixmap waits = IconPixmap("layout", Size::LargeIcon, list_.devicePixelRatioF(), Tone::Muted);
      const QSize size = (QSizeF(waits.size()) / waits.devicePixelRatio()).toSize();
      painter->drawPixmap(area.center() - QPoint(size.width() / 2, size.height() / 2), waits);
    } else {
      painter->drawPixmap(area.topLeft(), picture);
      painter->setPen(Colors().border);
      painter->setBrush(Qt::NoBrush);
      const QSizeF size = QSizeF(picture.size()) / picture.devicePixelRatio();
      // A pen is centred on its line, so half a pixel inwards puts the border on the outermost
      // pixels of the picture.
      painter->drawRect(QRectF(area.topLeft(), size).adjusted(.5, .5, -.5, -.5));
    }
    const QRect text(area.left(), area.bottom() + Space::Tight, area.width(),
                     card.bottom() - area.bottom() - Space::Tight);
    painter->setFont(Face(Type::Body));
    painter->setPen(Colors().text);
    painter->drawText(text, Qt::AlignCenter,
                      painter->fontMetrics().elidedText(index.data().toString(), Qt::ElideRight, text.width()));
  }

private:
  TTemplateList &list_;
};

TTemplateList::TTemplateList(QWidget *parent) : QListWidget(parent) {
  setViewMode(IconMode);
  setMovement(Static);
  setResizeMode(Adjust);
  setUniformItemSizes(true);
  setVerticalScrollMode(ScrollPerPixel);
  setMouseTracking(true);
  // The view doesn't own its delegate; the list does, as the parent that TTemplateDelegate gets,
  // so `list_` stays valid as long as the delegate lives.
  setItemDelegate(new TTemplateDelegate(*this));
}

/// The top of it, as wide as a card: there people see the design.
const QPixmap &TTemplateList::PictureOf(int row) {
  // A null pixmap counts as known too: a row without a picture isn't asked for again until it is
  // forgotten.
  const auto known = pictures_.find(row);
  if (known != pictures_.end()) return known->second;
  QPixmap &picture = pictures_[row];
  const QImage whole = OnPicture ? OnPicture(row) : QImage();
  if (whole.isNull()) return picture;
  const double pixels = devicePixelRatioF();
  const int width = qRound((CardSize.width() - 8 - 2 * Space::Near) * pixels), height = qRound(PictureHeight * pixels);
  // Keeps the part that fills the area at full width. With an area of 150 x 150, a page of 450 x
  // 1350 keeps its top 450 rows. A lower page stays whole, as copying beyond its end would add
  // empty rows.
  const int shown = std::min(whole.height(), std::max(1, whole.width() * height / width));
  picture = QPixmap::fromImage(whole.copy(0, 0, whole.width(), shown)
                                   .convertToFormat(QImage::Format_ARGB32_Premultiplied)
                                   .scaledToWidth(width, Qt::SmoothTransformation));
  picture.setDevicePixelRatio(pixels);
  return picture;
}

void TTemplateList::Forget(int row) {
  pictures_.erase(row);
  viewport()->update();
}

void TTemplateList::ForgetAll() {
  pictures_.clear();
  viewport()->update();
}

void TTemplateList::SetEmptyText(const std::string &text) {
  emptyText_ = QString::fromStdString(text);
  viewport()->update();
}

void TTemplateList::paintEvent(QPaintEvent *event) {
  QListWidget::paintEvent(event);
  // The text is painted only over an empty list, after the base class has drawn its background.
  if (count() > 0) return;
  QPainter painter(viewport());
  painter.setPen(Colors().mutedText);
  painter.drawText(viewport()->rect().adjusted(Space::Page, Space::Page, -Space::Page, -Space::Page),
                   Qt::AlignCenter | Qt::TextWordWrap, emptyText_);
}

void TTemplateList::changeEvent(QEvent *event) {
  QListWidget::changeEvent(event);
  if (event->type() == QEvent::PaletteChange) ForgetAll();
}
