// What keys and clicks reach beside the menus, for developers: with Ctrl, Shift and Alt F8 to F12, and clicks with Ctrl into
// the empty part of the left side.
#pragma once
#include <QObject>

class QWidget;
class TWorkspace;

class THiddenCommands : public QObject {
public:
  THiddenCommands(TWorkspace &workspace, QWidget &window, QWidget &leftSide);

private:
  bool eventFilter(QObject *object, QEvent *event) override;
  void ShowPageOfAddress();
  void FillColumn();
  TWorkspace &workspace_;
  QWidget &window_;
};

/// A debugger watches the program.
bool IsBeingDebugged();
