// The mailboxes that receive bounces: their settings, and collecting from one or all of them.
#pragma once
#include "deliverability/Collections.h"
#include "ui/TradForm.h"

class QCheckBox;
class QLineEdit;
class QListWidget;
class QPushButton;
class QRadioButton;
class TNumberEdit;

class TPOPSitesForm : public TTradForm {
  Q_OBJECT
public:
  /// `keep`: what is collected completes the list of bounces, else it replaces what was collected before.
  TPOPSitesForm(TSession &session, TCollections &collections, bool keep);
  /// Shows it, and stores the accounts when it is closed.
  void Run();

private:
  QWidget *MakeList();
  QWidget *MakeFields();
  TPOPSite *Site();
  void FillList(int selected);
  void ShowSite();
  void TakeSite();
  void Add();
  void Delete();
  void Collect(bool all);
  void Save();

  TSession &session_;
  TCollections &collections_;
  TPOPSites sites_;
  const std::string path_;
  bool keep_, isShowing_ = false;
  QListWidget *list_;
  QWidget *fields_;
  QLineEdit *name_, *host_, *user_, *password_;
  TNumberEdit *port_, *timeOut_;
  QCheckBox *delete_;
  QRadioButton *apop_, *normal_;
  QPushButton *remove_, *one_, *all_;
};
