// A wide button with a picture, a title and a line that says more: the two parts of its text, with a line break between.
#pragma once
#include <QIcon>
#include <QPushButton>

class TSourceButton : public QPushButton {
  Q_OBJECT
public:
  TSourceButton(const char *name, const char *icon);
  QSize sizeHint() const override;

protected:
  void paintEvent(QPaintEvent *event) override;

private:
  QString Part(int number) const;
  const std::string icon_;
};
