// What the tab of conditional contents shows while there are none: what they are good for, and how to begin.
#pragma once
#include <QWidget>

class TNoContents : public QWidget {
  Q_OBJECT
public:
  TNoContents();

signals:
  void NewWanted();
  void EmptyWanted();
};
