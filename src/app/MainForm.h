// The main window: a thin frame around the five pages.
#pragma once
#include <QMainWindow>

class TMainForm : public QMainWindow {
  Q_OBJECT
public:
  TMainForm();
};
