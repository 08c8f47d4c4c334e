// Names one after the other on a line, each in its own look, behind a picture; what doesn't fit is cut.
#pragma once
#include <QFont>
#include <QIcon>
#include <QWidget>
#include <vector>

class TNameBox : public QWidget {
  Q_OBJECT
public:
  enum class Look { Strong, Muted, Error };
  struct TPart {
    QString Text;
    Look Style = Look::Strong;
  };
  explicit TNameBox(const char *icon);
  void Show(std::vector<TPart> parts);
  QSize sizeHint() const override;

protected:
  void paintEvent(QPaintEvent *event) override;

private:
  QIcon icon_;
  std::vector<TPart> parts_;
};
