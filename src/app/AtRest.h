// Whether a person may be interrupted by a question that nobody has asked for: not amid a dialog, a word or a cell. When it
// comes, keys that were meant for the window below don't answer it.
#pragma once
#include <QElapsedTimer>
#include <QObject>

class TAtRest : public QObject {
public:
  TAtRest();
  bool operator()() const;

private:
  bool eventFilter(QObject *object, QEvent *event) override;
  QElapsedTimer lastKey_, lastClick_;
  QElapsedTimer surprise_; // since a window opened without a key or click, or was given a key that it didn't get
};
