// The size of the message in the status bar of pages that are about it, red when it is too heavy. While it can't be built
// it says why, such as a missing file.
#pragma once
#include <QLabel>

class TMessageBuilds;

class TMessageSizeLabel : public QLabel {
public:
  explicit TMessageSizeLabel(const TMessageBuilds &builds);
  QColor TextColor() const;
  /// The page in sight is about the message or its sending.
  void SetWanted(bool wanted);

protected:
  void paintEvent(QPaintEvent *) override;

private:
  void Show();
  const TMessageBuilds &builds_;
  bool isWanted_ = true;
};
