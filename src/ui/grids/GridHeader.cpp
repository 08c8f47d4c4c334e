#include "ui/grids/GridHeader.h"
#include "ui/Look.h"
#include "ui/grids/CustomGrille.h"
#include <QMouseEvent>
#include <QPainter>

TGridHeader::TGridHeader(TCustomGrille &grid) : QHeaderView(Qt::Horizontal, &grid), grid_(grid) {
  setSectionsClickable(true);
  setHighlightSections(false);
  setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
  setFirstSectionMovable(false);
  setMinimumSectionSize(16);
}

/// All captions are one line high. Each new column asks for the sizes of two hundred, whose captions may be long.
QSize TGridHeader::sectionSizeFromContents(int) const {
  QStyleOptionHeader option;
  initStyleOption(&option);
  option.text = "X";
  return style()->sizeFromContents(QStyle::CT_HeaderSection, &option, {}, this);
}

void TGridHeader::mousePressEvent(QMouseEvent *event) {
  keys_ = event->modifiers();
  if (event->button() == Qt::RightButton) grid_.HeaderPressed(logicalIndexAt(event->pos())); // for a menu on the column
  QHeaderView::mousePressEvent(event);
}

void TGridHeader::mouseReleaseEvent(QMouseEvent *event) {
  keys_ = event->modifiers();
  QHeaderView::mouseReleaseEvent(event);
}

void TGridHeader::paintSection(QPainter *painter, const QRect &area, int section) const {
  const TCol *col = grid_.ColOfSection(section);
  if (!col || !area.isValid()) return;
  painter->save();
  QStyleOptionHeader option;
  initStyleOption(&option);
  option.rect = area;
  option.section = section;
  const QPoint mouse = mapFromGlobal(QCursor::pos());
  if (underMouse() && area.contains(mouse)) option.state |= QStyle::State_MouseOver;
  style()->drawControl(QStyle::CE_HeaderSection, &option, painter, this);
  const bool isChosen = grid_.GetSelectMode() == SelectMode::Column && grid_.GetSelectedCol() == col;
  if (isChosen) painter->fillRect(area.adjusted(0, 0, -1, -1), Colors().accentSoft);

  QRect text = area.adjusted(0, 0, -Space::Tight, 0);
  if (col->Arrow != SortImage::None) {
    QStyleOptionHeader arrow = option;
    arrow.sortIndicator =
        col->Arrow == SortImage::Ascending ? QStyleOptionHeader::SortDown : QStyleOptionHeader::SortUp;
    arrow.rect = QRect(text.right() - 14, area.y(), 12, area.height());
    style()->drawPrimitive(QStyle::PE_IndicatorHeaderArrow, &arrow, painter, this);
    text.setRight(arrow.rect.left() - 2);
  }
  QString caption = QString::fromStdString(col->Caption);
  bool drawText = true;
  int offset = area.x() + Space::Near;
  if (grid_.OnPaintHeader) grid_.OnPaintHeader(*painter, caption, drawText, offset, *col, area);
  text.setLeft(offset);
  if (drawText && text.width() > 0) {
    painter->setPen(isEnabled() ? Colors().text : Colors().disabledText);
    painter->setFont(font());
    painter->drawText(text, Qt::AlignVCenter | Qt::TextSingleLine,
                      fontMetrics().elidedText(caption, Qt::ElideRight, text.width()));
  }
  painter->restore();
}
