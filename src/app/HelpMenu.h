// The menu of help: what the program does, whom to ask, what it is. What the installation has no page for is left out.
#pragma once
#include "jobs/Jobs.h"
#include "workspace/SupportReport.h"
#include <QMenu>

class TLaunchLog;

class THelpMenu : public QMenu {
  Q_OBJECT
public:
  THelpMenu(TWorkspace &workspace, const TLaunchLog &launchLog);

signals:
  /// Help on what is shown is wanted.
  void HelpWanted();

private:
  void AddAccount(TWorkspace &workspace);
  void AddUpdates(TWorkspace &workspace);
  void AddLaunchErrors(const TLaunchLog &log);
  void CheckUpdates(TWorkspace &workspace);
  /// Runs when the menu has closed.
  QAction *AddCommand(const char *name, const char *icon, std::function<void()> run);
  QAction *AddPage(const char *name, const char *icon, const char *service);
  TSupportReport supportReport_;
  TJobHandle update_, news_;
};
