/*
 * Edits the accounts of the mailboxes and collects bounces from the selected one or from all. Run
 * loads the accounts from path_, fills the list and stores them when the form is closed. In
 * between, ShowSite copies the account at Index() into the fields and TakeSite copies the fields
 * back, so the rows of the list and sites_.Sites must keep the same order. Collect stores the
 * accounts before it connects, then lets a TCollectionForm run the request. keep_ carries over
 * from one collection to the next, so that their results add up.
 */
#include "deliverability/windows/PopSitesForm.h"
#include "base/Errors.h"
#include "deliverability/windows/CollectionForm.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "ui/NumberEdit.h"
#include "workspace/Workspace.h"
#include <QCheckBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>

// Serves both as the least width of the hint and as the width its height is worked out for; the
// two have to agree.
constexpr int HintWidth = 340;

TPOPSitesForm::TPOPSitesForm(TWorkspace &workspace, bool keep)
    : TSitesForm("POPSitesForm", workspace.Ask, "mailbox"), workspace_(workspace),
      path_(workspace.Folders.ApplicationData() + TPOPSites::FileName), keep_(keep) {
  // Both buttons must exist before the list is filled, since ShowSite enables or disables them.
  one_ = AddButton("acGetBouncesOneSite", [this] { Collect(false); });
  all_ = AddButton("acGetBouncesAllSites", [this] { Collect(true); });
  Build(MakeFields(), "acNewSite", "acDeleteSite");
  deleteHint_->setMinimumHeight(
      deleteHint_->heightForWidth(HintWidth)); // beside other fields it would lose its last line
}

QWidget *TPOPSitesForm::MakeFields() {
  const auto fields = new QWidget;
  const auto form = new QFormLayout(fields);
  form->setContentsMargins(0, 0, 0, 0);
  form->setHorizontalSpacing(Space::Group);
  form->setVerticalSpacing(Space::Row);
  // NameField and name_ are the same edit: the first is for the base class, the second for the
  // methods here.
  AddRow(*form, "lblNickName", NameField = name_ = Named<QLineEdit>("edNickName"));
  AddRow(*form, "lblHostName", host_ = Named<QLineEdit>("edHostName"));
  AddRow(*form, "lblHostPort", port_ = Named<TNumberEdit>("edHostPort"));
  // The range fits uint16_t, so the cast in TakeSite loses nothing.
  port_->setRange(1, 65535);
  AddRow(*form, "lblUserName", user_ = Named<QLineEdit>("edUserName"));
  AddRow(*form, "lblPassword", password_ = Named<QLineEdit>("edPassword"));
  password_->setEchoMode(QLineEdit::Password);
  form->addRow("", normal_ = Named<QRadioButton>("rbNormal"));
  form->addRow("", apop_ = Named<QRadioButton>("rbAPOP"));
  AddRow(*form, "lblTimeOut", timeOut_ = Named<TNumberEdit>("edTimeOut"));
  timeOut_->setRange(0, 3600);
  form->addRow("", delete_ = Named<QCheckBox>("cbDeleteIfNPAI"));
  deleteHint_ = Named<QLabel>("lblDeleteHint");
  deleteHint_->setWordWrap(true);
  deleteHint_->setForegroundRole(QPalette::PlaceholderText);
  deleteHint_->setMinimumWidth(HintWidth);
  form->addRow("", deleteHint_);

  // textEdited comes from typing alone, whereas valueChanged and toggled below also fire when
  // ShowSite sets the fields.
  for (const QLineEdit *field : {name_, host_, user_, password_})
    connect(field, &QLineEdit::textEdited, this, &TPOPSitesForm::FieldChanged);
  for (const TNumberEdit *field : {port_, timeOut_})
    connect(field, &QSpinBox::valueChanged, this, &TPOPSitesForm::FieldChanged);
  // One of the two radio buttons is enough: they exclude each other, so choosing normal_ toggles
  // apop_ as well.
  for (const QAbstractButton *box : std::initializer_list<QAbstractButton *>{apop_, delete_})
    connect(box, &QAbstractButton::toggled, this, &TPOPSitesForm::FieldChanged);
  return fields;
}

std::vector<std::string> TPOPSitesForm::Names() const {
  std::vector<std::string> names;
  for (const TPOPSite &site : sites_.Sites) names.push_back(site.NickName);
  return names;
}

void TPOPSitesForm::AddSite() { sites_.AddSite().UserName = workspace_.Campaign.Preferences.Smtp.UserName; }

void TPOPSitesForm::ShowSite() {
  // Without a selection the fields show the defaults of a new TPOPSite. It is a copy, because
  // filling the fields can already signal FieldChanged, and the values still to be shown mustn't
  // depend on what that does.
  const TPOPSite site = Index() >= 0 ? sites_.Sites[static_cast<size_t>(Index())] : TPOPSite();
  name_->setText(QString::fromStdString(site.NickName));
  host_->setText(QString::fromStdString(site.HostName));
  port_->setValue(site.HostPort);
  user_->setText(QString::fromStdString(site.UserName));
  password_->setText(QString::fromStdString(site.ClearPassword()));
  (site.AuthenticateMode == TPOPAuthenticateMode::PamAPOP ? apop_ : normal_)->setChecked(true);
  timeOut_->setValue(site.TimeOutSeconds());
  delete_->setChecked(site.DeleteIfNPAI);
  one_->setEnabled(Index() >= 0);
  all_->setEnabled(!sites_.Sites.empty());
}

// Needs a selected account: an Index() of -1 would become a huge subscript.
void TPOPSitesForm::TakeSite() {
  TPOPSite &site = sites_.Sites[static_cast<size_t>(Index())];
  site.NickName = name_->text().toStdString();
  site.HostName = host_->text().toStdString();
  site.HostPort = static_cast<uint16_t>(port_->value());
  site.UserName = user_->text().toStdString();
  site.SetClearPassword(password_->text().toStdString());
  site.AuthenticateMode = apop_->isChecked() ? TPOPAuthenticateMode::PamAPOP : TPOPAuthenticateMode::PamNormal;
  site.SetTimeOutSeconds(timeOut_->value());
  site.DeleteIfNPAI = delete_->isChecked();
}

void TPOPSitesForm::Collect(bool all) {
  TBouncesRequest request{.Keep = keep_};
  // The accounts are gathered before the save below, which may alter the list. Without a
  // selection, collecting from one finds none and ends here; past the check there is at least one
  // account.
  for (size_t i = 0; i < sites_.Sites.size(); ++i)
    if (all || static_cast<int>(i) == Index()) request.Accounts.push_back(sites_.Sites[i].Account());
  if (request.Accounts.empty()) return;
  // When all are collected there may be no selection, and then the first account stands in. Its
  // name, not its index, finds it again after the save.
  const std::string name = sites_.Sites[static_cast<size_t>(std::max(0, Index()))].NickName;
  try {
    sites_.Save(path_, &workspace_.Ask); // what was typed has been tried: it isn't to be typed again
  } catch (const EAbort &) {
    // An abort gives up the collection too. Another failure is only told, and the collection goes
    // on with the accounts already gathered.
    return;
  } catch (const ETovarelle &error) {
    workspace_.Ask.Tell(error.what(), Picture::Error);
  }
  FillList(std::max(0, sites_.ExistsNickName(name))); // other programs may have added some
  TCollectionForm form(workspace_, [](const TBouncesResults &results) { return BounceReport(results, false); });
  // The request is moved away, so this function can serve for one call only.
  const bool wentWell = form.Run([&](TCollections::TCallbacks callbacks) {
    return workspace_.Collections.UpdateBounces(std::move(request), std::move(callbacks));
  });
  // A failed collection never resets keep_. Starting from false, it stays false until one
  // succeeds, and from then on further results are added.
  keep_ |= wentWell; // one account after the other mustn't replace what the first has brought
}

void TPOPSitesForm::Run() {
  // Damaged accounts are reported, but the form opens all the same.
  if (!sites_.Load(path_)) workspace_.Ask.Tell(LocFormat("qsPopSitesDamaged", path_ + ".damaged"), Picture::Error);
  FillList(0);
  ShowUntilStored([this] { sites_.Save(path_, &workspace_.Ask); });
}
