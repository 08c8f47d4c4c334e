// Tells which campaign is open and whether it has changes to save; a click opens the menu of campaigns.
#pragma once
#include "shared/Loc.h"
#include <QToolButton>

class TWorkspace;

class TCampaignButton : public QToolButton {
  Q_OBJECT
public:
  TCampaignButton(TWorkspace &workspace, QMenu *menu);
  QSize sizeHint() const override;

protected:
  void paintEvent(QPaintEvent *event) override;

private:
  void ShowCampaign();
  TWorkspace &workspace_;
  TLanguageObserver languageObserver_;
};
