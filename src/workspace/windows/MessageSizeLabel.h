// The size of the message in the status bar: green, orange when it gets heavy, red when it is too heavy. While it can't
// be built it says why, such as a missing file.
#pragma once
#include <QLabel>

class TMessageBuilds;

class TMessageSizeLabel : public QLabel {
public:
  explicit TMessageSizeLabel(const TMessageBuilds &builds);
  QColor TextColor() const;

protected:
  void paintEvent(QPaintEvent *) override;

private:
  void Show();
  const TMessageBuilds &builds_;
};
