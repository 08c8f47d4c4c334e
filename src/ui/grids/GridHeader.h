// The header of a grid's columns: captions, pictures and the arrow of the sort.
#pragma once
#include <QHeaderView>

class TCustomGrille;

class TGridHeader : public QHeaderView {
  Q_OBJECT
public:
  explicit TGridHeader(TCustomGrille &grid);
  /// Those held at the last press or release of a button.
  Qt::KeyboardModifiers Keys() const { return keys_; }

protected:
  QSize sectionSizeFromContents(int section) const override;
  void paintSection(QPainter *painter, const QRect &area, int section) const override;
  void mousePressEvent(QMouseEvent *event) override;
  void mouseReleaseEvent(QMouseEvent *event) override;

private:
  TCustomGrille &grid_;
  Qt::KeyboardModifiers keys_;
};
