// The main window: a thin frame around its pages. It starts the program, changes between pages, shows the menus and
// sees to it that nothing is lost when it closes. What people work on is in the workspace.
#pragma once
#include "app/StartNews.h"
#include "launch/LaunchActions.h"
#include "online/TrackingActions.h"
#include "ui/FormTexts.h"
#include "workspace/AddonDownloads.h"
#include "workspace/UsageUpload.h"
#include "workspace/WorkOptionsDownload.h"
#include <QMainWindow>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class QLabel;
class QStackedWidget;
class TCampaignMenu;
class TMessageSizeLabel;
class TMainPage;
class TSideBar;

/// A step of the start. One that fails is reported by its name, and the next one follows.
struct TStartStep {
  std::string name;
  std::function<void()> run;
};

class TMainForm : public QMainWindow {
  Q_OBJECT
public:
  explicit TMainForm(TWorkspace &workspace);

  /// Shows the window where it was last and runs the steps of the start from the event loop.
  void Start(const std::vector<std::string> &parameters);
  /// Another start of the program brings this window to the front, perhaps with something to do.
  void HandOver(const std::vector<std::string> &parameters);

  /// Asks what the window's cross asks, but stays open: the desktop closes the program when all others agree.
  bool MayEnd();
  /// The session ends. What isn't saved is kept, unless the person has just said what becomes of it.
  void KeepUnsaved();

  std::string ActivePage() const;
  /// False when the present page doesn't let go, or a send or another job forbids it.
  bool ShowPage(const std::string &page, const std::string &tab = "");
  void LaunchOptionsAffichage(int page);

  /// False: the start leaves its daily jobs out, which would wait for servers and show a window of their own.
  bool HasLaunchActions = true;

protected:
  void closeEvent(QCloseEvent *event) override;
  bool eventFilter(QObject *object, QEvent *event) override;

private:
  // Building the window
  void MakePages();
  void MakeMenus();
  QRect FreeRoom() const;
  void YieldToScreen();
  void SetFormSize();

  // Start
  std::vector<TStartStep> StartSteps(const std::vector<std::string> &parameters);
  void RunStartStep(size_t index);
  void AccountAnswered(const TTrackingAnswer &answer);
  void LaunchOnStartActions(const std::vector<std::string> &parameters);
  void Report(const std::string &what, const std::exception &error);

  // Pages
  TMainPage *Page() const;
  bool ShowPage(int index);
  std::shared_ptr<void> TakeKeysFromPage();
  void ShowWantedPage();
  void ShowFirstPage();
  void FocusPage();
  void FindFocus();
  void NbMainPageChanged();
  void PageEntered();
  void FillEditMenu();
  void NameTables();
  void ShowStatus(const QString &status, const QString &icon = {});
  void ExchangeLeftButtonsIfNecessary();
  void FlagsChanged();

  void UpdateAppCaption();
  void RenewGreetingChoices();
  void CampaignsFolderChanged(const std::string &oldFolder);
  void RefuseWhileSending();
  void TakeHandOver();
  void ShowHelpOfPage();
  bool MayClose();
  void WriteRegisters();

  TWorkspace &workspace_;
  TWorkOptionsDownload workOptions_{workspace_};
  TAddonDownloads addons_{workspace_};
  TUsageUpload usage_{workspace_};
  TStartNews news_{workspace_};
  TJobHandle account_;
  std::optional<TTrackingAnswer> accountAnswer_;
  TLaunchLog launchLog_;
  std::unique_ptr<TLaunchActions> launching_; // until the end: a step that was left may still run
  TFormTexts *texts_;
  TCampaignMenu *campaignMenu_;
  TSideBar *sideBar_;
  QStackedWidget *pages_;
  QMenu *edit_;
  QLabel *status_, *statusIcon_;
  TMessageSizeLabel *messageSize_;
  std::vector<TStartStep> startSteps_;
  int wantedPage_ = 0;                             // by the latest click in the side bar
  bool hasAnswered_ = false;                       // to MayEnd, and did nothing since
  std::deque<std::vector<std::string>> handOvers_; // wait until no dialog is open
};
