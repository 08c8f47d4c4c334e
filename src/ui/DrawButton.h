// A large button with a picture over or beside its text, such as those that choose a page; checked it shows
// where one is.
#pragma once
#include <QToolButton>
#include <optional>

class TDrawButton : public QToolButton {
  Q_OBJECT
public:
  explicit TDrawButton(QWidget *parent = nullptr);
  QSize sizeHint() const override;

protected:
  void paintEvent(QPaintEvent *event) override;
};
