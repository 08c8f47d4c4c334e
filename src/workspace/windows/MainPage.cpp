#include "workspace/windows/MainPage.h"
#include "ui/DrawTab.h"
#include "ui/grids/CustomGrille.h"
#include "workspace/Workspace.h"
#include <QVBoxLayout>

TMainPage::TMainPage(const std::string &form, TWorkspace &workspace)
    : workspace_(workspace), tabs_(new TDrawTab), texts_(new TFormTexts(this, form)) {
  setObjectName(QString::fromStdString(form));
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->addWidget(tabs_);
  connect(tabs_, &TDrawTab::PageChanged, this, &TMainPage::TabWanted);
  connect(&workspace.Campaign, &TCampaign::EndCellEdits, this, [this] {
    for (const auto grid : findChildren<TCustomGrille *>()) grid->EndEdit(true);
  });
}

void TMainPage::AddTab(QWidget *content, const std::string &tab) {
  // A content that has texts of its own fills them itself, and would be left out here with the text of its tab.
  const auto frame = new QWidget;
  const auto column = new QVBoxLayout(frame);
  column->setContentsMargins(0, 0, 0, 0);
  column->addWidget(content);
  frame->setFocusProxy(content);
  tabs_->AddPage(frame, tab);
}

std::string TMainPage::ActiveTab() const { return tabs_->ActivePage(); }

void TMainPage::ShowTab(const std::string &tab) { tabs_->SetActivePage(tab); }

// The tabs have changed already when they tell: a page that holds on gets its tab back before anything is painted.
void TMainPage::TabWanted() {
  const int wanted = tabs_->currentIndex();
  if (wanted == shownTab_) return;
  if (isVisible() && shownTab_ >= 0) {
    const QSignalBlocker quiet(tabs_);
    tabs_->setCurrentIndex(shownTab_);
    if (!MayTurn()) return;
    tabs_->setCurrentIndex(wanted);
  }
  shownTab_ = wanted;
  if (!isVisible()) return;
  emit StatusChanged("");
  Entered();
  emit TabChanged();
}
