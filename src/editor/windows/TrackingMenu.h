// The menu of following: whether the campaign is followed, whether openings count, and the page by which people
// unsubscribe. What is ticked is told anew each time that it opens.
#pragma once
#include "session/TrackingSettings.h"
#include <QMenu>
#include <functional>

class TFormTexts;

class TTrackingMenu : public QMenu {
  Q_OBJECT
public:
  explicit TTrackingMenu(TSession &session, QWidget *parent = nullptr);

signals:
  /// Something was chosen: the settings of the send, where all of it stands, come into view.
  void PropertiesWanted();

private:
  QAction *Add(const char *name, const char *icon, std::function<void()> run);
  QMenu *AddChoice(const char *name, const char *icon, const std::function<void(int)> &choose);
  void Update();
  static void UpdateChoice(QMenu &menu, const std::vector<std::string> &texts, int chosen);

  TSession &session_;
  TTrackingSettings tracking_;
  TFormTexts *texts_;
  QAction *state_, *opening_;
  QMenu *kinds_, *themes_;
};
