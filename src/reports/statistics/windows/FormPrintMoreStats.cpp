/*
 * Builds a dialog with one row for each page of the report and reads the answer from the same
 * widgets. The constructor stores each box, with its list of periods if `periods` has the page, in
 * choices_; Chosen walks through choices_ and looks at what is checked and selected at that
 * moment.
 */
#include "reports/statistics/windows/FormPrintMoreStats.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>

TFormPrintMoreStats::TFormPrintMoreStats(Purpose purpose, const std::map<ReportPage, size_t> &periods,
                                         const std::set<ReportPage> &empty)
    : TTradForm("FormPrintMoreStats") {
  const bool isExport = purpose == Purpose::Export;
  const auto grid = new QGridLayout(this);
  grid->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  grid->setHorizontalSpacing(Space::Page);
  grid->setVerticalSpacing(Space::Near);
  const auto intro =
      new QLabel(QString::fromStdString(Loc(isExport ? "qsReportExportSelectMessage" : "qsReportPrintSelectMessage")));
  grid->addWidget(intro, 0, 0, 1, 2);

  for (const ReportPage page :
       {ReportPage::Links, ReportPage::Clicks, ReportPage::Opens, ReportPage::Global, ReportPage::LinksList}) {
    const std::string code = std::to_string(static_cast<int>(page));
    // Read before the box is added, so that the box and its list of periods share the first free
    // row.
    const int row = grid->rowCount();
    TChoice choice{page, new QCheckBox(QString::fromStdString(TTrackingReport::GetHtmlPageTitle(page))), nullptr};
    choice.Box->setObjectName(QString::fromStdString(page == ReportPage::LinksList ? "chkLinksList" : "chk" + code));
    grid->addWidget(choice.Box, row, 0);
    // In an export the global page can't be switched off: its box is disabled, yet checked unless
    // the page is empty.
    const bool canChoose = !empty.contains(page) && !(isExport && page == ReportPage::Global);
    choice.Box->setChecked(!empty.contains(page));
    choice.Box->setEnabled(canChoose);
    if (const auto period = periods.find(page); period != periods.end()) {
      choice.Period = new QComboBox;
      choice.Period->setObjectName(QString::fromStdString("cmb" + code));
      for (const TChartPeriod &known : ChartPeriods) choice.Period->addItem(QString::fromStdString(known.Label()));
      // The list follows the order of ChartPeriods, so its index is also the index there, as it is
      // in Chosen.
      choice.Period->setCurrentIndex(static_cast<int>(period->second));
      choice.Period->setEnabled(choice.Box->isChecked());
      connect(choice.Box, &QCheckBox::toggled, choice.Period, &QWidget::setEnabled);
      grid->addWidget(choice.Period, row, 1);
    }
    choices_.push_back(choice);
  }

  const auto buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
  buttons->button(QDialogButtonBox::Ok)->setObjectName("BtnOK");
  buttons->button(QDialogButtonBox::Cancel)->setObjectName("BtnCancel");
  connect(buttons, &QDialogButtonBox::accepted, this, [this] { done(Modal::Ok); });
  connect(buttons, &QDialogButtonBox::rejected, this, [this] { done(Modal::Cancel); });
  // Giving a height to the row after the last creates that row, so the next rowCount() lies below
  // the gap.
  grid->setRowMinimumHeight(grid->rowCount(), Space::Near);
  grid->addWidget(buttons, grid->rowCount(), 0, 1, 2);
  TradControls();
  setWindowTitle(QString::fromStdString(Loc(isExport ? "qsExportMoreCaption" : "qsPrintMoreCaption")));
}

std::vector<TDocumentPage> TFormPrintMoreStats::Chosen() const {
  std::vector<TDocumentPage> pages;
  for (const TChoice &choice : choices_) {
    // Whether the box is enabled doesn't matter, so the fixed global page of an export is
    // included.
    if (!choice.Box->isChecked()) continue;
    const bool isFirst = choice.Page == ReportPage::Global;
    // With all boxes checked the loop meets Global fourth, and the result is Global, Links,
    // Clicks, Opens, LinksList. A page without a list of periods gets 0.
    pages.insert(isFirst ? pages.begin() : pages.end(),
                 {choice.Page, choice.Period ? static_cast<size_t>(choice.Period->currentIndex()) : 0});
  }
  return pages;
}
