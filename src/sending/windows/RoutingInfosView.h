// The tab that shows what became of the campaign's sessions at the routing platform, newest first: when, how many people,
// how far, and the way to take one back. The servers are asked only while it is in sight.
#pragma once
#include "shared/Ini.h"
#include "shared/Loc.h"
#include <QTimer>
#include <QWidget>

class QTreeWidget;
class QTreeWidgetItem;
class TWorkspace;
struct TRoutingSession;

class TRoutingInfosView : public QWidget {
  Q_OBJECT
public:
  explicit TRoutingInfosView(TWorkspace &workspace);
  /// There is something to show, or will be.
  bool IsWanted() const;

protected:
  void showEvent(QShowEvent *event) override;

private:
  void ShowSessions();
  void ShowSession(QTreeWidgetItem &row, const TRoutingSession &session);
  void ShowTimeLeft();
  void FitStates();
  TWorkspace &workspace_;
  QTreeWidget *sessions_;
  QTimer followed_; // a session is canceled, or its page open in the browser: what becomes of it is soon seen
  int looks_ = 0;
  TIni causes_; // of refusals, in the platform's words
  TLanguageObserver language_;
};
