// A small picture of a page: its colours of text and links on its background.
#pragma once
#include "composition/PageProperties.h"
#include <QPixmap>
#include <QWidget>

class TPagePreview : public QWidget {
  Q_OBJECT
public:
  explicit TPagePreview(QWidget *parent = nullptr);
  void SetPage(const TPageProperties &page);
  /// Laid like tiles; an empty one leaves the colour alone.
  void SetTile(const QPixmap &picture);
  QSize sizeHint() const override { return {300, 110}; }

protected:
  void paintEvent(QPaintEvent *event) override;

private:
  TPageProperties page_;
  QPixmap tile_;
};
