// The values of one criterion: a page for each way of entering them.
#pragma once
#include "crm/CampaignViews.h"
#include "crm/Filters.h"
#include "crm/Groups.h"
#include "ui/TradForm.h"

class QCheckBox;
class QComboBox;
class QFormLayout;
class QLabel;
class QLineEdit;
class TGroupTree;

class TAddFilterOption : public TTradForm {
  Q_OBJECT
public:
  TAddFilterOption(TCRM &crm, TCrmGroups &groups, const TFilterOption &filter, QWidget *parent = nullptr);
  /// The criterion with its new values; none when it was cancelled.
  std::optional<TFilterOption> Execute();

private:
  void MakePage();
  void MakeTextPage();
  void MakeGroupPage();
  void MakeDatePage();
  void MakeCampaignPage();
  void MakeHitsPage();
  QComboBox *AddList(const char *name, const std::string &label);
  QLineEdit *AddCount(const char *name, const char *label, const std::string &value);
  void AddCampaigns(QComboBox &list, int64_t chosen);
  void ShowLinks();
  void ShowWhatIsNeeded();
  std::string Problem() const; // the key of its text; empty when all is well
  void Take();                 // what the person has entered
  bool IsMostBelowLeast() const;
  void Accept();

  TCRM &crm_;
  TCrmGroups &groups_;
  TCampaignViews campaigns_;
  TFilterOption filter_;
  QFormLayout *page_;
  // Those of the criterion's kind
  QComboBox *list_ = nullptr, *links_ = nullptr;
  QLineEdit *text_ = nullptr;
  QLabel *maskHelp_ = nullptr;
  QCheckBox *neverSent_ = nullptr;
  QLineEdit *first_ = nullptr, *last_ = nullptr; // days
  QLineEdit *least_ = nullptr, *most_ = nullptr;
  TGroupTree *tree_ = nullptr;
};
