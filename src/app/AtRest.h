// Whether a person may be interrupted by a question that nobody has asked for: not amid a dialog, a word or a cell.
#pragma once
#include <QElapsedTimer>
#include <QObject>

class TAtRest : public QObject {
public:
  TAtRest();
  bool operator()() const;

private:
  bool eventFilter(QObject *object, QEvent *event) override;
  QElapsedTimer lastKey_;
};
