// The help zones of the windows and pages: all are shown or hidden together. Each zone asks here when it is
// made and hears of a change.
#pragma once
#include "shared/Settings.h"
#include <QObject>

class THintZones : public QObject {
  Q_OBJECT
public:
  static THintZones &Instance();
  bool AreShown() const { return shown_; }
  /// Shows or hides every zone, and keeps the choice in the settings when Remember was called.
  void ShowAllHintZones(bool show);
  /// Takes the choice of an earlier run, and keeps later ones. `settings` must outlive the windows.
  void Remember(TSettings &settings);

signals:
  void Changed(bool shown);

private:
  bool shown_ = true;
  TSettings *settings_ = nullptr;
};
