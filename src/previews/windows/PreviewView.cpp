/*
 * Joins the launch button, the status band and the grid of panels to one TPreviewEvents, which
 * runs the preview. Its signals lead to CreateThumbs and ShowStatus, and both read the whole state
 * anew, so they may be called at any time and in any order. Panel i always stands for capture i.
 * The selection follows the keyboard focus, and whatever opens a dialog is posted, so that the
 * handler that asked for it has returned first.
 */
#include "previews/windows/PreviewView.h"
#include "previews/windows/CapturePanel.h"
#include "previews/windows/Viewer.h"
#include "ui/FormTexts.h"
#include "ui/ImGauge.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/PostOnce.h"
#include "workspace/Workspace.h"
#include <QApplication>
#include <QEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QScrollArea>
#include <QVBoxLayout>

TPreviewView::TPreviewView(TWorkspace &workspace)
    : workspace_(workspace),
      events_(workspace, workspace.Tracking, workspace.Recipients, workspace.RoutingSessions, workspace.Sending),
      launch_(Named<QPushButton>("BtnLaunchPreview")), status_(Named<QLabel>("pbPreviewBand")),
      empty_(Named<QLabel>("PreviewEmpty")), gauge_(new TimGauge), scroll_(Named<QScrollArea>("ScrollBoxPreview")),
      grid_(new QWidget), language_([this] { ShowStatus(); }) {
  launch_->setDefault(true);
  status_->setWordWrap(true);
  gauge_->SetRange(0, 100);
  gauge_->setFixedWidth(120);
  empty_->setWordWrap(true);
  empty_->setAlignment(Qt::AlignCenter);
  empty_->setMargin(Space::Page);
  scroll_->setFrameShape(QFrame::NoFrame);
  scroll_->setWidget(grid_);
  // The keyboard goes to the panels instead, which report the arrows to Move.
  scroll_->setFocusPolicy(Qt::NoFocus);
  // The viewport is watched rather than the page, because a scroll bar that comes or goes also
  // changes the room for columns.
  scroll_->viewport()->installEventFilter(this);
  const auto band = new QHBoxLayout;
  band->setContentsMargins(Space::Group, Space::Row, Space::Group, Space::Row);
  band->setSpacing(Space::Row);
  band->addWidget(launch_);
  band->addWidget(gauge_);
  band->addWidget(status_, 1);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  column->addLayout(band);
  column->addWidget(scroll_, 1);
  column->addWidget(empty_, 1);
  (new TFormTexts(this, "PreviewView"))->Fill();

  events_.IsShown = [this] { return isVisible(); };
  connect(launch_, &QPushButton::clicked, this, [this] { Launch(true); });
  connect(&events_, &TPreviewEvents::CapturesChanged, this, &TPreviewView::CreateThumbs);
  connect(&events_, &TPreviewEvents::StatusChanged, this, &TPreviewView::ShowStatus);
  connect(&events_, &TPreviewEvents::PlaceWanted, this, &TPreviewView::PlaceWanted);
  connect(&workspace.Flags, &TAppFlags::Changed, this, &TPreviewView::ShowStatus);
  // Both run once by hand, to show what events_ holds before its first signal.
  CreateThumbs();
  ShowStatus();
}

void TPreviewView::Launch(bool byButton) {
  PostOnce(this, "preview_ClickSend", [this, byButton] { events_.preview_ClickSend(byButton); });
}

void TPreviewView::showEvent(QShowEvent *event) {
  QWidget::showEvent(event);
  PostOnce(this, "AlreadyClosed", [this] { events_.Preview_AlreadyClosedJob(); });
}

bool TPreviewView::eventFilter(QObject *watched, QEvent *event) {
  // The event is only noticed: the base class returns false, and the viewport still gets it.
  if (event->type() == QEvent::Resize) SetThumbPos();
  return QWidget::eventFilter(watched, event);
}

void TPreviewView::ShowStatus() {
  // Has to be asked before setEnabled, which may take the focus away.
  const bool hadKeyboard = launch_->hasFocus(); // which a button without a use throws out of the page
  launch_->setEnabled(events_.MayLaunch() && !workspace_.Flags.GetAppFlag(AppFlag::Sending));
  if (hadKeyboard && !launch_->isEnabled()) setFocus();
  gauge_->setVisible(events_.UploadPercent() >= 0);
  gauge_->SetPosition(std::max(events_.UploadPercent(), 0));
  status_->setText(QString::fromStdString(events_.Status()));
  // A fresh palette each time, so the fault colour goes when the fault does.
  QPalette palette;
  if (events_.IsFault()) palette.setColor(QPalette::WindowText, Colors().danger);
  status_->setPalette(palette);
}

void TPreviewView::CreateThumbs() {
  const TCaptureList &captures = events_.Captures();
  // Panels leave and join at the end only, so the index caught in each panel's connections stays
  // right. deleteLater, because this may run while a panel is still handling an event; hide takes
  // it off the page at once.
  while (panels_.size() > captures.Items.size()) {
    panels_.back()->deleteLater();
    panels_.back()->hide();
    panels_.pop_back();
  }
  // If five panels become three, selection 4 turns into -1, and the last line of this method then
  // selects panel 0.
  if (selected_ >= static_cast<int>(panels_.size())) selected_ = -1;
  while (panels_.size() < captures.Items.size()) {
    const int index = static_cast<int>(panels_.size());
    const auto panel = new TCapturePanel(index, grid_);
    connect(panel, &TCapturePanel::Entered, this, [this, index] { Select(index); });
    connect(panel, &TCapturePanel::MoveWanted, this, &TPreviewView::Move);
    connect(panel, &TCapturePanel::Opened, this,
            [this, index] { PostOnce(this, "Viewer", [this, index] { Open(index); }); });
    panels_.push_back(panel);
  }
  for (size_t i = 0; i < panels_.size(); ++i)
    panels_[i]->ShowCapture(captures.Items[i], captures.ThumbFile(captures.Items[i].Id));
  scroll_->setVisible(!panels_.empty());
  empty_->setVisible(panels_.empty());
  SetThumbPos();
  // Marks the first panel without giving it the focus, so the keyboard stays where the person left
  // it.
  if (selected_ < 0 && !panels_.empty()) Select(0);
}

int TPreviewView::Columns() const {
  // Each column takes a panel and the gap after it, and one gap stands before the first. With
  // panels 240 wide and gaps of 8, a viewport of 760 holds (760 - 8) / 248 = 3. At least 1, since
  // others divide by it.
  return std::max(1, (scroll_->viewport()->width() - Space::Near) / (TCapturePanel::Area().width() + Space::Near));
}

void TPreviewView::SetThumbPos() {
  const QSize area = TCapturePanel::Area();
  const int columns = Columns(), count = static_cast<int>(panels_.size());
  for (int i = 0; i < count; ++i) {
    const auto panel = panels_[static_cast<size_t>(i)];
    // With three columns, panel 7 lands in column 1 of row 2, both counted from 0.
    panel->move(Space::Near + i % columns * (area.width() + Space::Near),
                Space::Near + i / columns * (area.height() + Space::Near));
    // A child added to a parent that is already visible stays hidden until it is shown.
    panel->show();
  }
  // Rounds up: seven panels in three columns give (7 + 2) / 3 = 3 rows.
  const int rows = (count + columns - 1) / columns;
  // Never narrower than one panel with its gaps, so a very narrow viewport scrolls sideways
  // instead of cutting it off.
  grid_->resize(std::max(scroll_->viewport()->width(), area.width() + 2 * Space::Near),
                Space::Near + rows * (area.height() + Space::Near));
}

void TPreviewView::Select(int index) {
  selected_ = index;
  for (size_t i = 0; i < panels_.size(); ++i) panels_[i]->SetSelected(static_cast<int>(i) == index);
}

// Left and right stop at the end of a row: with three columns, 2 doesn't go on to 3. A step past
// the first or last panel is ignored, as from 5 down to 8 when there are seven.
void TPreviewView::Move(int key) {
  const int columns = Columns(), last = static_cast<int>(panels_.size()) - 1;
  int to = selected_;
  if (key == Qt::Key_Left && selected_ % columns != 0) --to;
  if (key == Qt::Key_Right && (selected_ + 1) % columns != 0) ++to;
  if (key == Qt::Key_Up) to -= columns;
  if (key == Qt::Key_Down) to += columns;
  if (to < 0 || to > last || to == selected_) return;
  // selected_ isn't set here: the focus makes the panel emit Entered, which calls Select.
  panels_[static_cast<size_t>(to)]->setFocus();
  scroll_->ensureWidgetVisible(panels_[static_cast<size_t>(to)]);
}

void TPreviewView::Open(int index) {
  const auto &captures = events_.Captures().Items;
  // The call was posted, so the list may have become shorter since the double click or key.
  if (index >= static_cast<int>(captures.size())) return;
  if (captures[static_cast<size_t>(index)].State != CaptureState::Finished) return QApplication::beep();
  constexpr int NewTest = 3;
  // The viewer's result 3 asks for a new preview. Launch posts it, so it begins after the viewer
  // has been left.
  if (TfrmViewer(events_, index).ShowModal() == NewTest) Launch(false);
}
