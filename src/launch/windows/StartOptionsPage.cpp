/*
 * Builds the page in three groups, fetching, archiving and backups, one below the other in
 * column_. Boxes for plain bool options are kept in boxes_ with the option they stand for, so
 * Apply can write them in one loop; the fields with numbers and choices are written one by one.
 * Changes to the fields reach the options in Apply alone, while the two buttons act at once. The
 * texts are filled in last, when the named widgets exist.
 */
#include "launch/windows/StartOptionsPage.h"
#include "deliverability/Blacklists.h"
#include "deliverability/windows/PopSitesForm.h"
#include "launch/RestoreBackup.h"
#include "ui/FormTexts.h"
#include "ui/Look.h"
#include "ui/NumberEdit.h"
#include "ui/PostOnce.h"
#include "workspace/Workspace.h"
#include <QCheckBox>
#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>
#include <algorithm>

namespace {
constexpr int UsuallyKept = 20, MostCampaigns = 9999, MostBackups = 365;
}

TStartOptionsPage::TStartOptionsPage(TWorkspace &workspace)
    : workspace_(workspace), column_(new QVBoxLayout(this)), campaigns_(new TNumberEdit), backups_(new TNumberEdit),
      period_(new QComboBox), action_(new QComboBox) {
  column_->setContentsMargins(2, 2, 2, 2);
  column_->setSpacing(Space::Near);
  AddFetching();
  AddArchiving();
  AddBackups();
  column_->addStretch();
  (new TFormTexts(this, "StartOptionsPage"))->Fill();
}

void TStartOptionsPage::AddHeading(const char *name) {
  const auto heading = new QLabel;
  heading->setObjectName(name);
  heading->setFont(Face(Type::Strong));
  // The first heading gets no space above it.
  if (column_->count()) column_->addSpacing(Space::Near);
  column_->addWidget(heading);
}

QCheckBox *TStartOptionsPage::AddBox(const char *name, bool isChecked, const std::vector<QWidget *> &beside) {
  const auto box = new QCheckBox;
  box->setObjectName(name);
  box->setChecked(isChecked);
  const auto row = new QHBoxLayout;
  row->setSpacing(Space::Near);
  row->addWidget(box);
  for (const auto widget : beside) row->addWidget(widget);
  row->addStretch();
  column_->addLayout(row);
  return box;
}

void TStartOptionsPage::AddChoice(const char *name, QComboBox &choices, int count, int chosen) {
  const auto label = new QLabel;
  label->setObjectName(QString(name) + "Label");
  label->setBuddy(&choices);
  choices.setObjectName(name);
  // The number of entries is fixed here because Apply saves the index itself.
  for (int i = 0; i < count; ++i) choices.addItem(""); // their texts come later
  // A stored value out of range is drawn to the nearest entry: of four, 7 becomes 3 and -1 becomes
  // 0. Apply then saves the index shown.
  choices.setCurrentIndex(std::clamp(chosen, 0, count - 1));
  const auto row = new QHBoxLayout;
  row->setSpacing(Space::Near);
  row->addWidget(label);
  row->addWidget(&choices);
  row->addStretch();
  column_->addLayout(row);
}

void TStartOptionsPage::AddFetching() {
  const TOptions &options = workspace_.Options;
  AddHeading("Fetching");
  const auto accounts = new QPushButton;
  accounts->setObjectName("PopAccounts");
  accounts->setAutoDefault(false);
  connect(accounts, &QPushButton::clicked, this, [this] {
    PostOnce(this, "accounts", [this] {
      TPOPSitesForm(workspace_, true).Run();
      // The accounts may have been changed in the form, so the check follows its Run.
      workspace_.Blacklists.CheckFiles();
    });
  });
  using TBeside = std::vector<QWidget *>;
  // Each name serves as object name, and the rows appear in this order. The first row spells out
  // its tuple, since the type of the list is deduced from it; bare braces there wouldn't compile.
  for (const auto &[name, option, beside] :
       {std::tuple("OnLaunchDNLTracking", &TOptions::OnLaunchDNLTracking, TBeside()),
        {"OnLaunchDnlKDWBounces", &TOptions::OnLaunchDnlKDWBounces, {}},
        {"OnLaunchDnlPOPBounces", &TOptions::OnLaunchDnlPOPBounces, {accounts}},
        {"OnLaunchUPDSQLBlacklists", &TOptions::OnLaunchUPDSQLBlacklists, {}},
        {"CanUserCancel", &TOptions::CanUserCancel, {}}})
    boxes_.emplace_back(option, AddBox(name, options.*option, beside));
}

void TStartOptionsPage::AddArchiving() {
  const TOptions &options = workspace_.Options;
  AddHeading("Archiving");
  // One number holds both the switch and the amount: below 0 is off, while 0 is on and keeps the
  // number 0.
  const bool isOn = options.AutoSaveNbCampaigns >= 0;
  campaigns_->setObjectName("AutoSaveNbCampaigns");
  campaigns_->setRange(0, MostCampaigns);
  // When archiving is off there is no amount to show, so the field offers 20, ready for whoever
  // ticks the box.
  campaigns_->setValue(isOn ? options.AutoSaveNbCampaigns : UsuallyKept);
  archives_ = AddBox("AutoSave", isOn, {campaigns_});
  AddChoice("AutoSavePeriodicity", *period_, 4, options.AutoSavePeriodicity);
  AddChoice("AutoSaveAction", *action_, 3, options.AutoSaveAction);
  const auto enable = [this](bool on) {
    for (QWidget *field :
         {static_cast<QWidget *>(campaigns_), static_cast<QWidget *>(period_), static_cast<QWidget *>(action_)})
      field->setEnabled(on);
  };
  connect(archives_, &QCheckBox::toggled, this, enable);
  // The box got its state in AddBox, before the connection, so no signal has set the fields yet.
  enable(isOn);
}

void TStartOptionsPage::AddBackups() {
  const TOptions &options = workspace_.Options;
  AddHeading("Backups");
  backups_->setObjectName("BlacklistsKeepDaysArchives");
  backups_->setRange(1, MostBackups);
  backups_->setValue(options.BlacklistsKeepDaysArchives);
  const auto restore = new QPushButton;
  restore->setObjectName("RestoreLists");
  restore->setAutoDefault(false);
  connect(restore, &QPushButton::clicked, this,
          [this] { PostOnce(this, "restore", [this] { RestoreBackup(workspace_); }); });
  // The restore button stays usable when the box is off, for copies made earlier; the number of
  // days alone follows the box.
  const auto box = AddBox("BlacklistArchive", options.BlacklistArchive, {backups_, restore});
  boxes_.emplace_back(&TOptions::BlacklistArchive, box);
  connect(box, &QCheckBox::toggled, backups_, &QWidget::setEnabled);
  backups_->setEnabled(options.BlacklistArchive);
}

void TStartOptionsPage::Apply() {
  workspace_.Options.Change(workspace_.Folders.ApplicationData(), [this](TOptions &options) {
    for (const auto &[option, box] : boxes_) options.*option = box->isChecked();
    // Switching off overwrites the amount: 35 becomes -1, and the page shows 20 when it is opened
    // again. The period and the action are saved even when archiving is off.
    options.AutoSaveNbCampaigns = archives_->isChecked() ? campaigns_->value() : -1;
    options.AutoSavePeriodicity = period_->currentIndex();
    options.AutoSaveAction = action_->currentIndex();
    options.BlacklistsKeepDaysArchives = backups_->value();
  });
}
