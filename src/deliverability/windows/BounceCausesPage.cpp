#include "deliverability/windows/BounceCausesPage.h"
#include "deliverability/Blacklists.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/NumberEdit.h"
#include "workspace/Workspace.h"
#include <QCheckBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QScrollArea>
#include <algorithm>

namespace {
constexpr int MostDays = 3650;
}

TBounceCausesPage::TBounceCausesPage(TWorkspace &workspace)
    : file_(workspace.Folders.ApplicationData() + "Options.Ini") {
  TBlacklists &lists = workspace.Blacklists;
  lists.Load();
  settings_ = LoadRoutingBouncesConfig(TIni::FromFile(file_), lists.Causes);
  const auto hint = new QLabel(QString::fromStdString(Loc("qsConfigRoutingBounceCauses")));
  hint->setWordWrap(true);
  hint->setForegroundRole(QPalette::PlaceholderText);
  const auto list = new QWidget;
  const auto rows = new QVBoxLayout(list);
  rows->setContentsMargins(0, 0, Space::Near, 0);
  rows->setSpacing(Space::Row);
  for (const TBounceCause &cause : lists.Causes.Causes())
    for (TRoutingCauseSetting &setting : settings_)
      if (EqualNoCase(setting.Cause, cause.Name)) rows->addWidget(MakeCause(cause, setting));
  rows->addStretch();
  const auto scroll = new QScrollArea;
  scroll->setFrameShape(QFrame::NoFrame);
  scroll->setWidgetResizable(true);
  scroll->setWidget(list);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(2, 2, 2, 2);
  column->setSpacing(Space::Group);
  column->addWidget(hint);
  column->addWidget(scroll, 1);
}

QWidget *TBounceCausesPage::MakeCause(const TBounceCause &cause, TRoutingCauseSetting &setting) {
  const auto panel = new QWidget;
  const auto row = new QHBoxLayout(panel);
  row->setContentsMargins(0, 0, 0, 0);
  row->setSpacing(Space::Near);
  const auto picture = new QLabel;
  picture->setPixmap(IconPixmap(cause.Hard ? "x-circle" : "clock-countdown", Size::Icon, devicePixelRatioF(),
                                cause.Hard ? Tone::Danger : Tone::Warning));
  row->addWidget(picture);
  const auto name = new QLabel(QString::fromStdString(Loc(cause.Name)));
  name->setMinimumWidth(170);
  row->addWidget(name, 1);
  if (!cause.Configurable) {
    const auto fixed = new QLabel(QString::fromStdString(Loc("qsCannotEditParameters")));
    fixed->setForegroundRole(QPalette::PlaceholderText);
    row->addWidget(fixed);
    return panel;
  }
  const auto active = new QCheckBox(QString::fromStdString(Loc("qsExpiresAfter")));
  const auto days = new TNumberEdit;
  days->setRange(1, MostDays);
  days->setValue(setting.Days);
  days->setEnabled(setting.Active);
  days->setAccessibleName(name->text());
  active->setChecked(setting.Active);
  active->setAccessibleName(name->text() + ": " + active->text());
  connect(active, &QCheckBox::toggled, days, &QWidget::setEnabled);
  row->addWidget(active);
  row->addWidget(days);
  const auto unit = new QLabel;
  const auto nameUnit = [unit](int count) {
    unit->setText(QString::fromStdString(Loc(count == 1 ? "qsDayAfter" : "qsDaysAfter")));
  };
  int width = 0; // the fields stand below each other
  for (const int count : {1, 2}) {
    nameUnit(count);
    width = std::max(width, unit->sizeHint().width());
  }
  unit->setMinimumWidth(width);
  nameUnit(days->value());
  connect(days, &TNumberEdit::valueChanged, unit, nameUnit);
  row->addWidget(unit);
  fields_.push_back({&setting, active, days});
  return panel;
}

void TBounceCausesPage::Apply() {
  for (const auto &[setting, active, days] : fields_) {
    setting->Active = active->isChecked();
    setting->Days = days->value();
  }
  TIni options = TIni::FromFile(file_);
  SaveRoutingBouncesConfig(options, settings_);
  options.SaveTo(file_);
}
