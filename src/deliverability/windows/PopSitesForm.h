// The mailboxes that receive bounces: their settings, and collecting from one or all of them.
#pragma once
#include "deliverability/Collections.h"
#include "ui/SitesForm.h"

class QCheckBox;
class QLabel;
class QLineEdit;
class QRadioButton;
class TNumberEdit;
class TWorkspace;

class TPOPSitesForm : public TSitesForm {
  Q_OBJECT
public:
  /// `keep`: what is collected completes the list of bounces, else it replaces what was collected before.
  TPOPSitesForm(TWorkspace &workspace, bool keep);
  /// Shows it, and stores the accounts when it is closed.
  void Run();

private:
  QWidget *MakeFields();
  std::vector<std::string> Names() const override;
  /// Mostly bounces come back to the mailbox that sends. Its password is typed again: the server here is another one.
  void AddSite() override;
  void DeleteSite(int index) override { sites_.Sites.erase(sites_.Sites.begin() + index); }
  void Rename(int index, const std::string &name) override { sites_.Sites[static_cast<size_t>(index)].NickName = name; }
  void ShowSite() override;
  void TakeSite() override;
  void Collect(bool all);

  TWorkspace &workspace_;
  TPOPSites sites_;
  const std::string path_;
  bool keep_;
  QLineEdit *name_, *host_, *user_, *password_;
  TNumberEdit *port_, *timeOut_;
  QCheckBox *delete_;
  QLabel *deleteHint_;
  QRadioButton *apop_, *normal_;
  QPushButton *one_, *all_;
};
