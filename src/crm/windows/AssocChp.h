// Which columns of a list fill which fields of the contacts, and which groups the people are put in.
#pragma once
#include "crm/ContactImport.h"
#include "ui/TradForm.h"

class QComboBox;
class QLabel;
class QTreeWidget;
class TPropertyEditLink;

class TAssocChp : public TTradForm {
  Q_OBJECT
public:
  /// `source` names the list for people.
  TAssocChp(TCRM &crm, TCrmGroups &groups, const TDataList &list, const std::string &source);
  /// What goes where; none when it was cancelled.
  std::optional<TImportChoice> Execute();
  bool HasChangedGroups() const { return hasChangedGroups_; }

private:
  QWidget *MakePreview(const TDataList &list);
  QWidget *MakeGroups();
  void ShowMapping();
  void ShowSource(int row);
  void ChooseGroups();
  void ShowGroups();
  void Accept();

  TCRM &crm_;
  TCrmGroups &groups_;
  TImportChoice choice_;
  QTreeWidget *tree_;
  TPropertyEditLink *editor_;
  QLabel *groupNames_;
  QComboBox *mode_;
  bool hasChangedGroups_ = false;
};
