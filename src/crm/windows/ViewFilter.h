// The criteria by which people are found, beside the contact manager: kinds to add at the left, the list with its "and"
// and "or" at the right. Applying them marks the contacts.
#pragma once
#include "crm/CampaignViews.h"
#include "crm/Filters.h"
#include "crm/Groups.h"
#include "ui/TradForm.h"

class QAction;
class QLabel;
class QListWidget;
class QPushButton;
class QTreeWidget;

class TViewFilter : public TTradForm {
  Q_OBJECT
public:
  TViewFilter(TCRM &crm, TCrmGroups &groups, TCrmFilters &filters, QWidget *parent);
  /// After criteria, groups or campaigns have changed.
  void Refresh();
  /// What applying them has brought.
  void Say(const QString &result);

signals:
  void ApplyWanted();

protected:
  void resizeEvent(QResizeEvent *event) override;
  void LanguageChanged() override;

private:
  QWidget *MakeTools();
  int Selected() const; // -1 unless it is one
  void Select(int row);
  void AddOption();
  void EditOption();
  void DeleteSelected();
  void DeleteAll();
  void ChangeJointure();
  bool Confirm(const char *text, const char *title);
  void Update();
  void ResizeFiltreOptionColumn();

  TCRM &crm_;
  TCrmGroups &groups_;
  TCrmFilters &filters_;
  TCampaignViews campaigns_;
  QListWidget *kinds_;
  QTreeWidget *list_;
  QLabel *result_;
  QAction *edit_, *delete_, *deleteAll_, *join_;
  QPushButton *apply_;
};
