// The menu of campaigns: new, open, save ..., and those that were open lately.
#pragma once
#include "jobs/Jobs.h"
#include <QMenu>
#include <array>

class TWorkspace;

class TCampaignMenu : public QMenu {
  Q_OBJECT
public:
  explicit TCampaignMenu(TWorkspace &workspace);
  QAction *Quit() const { return quit_; }

signals:
  /// There is a new campaign, of which nothing is written yet.
  void Begun();

private:
  QAction *Add(const char *name, const char *icon, const std::function<void()> &run, QMenu *menu = nullptr);
  void MruUpdateMenu();
  TWorkspace &workspace_;
  std::array<QAction *, 10> recent_{};
  QAction *recentLine_, *archive_, *quit_;
  TJobHandle looking_; // whether there is anything to archive
};
