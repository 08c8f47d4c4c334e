/*
 * Draws each section as a row number counted from one, on a panel background with a border line at
 * the right edge.
 */
#include "ui/grids/RowHeader.h"
#include "shared/Numbers.h"
#include "ui/Look.h"
#include <QPainter>

TRowHeader::TRowHeader(QWidget *parent) : QHeaderView(Qt::Vertical, parent) {
  setSectionsClickable(true);
  setSectionResizeMode(Fixed); // no row is ever asked for its height
}

void TRowHeader::paintSection(QPainter *painter, const QRect &area, int row) const {
  // The base class draws nothing here, so pressed or selected sections look like the others.
  painter->fillRect(area, Colors().panel);
  painter->fillRect(area.right(), area.y(), 1, area.height(), Colors().border);
  painter->setPen(isEnabled() ? Colors().mutedText : Colors().disabledText);
  painter->drawText(area.adjusted(0, 0, -Space::Near, 0), Qt::AlignRight | Qt::AlignVCenter,
                    QString::fromStdString(NumberText(row + 1)));
}
