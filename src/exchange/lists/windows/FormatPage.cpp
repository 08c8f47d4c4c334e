#include "exchange/lists/windows/FormatPage.h"
#include "exchange/lists/windows/LocText.h"
#include "exchange/lists/windows/SeparatorBox.h"
#include "shared/Ask.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QSpinBox>
#include <QVBoxLayout>

namespace {

constexpr int SqlItem = -1;

QLabel *AddRow(QFormLayout &form, const char *name, QWidget *field) {
  const auto label = new QLabel;
  label->setObjectName(name);
  label->setBuddy(field->focusProxy() ? field->focusProxy() : field);
  form.addRow(label, field);
  return label;
}

QFormLayout *MakeForm(QWidget *panel) {
  const auto form = new QFormLayout(panel);
  form->setHorizontalSpacing(Space::Group);
  form->setVerticalSpacing(Space::Near);
  form->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
  return form;
}

} // namespace

TFormatPage::TFormatPage(TAsk &ask, bool hasEvents, bool hasSql)
    : ask_(ask), format_(new QComboBox), quotes_(new QComboBox), events_(new QComboBox),
      columns_(new TSeparatorBox("CBSepCol", true)), rows_(new TSeparatorBox("CBSepRow", true)),
      dates_(new TSeparatorBox("CBSepDates", false)), length_(new QSpinBox), header_(new QCheckBox),
      upperCase_(new QCheckBox), dos_(new QCheckBox) {
  format_->setObjectName("FormatCombo");
  for (const ExportFormat format : AllExportFormats)
    format_->addItem(LocText(InfoOf(format).Name) + " (*" + InfoOf(format).Extension + ")", static_cast<int>(format));
  if (hasSql) format_->addItem(LocText("qsSQLMySQLExport"), SqlItem);
  const auto first = new QWidget;
  QFormLayout *top = MakeForm(first);
  top->setContentsMargins(0, 0, 0, 0);
  AddRow(*top, "lblFormat", format_);
  text_ = MakeTextOptions();
  table_ = MakeTableOptions();
  eventGroup_ = MakeEvents();
  upperCase_->setObjectName("UperCaseCheck");
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(Space::Group);
  for (QWidget *part : std::initializer_list<QWidget *>{first, eventGroup_, text_, table_, upperCase_})
    column->addWidget(part);
  column->addStretch();
  eventGroup_->setVisible(hasEvents);
  setFocusProxy(format_);

  const TExportOptions defaults;
  columns_->SetValue(lastColumns_ = defaults.ColumnSeparator);
  rows_->SetValue(defaults.RowSeparator);
  dates_->SetValue(lastDates_ = {SeparatorCode::Comma});
  header_->setChecked(defaults.Header);
  connect(format_, &QComboBox::currentIndexChanged, this, [this] {
    Update();
    VerifySeparator(Side::Dates);
    emit FormatChanged();
  });
  connect(events_, &QComboBox::currentIndexChanged, this, [this] {
    Update();
    VerifySeparator(Side::Dates);
  });
  connect(columns_, &TSeparatorBox::Changed, this, [this] { VerifySeparator(Side::Columns); });
  connect(dates_, &TSeparatorBox::Changed, this, [this] { VerifySeparator(Side::Dates); });
  Update();
}

QWidget *TFormatPage::MakeTextOptions() {
  const auto panel = new QGroupBox;
  panel->setObjectName("pnlExportTextOptions");
  quotes_->setObjectName("CBQuotes");
  for (int style = 0; style < QuoteStyleCount; ++style)
    quotes_->addItem(LocText(NameOf(static_cast<QuoteStyle>(style))));
  header_->setObjectName("InsertHeaderCheck");
  QFormLayout *form = MakeForm(panel);
  AddRow(*form, "lblSepCol", columns_);
  AddRow(*form, "lblSepRow", rows_);
  AddRow(*form, "lblQuotes", quotes_);
  form->addRow(header_);
  return panel;
}

QWidget *TFormatPage::MakeTableOptions() {
  const auto panel = new QGroupBox;
  panel->setObjectName("PnlExportAdoOptions");
  length_->setObjectName("StrLengthEdit");
  length_->setRange(1, LongestDbaseText);
  length_->setValue(TExportOptions().MaxLength);
  dos_->setObjectName("DOSFieldCharSetCheck");
  QFormLayout *form = MakeForm(panel);
  lengthLabel_ = AddRow(*form, "lblStrLength", length_);
  form->addRow(dos_);
  return panel;
}

QWidget *TFormatPage::MakeEvents() {
  const auto panel = new QGroupBox;
  panel->setObjectName("GroupBoxEvt");
  events_->setObjectName("ExportEvtCombo");
  for (const char *mode : {"qsBinaryMode", "qsQuantity", "qsFirstDateTime", "qsLastDateTime", "qsAllDates"})
    events_->addItem(LocText(mode));
  QFormLayout *form = MakeForm(panel);
  AddRow(*form, "lblEvents", events_);
  datesLabel_ = AddRow(*form, "lblSepDates", dates_);
  return panel;
}

void TFormatPage::Update() {
  const std::optional<ExportFormat> format = Format();
  text_->setVisible(format && InfoOf(*format).IsText);
  table_->setVisible(format && InfoOf(*format).IsDbase);
  dos_->setVisible(format == ExportFormat::Dbase4);
  upperCase_->setVisible(format.has_value());
  ShowSeparators(format == ExportFormat::Csv);
  for (QWidget *part : std::initializer_list<QWidget *>{columns_, rows_, quotes_})
    part->setEnabled(format == ExportFormat::Text);
  const bool hasDates = Events().Mode == EventMode::AllDates;
  dates_->setVisible(hasDates);
  datesLabel_->setVisible(hasDates);
}

std::optional<ExportFormat> TFormatPage::Format() const {
  const int format = format_->currentData().toInt();
  return format == SqlItem ? std::nullopt : std::optional(static_cast<ExportFormat>(format));
}

TExportOptions TFormatPage::Options() const {
  TExportOptions options;
  options.ColumnSeparator = columns_->Value();
  options.RowSeparator = rows_->Value();
  options.Quotes = static_cast<QuoteStyle>(quotes_->currentIndex());
  options.Header = header_->isChecked();
  options.UpperCase = upperCase_->isChecked();
  options.MaxLength = length_->value();
  options.DosCharSet = dos_->isChecked();
  return options;
}

TEventExport TFormatPage::Events() const {
  if (eventGroup_->isHidden()) return {};
  return {static_cast<EventMode>(events_->currentIndex()), dates_->Value().Text()};
}

bool TFormatPage::IsRefused() const {
  if (Format() != ExportFormat::Text || columns_->Value().Text() != rows_->Value().Text()) return false;
  ask_.Ask({.text = Loc("qsMessCSRowAndCol"), .caption = Loc("qsDialogCaptionAttention"), .picture = Picture::Stopped});
  return true;
}

void TFormatPage::ShowSeparators(bool ofCsv) {
  if (ofCsv == ofTexts_.has_value()) return;
  const TSeparators shown = ofCsv ? TSeparators{{SeparatorCode::Semicolon}, {SeparatorCode::CrLf}} : *ofTexts_;
  if (ofCsv) ofTexts_ = {columns_->Value(), rows_->Value()};
  else ofTexts_.reset();
  columns_->SetValue(shown.Columns);
  rows_->SetValue(shown.Rows);
}

void TFormatPage::VerifySeparator(Side changed) {
  const bool isText = Format() && InfoOf(*Format()).IsText, isDates = changed == Side::Dates;
  if (!isText || Events().Mode != EventMode::AllDates || dates_->Value().Text() != columns_->Value().Text()) {
    lastColumns_ = columns_->Value();
    lastDates_ = dates_->Value();
    return;
  }
  TSeparatorBox &box = isDates ? *dates_ : *columns_;
  const std::string other = isDates ? columns_->Value().Text() : dates_->Value().Text();
  TSeparator &last = isDates ? lastDates_ : lastColumns_;
  for (int code = 1; last.Text() == other; ++code) last = {static_cast<SeparatorCode>(code)};
  box.SetValue(last);
  PostOnce(this, "separator", [this, isDates] {
    ask_.Ask({.text = Loc(isDates ? "qsMessCSDateLikeField" : "qsMessCSFieldLikeDate"),
              .caption = Loc("qsDialogCaptionAttention"),
              .picture = Picture::Stopped});
  });
}
