// The menu of help: what the program does, whom to ask, what it is. What the installation has no page for is left out.
#pragma once
#include <QMenu>

class TWorkspace;

class THelpMenu : public QMenu {
  Q_OBJECT
public:
  explicit THelpMenu(TWorkspace &workspace);

signals:
  /// Help on what is shown is wanted.
  void HelpWanted();

private:
  QAction *AddPage(const char *name, const char *icon, const char *service);
};
