// The menu of the sending. It stays open to people during a send, when only what controls it can be used.
#pragma once
#include "sending/windows/ProgressView.h"
#include <QMenu>
#include <functional>

class TFormTexts;

class TSendMenu : public QMenu {
  Q_OBJECT
public:
  TSendMenu(TWorkspace &workspace, TProgressView &progress, QWidget *parent);

signals:
  void PageWanted(const std::string &page, const std::string &tab);
  void ChecklistWanted();

private:
  QAction *Add(QMenu *menu, const char *name, const char *icon, std::function<void()> run);
  void AddPages();
  void AddChecks();
  void AddRecords();
  void AddCommands();
  void Update();
  void SetCheckFlags(int flags);
  void HistoHtmlButClick();
  void LogEditButClick();
  void LogClearButClick();

  TWorkspace &workspace_;
  TProgressView &progress_;
  std::vector<QAction *> idle_; // can't be used during a send
  std::vector<QAction *> checks_;
  QAction *allChecks_ = nullptr, *noChecks_ = nullptr, *log_ = nullptr, *clearLog_ = nullptr;
  std::vector<std::pair<QAction *, SendCommand>> commands_;
};
