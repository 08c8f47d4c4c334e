#include "deliverability/windows/PopSitesForm.h"
#include "base/Errors.h"
#include "deliverability/windows/CollectionForm.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/NumberEdit.h"
#include "ui/PostOnce.h"
#include <QCheckBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QRadioButton>

namespace {

template <class TWidget> TWidget *Named(const char *name) {
  const auto widget = new TWidget;
  widget->setObjectName(name);
  return widget;
}

} // namespace

TPOPSitesForm::TPOPSitesForm(TSession &session, TCollections &collections, bool keep)
    : TTradForm("POPSitesForm"), session_(session), collections_(collections),
      path_(session.Folders.ApplicationData() + TPOPSites::FileName), keep_(keep) {
  const auto middle = new QHBoxLayout;
  middle->setSpacing(Space::Group);
  middle->addWidget(MakeList());
  middle->addWidget(MakeFields(), 1);
  const auto buttons = new QHBoxLayout;
  const auto add = [&](const char *name, std::function<void()> run) {
    const auto button = Named<QPushButton>(name);
    button->setAutoDefault(false);
    connect(button, &QPushButton::clicked, this, [this, run = std::move(run)] { PostOnce(this, "command", run); });
    buttons->addWidget(button);
    return button;
  };
  one_ = add("acGetBouncesOneSite", [this] { Collect(false); });
  all_ = add("acGetBouncesAllSites", [this] { Collect(true); });
  buttons->addStretch();
  add("BtnClose", [this] { accept(); });
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Page);
  column->addLayout(middle);
  column->addLayout(buttons);
  TradControls();
}

QWidget *TPOPSitesForm::MakeList() {
  list_ = Named<QListWidget>("lbSites");
  list_->setMinimumWidth(200);
  const auto button = [this](const char *name, const char *icon, auto run) {
    const auto made = Named<QPushButton>(name);
    made->setIcon(Icon(icon));
    made->setAutoDefault(false);
    connect(made, &QPushButton::clicked, this,
            [this, run] { PostOnce(this, "command", [this, run] { (this->*run)(); }); });
    return made;
  };
  const auto row = new QHBoxLayout;
  row->addWidget(button("acNewSite", "plus", &TPOPSitesForm::Add));
  row->addWidget(remove_ = button("acDeleteSite", "trash", &TPOPSitesForm::Delete));
  const auto panel = new QWidget;
  const auto column = new QVBoxLayout(panel);
  column->setContentsMargins(0, 0, 0, 0);
  column->addWidget(list_, 1);
  column->addLayout(row);
  connect(list_, &QListWidget::currentRowChanged, this, &TPOPSitesForm::ShowSite);
  return panel;
}

QWidget *TPOPSitesForm::MakeFields() {
  fields_ = new QWidget;
  const auto form = new QFormLayout(fields_);
  form->setContentsMargins(0, 0, 0, 0);
  form->setHorizontalSpacing(Space::Group);
  form->setVerticalSpacing(Space::Row);
  const auto add = [form](const char *label, QWidget *field) {
    const auto text = Named<QLabel>(label);
    text->setBuddy(field);
    form->addRow(text, field);
  };
  add("lblNickName", name_ = Named<QLineEdit>("edNickName"));
  add("lblHostName", host_ = Named<QLineEdit>("edHostName"));
  add("lblHostPort", port_ = Named<TNumberEdit>("edHostPort"));
  port_->setRange(1, 65535);
  add("lblUserName", user_ = Named<QLineEdit>("edUserName"));
  add("lblPassword", password_ = Named<QLineEdit>("edPassword"));
  password_->setEchoMode(QLineEdit::Password);
  form->addRow("", normal_ = Named<QRadioButton>("rbNormal"));
  form->addRow("", apop_ = Named<QRadioButton>("rbAPOP"));
  add("lblTimeOut", timeOut_ = Named<TNumberEdit>("edTimeOut"));
  timeOut_->setRange(0, 3600);
  form->addRow("", delete_ = Named<QCheckBox>("cbDeleteIfNPAI"));
  const auto hint = Named<QLabel>("lblDeleteHint");
  hint->setWordWrap(true);
  hint->setForegroundRole(QPalette::PlaceholderText);
  hint->setMinimumWidth(340);
  form->addRow("", hint);

  for (const QLineEdit *field : {name_, host_, user_, password_})
    connect(field, &QLineEdit::textEdited, this, &TPOPSitesForm::TakeSite);
  for (const TNumberEdit *field : {port_, timeOut_})
    connect(field, &QSpinBox::valueChanged, this, &TPOPSitesForm::TakeSite);
  for (const QAbstractButton *box : std::initializer_list<QAbstractButton *>{apop_, delete_})
    connect(box, &QAbstractButton::toggled, this, &TPOPSitesForm::TakeSite);
  return fields_;
}

TPOPSite *TPOPSitesForm::Site() {
  const int row = list_->currentRow();
  return row >= 0 && row < static_cast<int>(sites_.Sites.size()) ? &sites_.Sites[static_cast<size_t>(row)] : nullptr;
}

void TPOPSitesForm::FillList(int selected) {
  list_->clear();
  for (const TPOPSite &site : sites_.Sites)
    list_->addItem(new QListWidgetItem(Icon("mailbox"), QString::fromStdString(site.NickName)));
  list_->setCurrentRow(std::min(selected, list_->count() - 1));
  ShowSite();
}

void TPOPSitesForm::ShowSite() {
  isShowing_ = true;
  const TPOPSite *const chosen = Site();
  const TPOPSite site = chosen ? *chosen : TPOPSite();
  name_->setText(QString::fromStdString(site.NickName));
  host_->setText(QString::fromStdString(site.HostName));
  port_->setValue(site.HostPort);
  user_->setText(QString::fromStdString(site.UserName));
  password_->setText(QString::fromStdString(site.ClearPassword()));
  (site.AuthenticateMode == TPOPAuthenticateMode::PamAPOP ? apop_ : normal_)->setChecked(true);
  timeOut_->setValue(site.TimeOutSeconds());
  delete_->setChecked(site.DeleteIfNPAI);
  for (QWidget *widget : std::initializer_list<QWidget *>{fields_, remove_, one_}) widget->setEnabled(chosen);
  all_->setEnabled(!sites_.Sites.empty());
  isShowing_ = false;
}

void TPOPSitesForm::TakeSite() {
  TPOPSite *const site = Site();
  if (!site || isShowing_) return;
  site->NickName = name_->text().toStdString();
  site->HostName = host_->text().toStdString();
  site->HostPort = static_cast<uint16_t>(port_->value());
  site->UserName = user_->text().toStdString();
  site->SetClearPassword(password_->text().toStdString());
  site->AuthenticateMode = apop_->isChecked() ? TPOPAuthenticateMode::PamAPOP : TPOPAuthenticateMode::PamNormal;
  site->SetTimeOutSeconds(timeOut_->value());
  site->DeleteIfNPAI = delete_->isChecked();
  list_->currentItem()->setText(name_->text());
}

void TPOPSitesForm::Add() {
  sites_.AddSite();
  FillList(static_cast<int>(sites_.Sites.size()) - 1);
  name_->setFocus();
  name_->selectAll();
}

void TPOPSitesForm::Delete() {
  const TPOPSite *const site = Site();
  if (!site) return;
  const TQuestion question{.text = LocFormat("qsDeleteSiteFromManagerConfirmation", site->NickName),
                           .caption = Loc("qsDialogCaptionAttention"),
                           .buttons = Buttons::YesNo,
                           .picture = Picture::Question,
                           .destroys = true};
  if (session_.Ask.Ask(question).button != Modal::Yes) return;
  const int row = list_->currentRow();
  sites_.Sites.erase(sites_.Sites.begin() + row);
  FillList(row);
}

void TPOPSitesForm::Collect(bool all) {
  TBouncesRequest request{.Keep = keep_};
  for (const TPOPSite &site : sites_.Sites)
    if (all || &site == Site()) request.Accounts.push_back(site.Account());
  if (request.Accounts.empty()) return;
  Save(); // what was typed has been tried: it isn't to be typed again
  TCollectionForm form(collections_, [](const TBouncesResults &results) { return BounceReport(results, false); });
  const bool wentWell = form.Run([&](TCollections::TCallbacks callbacks) {
    return collections_.UpdateBounces(std::move(request), std::move(callbacks));
  });
  keep_ |= wentWell; // one account after the other mustn't replace what the first has brought
}

void TPOPSitesForm::Save() {
  try {
    sites_.Save(path_);
  } catch (const ETovarelle &error) {
    session_.Ask.Tell(error.what(), Picture::Error);
  }
}

void TPOPSitesForm::Run() {
  if (!sites_.Load(path_)) session_.Ask.Tell(LocFormat("qsPopSitesDamaged", path_ + ".damaged"), Picture::Error);
  FillList(0);
  ShowModal();
  Save();
}
