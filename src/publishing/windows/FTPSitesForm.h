// The FTP sites on which people publish: their settings, and a test of one.
#pragma once
#include "session/Session.h"
#include "session/UploadSites.h"
#include "ui/SitesForm.h"

class QCheckBox;
class QLineEdit;
class QRadioButton;

class TFTPSitesForm : public TSitesForm {
  Q_OBJECT
public:
  explicit TFTPSitesForm(TSession &session);
  /// Shows it with this site chosen, else with the first, and stores the sites when it is closed.
  /// Gives the name that the site has afterwards.
  std::string ShowFTPSites(const std::string &nickName = "");

private:
  QWidget *MakeFields();
  std::vector<std::string> Names() const override;
  void AddSite() override { sites_.AddSite(); }
  void DeleteSite(int index) override { sites_.Sites.erase(sites_.Sites.begin() + index); }
  void Rename(int index, const std::string &name) override { sites_.Sites[static_cast<size_t>(index)].NickName = name; }
  void ShowSite() override;
  void TakeSite() override;
  void EnableLogin();
  /// The form in which they are kept.
  void ShowCorrected(const TUploadFtpSite &site);
  void Test();

  TSession &session_;
  TUploadSites sites_;
  QLineEdit *name_, *host_, *port_, *folder_, *web_, *user_, *password_, *retry_, *timeOut_;
  QRadioButton *anonymous_, *normal_, *passive_, *active_;
  QCheckBox *notSaved_;
  QPushButton *test_;
};
