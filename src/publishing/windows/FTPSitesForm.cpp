/*
 * Edits a private copy of the session's upload sites and hands it back once the window is closed.
 * ShowFTPSites fetches the current list, fills the form and stores the result; in between, the
 * base form works through the overrides, which all use the same index into sites_. ShowSite
 * carries a site into the fields and TakeSite carries the fields back, with port, folders, retries
 * and timeout passing through the site's own setters. Index() is negative while no site is chosen.
 */
#include "publishing/windows/FTPSitesForm.h"
#include "base/Errors.h"
#include "publishing/SiteUploads.h"
#include "session/ChangedSites.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include <QButtonGroup>
#include <QCheckBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <algorithm>

// ShowSite enables test_, so the button has to exist before a site is shown. MakeFields is an
// argument of Build and so has finished, with the field pointers set, before Build begins.
TFTPSitesForm::TFTPSitesForm(TSession &session)
    : TSitesForm("FTPSitesForm", session.Ask, "hard-drives"), session_(session) {
  test_ = AddButton("acTestSite", [this] { Test(); });
  Build(MakeFields(), "acNewSite", "acDelSite");
}

QWidget *TFTPSitesForm::MakeFields() {
  const auto fields = new QWidget;
  const auto form = new QFormLayout(fields);
  form->setContentsMargins(0, 0, 0, 0);
  form->setHorizontalSpacing(Space::Group);
  form->setVerticalSpacing(Space::Row);
  // Takes the pointers by reference, so that one call builds a row and fills both members.
  const auto pair = [this, form](const char *group, QRadioButton *&first, const char *firstName, QRadioButton *&second,
                                 const char *secondName) {
    // Radio buttons exclude each other within one parent. A widget for each pair keeps the login
    // choice apart from the mode choice.
    const auto both = new QWidget;
    const auto row = new QHBoxLayout(both);
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(first = Named<QRadioButton>(firstName));
    row->addWidget(second = Named<QRadioButton>(secondName));
    row->addStretch();
    form->addRow(Named<QLabel>(group), both);
    // One connection is enough: whichever of the two is clicked, the first one changes its state.
    connect(first, &QAbstractButton::toggled, this, &TFTPSitesForm::FieldChanged);
  };
  AddRow(*form, "lblNickName", NameField = name_ = Named<QLineEdit>("EdNickName"));
  AddRow(*form, "lblHostName", host_ = Named<QLineEdit>("edHostName"));
  AddRow(*form, "lblSiteFolder", folder_ = Named<QLineEdit>("edSiteFolder"));
  AddRow(*form, "lblWebAccessPath", web_ = Named<QLineEdit>("edWebAccessPath"));
  pair("lblAuth", normal_, "rbAuthNormal", anonymous_, "rbAuthAnonymous");
  AddRow(*form, "lblUserName", user_ = Named<QLineEdit>("edUserName"));
  AddRow(*form, "lblPassword", password_ = Named<QLineEdit>("edPassword"));
  password_->setEchoMode(QLineEdit::Password);
  form->addRow("", notSaved_ = Named<QCheckBox>("cbAuthenticateNotSaved"));
  pair("lblMode", passive_, "rbPassive", active_, "rbActive");
  AddRow(*form, "lblHostPort", port_ = Named<QLineEdit>("edHostPort"));
  AddRow(*form, "lblRetry", retry_ = Named<QLineEdit>("edRetry"));
  AddRow(*form, "lblTimeOut", timeOut_ = Named<QLineEdit>("edTimeOut"));
  port_->setMaxLength(6);
  for (QLineEdit *field : {port_, retry_, timeOut_}) field->setMaximumWidth(90);
  name_->setMinimumWidth(320);

  // textEdited comes only from typing, not from setText, so filling these fields from a site
  // doesn't report a change.
  for (const QLineEdit *field : {name_, host_, port_, folder_, web_, user_, password_, retry_, timeOut_})
    connect(field, &QLineEdit::textEdited, this, &TFTPSitesForm::FieldChanged);
  // Shows what the setters have made of the text only when the field is left or Enter is pressed.
  // Doing it at each key would rewrite the text under the cursor.
  for (const QLineEdit *field : {port_, folder_, web_, retry_, timeOut_})
    connect(field, &QLineEdit::editingFinished, this, [this] {
      if (Index() >= 0) ShowCorrected(sites_.Sites[static_cast<size_t>(Index())]);
    });
  connect(notSaved_, &QAbstractButton::toggled, this, &TFTPSitesForm::FieldChanged);
  return fields;
}

// In the order of sites_.Sites, since Index() is used as a subscript there.
std::vector<std::string> TFTPSitesForm::Names() const {
  std::vector<std::string> names;
  for (const TUploadFtpSite &site : sites_.Sites) names.push_back(site.NickName);
  return names;
}

void TFTPSitesForm::ShowSite() {
  // A copy, because setChecked below emits toggled and so reaches FieldChanged while half of the
  // fields still hold the previous site. With none chosen, a default site fills the fields.
  const TUploadFtpSite site = Index() >= 0 ? sites_.Sites[static_cast<size_t>(Index())] : TUploadFtpSite();
  name_->setText(QString::fromStdString(site.NickName));
  host_->setText(QString::fromStdString(site.HostName));
  ShowCorrected(site);
  (site.AuthenticateMode == TFtpAuthenticateMode::famNormal ? normal_ : anonymous_)->setChecked(true);
  (site.TransfertMode == TFtpTransfertMode::ftmActive ? active_ : passive_)->setChecked(true);
  notSaved_->setChecked(site.AuthenticateNotSaved);
  user_->setText(QString::fromStdString(site.UserName));
  password_->setText(QString::fromStdString(site.ClearPassword()));
  test_->setEnabled(Index() >= 0);
  // Comes after the radio buttons and the tick are set, because it reads them.
  EnableLogin();
}

// Covers just the fields that TakeSite passes through a setter; the others are kept as typed.
void TFTPSitesForm::ShowCorrected(const TUploadFtpSite &site) {
  port_->setText(QString::number(site.HostPort));
  folder_->setText(QString::fromStdString(site.HostFolder));
  web_->setText(QString::fromStdString(site.HostWebFolder));
  retry_->setText(QString::number(site.NbRetry));
  timeOut_->setText(QString::number(site.Timeout));
}

// With normal login and the tick set, only the tick box stays enabled; with anonymous login all
// three are disabled. Nothing is cleared here.
void TFTPSitesForm::EnableLogin() {
  const bool isNormal = normal_->isChecked(), isKept = isNormal && !notSaved_->isChecked();
  notSaved_->setEnabled(isNormal);
  user_->setEnabled(isKept);
  password_->setEnabled(isKept);
}

// Needs a chosen site: the index isn't checked.
void TFTPSitesForm::TakeSite() {
  TUploadFtpSite &site = sites_.Sites[static_cast<size_t>(Index())];
  // Has to come before the fields are read below, so that a login which isn't to be saved is
  // stored as empty.
  if (notSaved_->isChecked()) {
    user_->clear();
    password_->clear();
  }
  EnableLogin();
  site.NickName = name_->text().toStdString();
  site.HostName = host_->text().toStdString();
  site.SetPort(port_->text().toStdString());
  site.SetFolder(folder_->text().toStdString());
  site.SetWebFolder(web_->text().toStdString());
  site.SetRetries(retry_->text().toStdString());
  site.SetTimeout(timeOut_->text().toStdString());
  site.AuthenticateMode = normal_->isChecked() ? TFtpAuthenticateMode::famNormal : TFtpAuthenticateMode::famAnonymous;
  site.TransfertMode = active_->isChecked() ? TFtpTransfertMode::ftmActive : TFtpTransfertMode::ftmPassive;
  site.AuthenticateNotSaved = notSaved_->isChecked();
  site.UserName = user_->text().toStdString();
  site.SetClearPassword(password_->text().toStdString());
}

void TFTPSitesForm::Test() {
  if (Index() < 0) return;
  // This is the form's copy, so the test covers changes that haven't been stored yet.
  const TUploadFtpSite &site = sites_.Sites[static_cast<size_t>(Index())];
  const auto tell = [&](const std::string &text, int picture) {
    session_.Ask.Ask({.text = text, .caption = Loc("qsDialogCaptionAttention"), .picture = picture});
  };
  // Without both folders no connection is tried.
  if (site.HostFolder.empty() || site.HostWebFolder.empty())
    return tell(LocFormat("qsSiteHaveWrongParameters", site.NickName), Picture::Error);
  const TSiteTest test = TestSite(session_, site);
  // When the test was given up, no message follows.
  if (test.GaveUp) return;
  if (test.IsOk) return tell(LocFormat("qsSiteIsOK", site.NickName), Picture::Information);
  tell(LocFormat("qsSiteIsErroneous", site.NickName) + (test.Error.empty() ? "" : "|" + test.Error), Picture::Error);
}

std::string TFTPSitesForm::ShowFTPSites(const std::string &nickName) {
  session_.UploadSites.TakeOthers();
  sites_ = session_.UploadSites;
  // A name that isn't found gives a negative index, which becomes 0, the first site.
  FillList(std::max(0, sites_.ExistsNickName(nickName)));
  TSiteNames names;
  // names is filled while storing and read only afterwards, to turn the name asked for into the
  // one the site has now.
  ShowUntilStored([&] { names = StoreChangedSites(session_, sites_, Renamed()); });
  return NameNow(names, nickName);
}
