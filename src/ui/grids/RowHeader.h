// The row numbers beside a grid.
#pragma once
#include <QHeaderView>

class TRowHeader : public QHeaderView {
  Q_OBJECT
public:
  explicit TRowHeader(QWidget *parent);

protected:
  void paintSection(QPainter *painter, const QRect &area, int row) const override;
};
