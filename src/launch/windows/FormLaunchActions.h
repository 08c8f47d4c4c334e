// The window over the jobs of the start: what runs, what was done, what came of it. It closes by itself a moment after
// their end; people who may cancel see a countdown first. Whoever closes it earlier goes on without waiting for the rest.
#pragma once
#include "launch/LaunchActions.h"
#include "ui/TradForm.h"
#include <QElapsedTimer>
#include <QTimer>
#include <array>

class QLabel;
class QLayout;
class QListWidget;
class QListWidgetItem;
class QProgressBar;
class QPushButton;
class QStackedWidget;

class TFormLaunchActions : public TTradForm {
  Q_OBJECT
public:
  TFormLaunchActions(TLaunchActions &actions, TLaunchLog &log, bool canUserCancel);
  /// Returns when it has closed.
  void Run();

protected:
  void reject() override;
  void closeEvent(QCloseEvent *event) override;
  void showEvent(QShowEvent *event) override;
  bool eventFilter(QObject *object, QEvent *event) override;
  void LanguageChanged() override;

private:
  QLayout *MakeStates();
  QWidget *MakeWaitPage();
  QWidget *MakeJobsPage();
  void CountDown();
  void RunJobs();
  void ShowState(LaunchPart part, LaunchState state);
  void Add(const QString &line, bool isTitle);
  void ShowDoing(const QString &line);
  /// Each new line lays out all of them: they come together, some times a second.
  void ShowLines();
  void ShowMenu(const QPoint &place);
  void JobsEnded();
  /// True when it may close now.
  bool Leave();
  bool IsWaiting() const;

  TLaunchActions &actions_;
  const TLaunchLog &log_;
  const bool canUserCancel_;
  bool canClose_ = false, staysOpen_ = false, isLeft_ = false;
  QStackedWidget *nb_;
  QLabel *seconds_ = nullptr, *hint_ = nullptr;
  QProgressBar *pb_ = nullptr;
  std::array<QLabel *, std::size(LaunchParts)> states_{}, names_{};
  QListWidget *lines_ = nullptr;
  QListWidgetItem *doing_ = nullptr;            // the last line, until the next one comes
  std::vector<std::pair<QString, bool>> added_; // lines that aren't shown yet, and which of them are titles
  QString does_;
  QPushButton *ok_, *cancel_;
  QTimer workTimer_, closeTimer_, linesTimer_;
  QElapsedTimer counted_;
};

/// Whoever switched the download of results off is asked once a start. True: only now.
bool AskToDownloadTracking(TWorkspace &workspace);
