// By what the results page groups people: their domains, marks, titles, whether they were sent to, or one of the links.
#pragma once
#include "recipients/windows/RecipientsView.h"
#include <QMenu>

class QActionGroup;

class TGroupMenu : public QMenu {
  Q_OBJECT
public:
  TGroupMenu(TWorkspace &workspace, TRecipientsView &view);

private:
  QAction *Add(const char *icon, Indexation by, int linkId = 0);
  void AddLinks();
  TWorkspace &workspace_;
  TRecipientsView &view_;
  QActionGroup *group_;
  std::vector<QAction *> links_;
  int chosenLink_ = 0;
};
