/*
 * Joins the list of links, its grid and the preview of the chosen one. The grid and the tool bar
 * change links_, whose signals refresh the grid and the buttons and start previewSoon_; a page is
 * shown only when that timer runs out. While the tab is hidden, those refreshes are skipped, and
 * showEvent makes up for them.
 */
#include "publishing/windows/LinksView.h"
#include "online/InternetContext.h"
#include "online/ProxyAuthenticate.h"
#include "publishing/windows/LinkPreview.h"
#include "publishing/windows/LinksGrid.h"
#include "recipients/Recipients.h"
#include "ui/FormTexts.h"
#include "ui/ToolRow.h"
#include "ui/Windows.h"
#include "workspace/Workspace.h"
#include <QSplitter>
#include <QToolButton>

namespace {
constexpr int PreviewDelay = 250; // milliseconds
}

// links_ is declared before grid_ and so is ready when the grid takes its reference.
TLinksView::TLinksView(TWorkspace &workspace)
    : workspace_(workspace), links_(workspace, workspace.Internet, workspace.Recipients), grid_(new TLinksGrid(links_)),
      preview_(new TLinkPreview) {
  setObjectName("LinksView");
  const auto halves = new QSplitter(Qt::Vertical);
  halves->addWidget(grid_);
  halves->addWidget(preview_);
  halves->setSizes({300, 300});
  halves->setChildrenCollapsible(false);
  FillColumn(*this, {MakeToolBar(), halves});
  setFocusProxy(grid_);

  preview_->MayShow = [this](const std::string &address, const std::string &asked) {
    return links_.MayShow(address, asked);
  };
  // The login is looked up at each call. Without a user name there are no credentials.
  preview_->OnProxyCredentials = [this]() -> std::optional<std::pair<std::string, std::string>> {
    const TCredentials login =
        TProxyAuthenticate::InitProxyAuthenticate(workspace_.Folders.ApplicationData()).Authenticate();
    if (login.userName.empty()) return {};
    return std::pair(login.userName, login.password);
  };
  connect(preview_, &TLinkPreview::StatusChanged, this, &TLinksView::StatusChanged);

  previewSoon_.setSingleShot(true);
  previewSoon_.setInterval(PreviewDelay);
  connect(&previewSoon_, &QTimer::timeout, this, &TLinksView::ShowPreview);
  // Starting a running timer begins its wait anew: with rows selected at 0, 100 and 200
  // milliseconds, only the last is previewed, at 450.
  connect(grid_, &TCustomGrille::Selected, this, [this] {
    Update();
    previewSoon_.start();
  });
  const auto refresh = [this] {
    if (!isVisible()) return;
    grid_->Refresh();
    Update();
    previewSoon_.start();
  };
  connect(&links_, &TMessageLinks::Changed, this, refresh);
  connect(&links_, &TMessageLinks::CheckingChanged, this, refresh);
  // New findings need only a repaint: marks, selection and preview stay as they are.
  connect(&links_, &TMessageLinks::Checked, grid_, [this] { grid_->Invalidate(); });
  const auto texts = new TFormTexts(this, "LinksView");
  texts->Fill();
  texts->OnLanguageChange = refresh;
}

QWidget *TLinksView::MakeToolBar() {
  const auto bar = new TToolRow;
  check_ = bar->Add("TBXVerifLinks", "seal-check", [this] { links_.InitCheck(); });
  stop_ = bar->Add("TBXStopLinks", "stop", [this] { links_.StopCheck(); });
  bar->AddSpace();
  // The button has already switched itself when this runs, so isChecked() is the state wanted.
  tracked_ = bar->Add("BtnLinkTracked", "cursor-click", [this] { links_.SetTracked(Index(), tracked_->isChecked()); });
  unsubscribe_ = bar->Add("BtnLinkUSB", "sign-out", [this] { UnsubscribeClicked(); });
  tracked_->setCheckable(true);
  unsubscribe_->setCheckable(true);
  bar->AddStretch();
  return bar;
}

// A refused question leaves the mark alone, but the button has switched itself. Update sets it
// back to what the link says.
void TLinksView::UnsubscribeClicked() {
  grid_->ChangeUnsubscribe(grid_->GetSelectedRow());
  Update();
}

// With no row selected, -1 becomes the largest size_t, which fails the comparison with the number
// of links.
size_t TLinksView::Index() const { return static_cast<size_t>(grid_->GetSelectedRow()); }

void TLinksView::showEvent(QShowEvent *event) {
  QWidget::showEvent(event);
  grid_->Refresh();
  Update();
  previewSoon_.start();
}

void TLinksView::Update() {
  const bool isChosen = Index() < links_.Items().size();
  for (QToolButton *button : {tracked_, unsubscribe_}) button->setEnabled(isChosen && links_.CanMark(Index()));
  tracked_->setChecked(isChosen && links_.Items()[Index()].Tracked);
  unsubscribe_->setChecked(isChosen && links_.Items()[Index()].Unsubscribe);
  check_->setEnabled(!links_.Items().empty() && !links_.IsChecking());
  stop_->setVisible(links_.IsChecking());
}

void TLinksView::ShowPreview() {
  // Nothing is lost by returning: showEvent and the end of a check both start the timer again.
  if (!isVisible() || links_.IsChecking()) return;
  preview_->setVisible(!links_.Items().empty());
  const std::string address = links_.PreviewAddress(Index());
  // A refresh without a new address doesn't load the page again. An empty address does go on, so
  // that the notice appears.
  if (address == shown_ && !address.empty()) return;
  shown_ = address;
  preview_->Show(address);
}
