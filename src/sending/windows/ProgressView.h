// The tab that shows a send at work: who gets the message now, how far it is, the history of all sends, and the buttons
// that pause, resume and stop it. Before a scheduled send the time left takes the place of the history.
#pragma once
#include "sending/SendSession.h"
#include "shared/Loc.h"
#include "ui/web/IE4WebBrowser.h"
#include <map>

class QHBoxLayout;
class QLabel;
class QStackedWidget;
class QTimer;
class QTreeWidget;
class TimGauge;
class TWorkspace;

/// What people can do with a send. The menu and the page offer the same.
enum class SendCommand { Abort, Pause, Resume };
bool CanDo(SendCommand command, SendStage stage);

class TProgressView : public QWidget {
  Q_OBJECT
public:
  explicit TProgressView(TWorkspace &workspace);
  void DoCommand(SendCommand command);
  /// What the online service offers people without its platform; hidden when it has nothing to show.
  void ShowPromotion();

protected:
  void showEvent(QShowEvent *event) override;

private:
  QWidget *MakeHistory();
  QWidget *MakeScheduled();
  void AddMethods();
  void Load();
  void ShowStage();
  void ShowProgress();
  void ShowHistory();
  void ShowWhetherEmpty();
  void DeleteHistoryNode();
  void SetSuiviValue(const char *element, const std::string &text);
  void ShowAction(const std::string &text);
  void ShowEnd(const std::string &status);

  TWorkspace &workspace_;
  TIE4WebBrowser *page_;
  TIE4WebBrowser *promotion_ = nullptr; // made when the service may have something
  std::string promoted_;                // its address
  QLabel *action_, *scheduledStart_, *timeLeft_;
  TimGauge *gauge_, *scheduledGauge_;
  QTreeWidget *history_;
  QStackedWidget *below_;
  QHBoxLayout *beside_;
  QTimer *historyTimer_;
  std::map<std::string, std::string> shown_; // by element
  int64_t wait_ = 0;                         // seconds from the click to the scheduled time
  bool isEmpty_ = false;                     // there is nothing but a sentence
  TLanguageObserver language_;
};
