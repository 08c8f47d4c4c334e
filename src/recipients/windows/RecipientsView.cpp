#include "recipients/windows/RecipientsView.h"
#include "campaign/CountedLinks.h"
#include "recipients/RecipientColumns.h"
#include "recipients/Recipients.h"
#include "recipients/windows/RecipientsGrid.h"
#include "shared/Loc.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include "ui/SidePanel.h"
#include "ui/grids/KeyView.h"
#include "ui/grids/SeekBar.h"
#include "workspace/Workspace.h"
#include <QPainter>
#include <QShowEvent>
#include <QSplitter>
#include <QTimer>
#include <QToolButton>
#include <QVBoxLayout>
#include <utility>

namespace {

constexpr int MarksPause = 50, KeysPause = 400; // milliseconds after the last change

} // namespace

TRecipientsView::TRecipientsView(TWorkspace &workspace, bool forResults)
    : workspace_(workspace), grid_(new TRecipientsGrid(workspace, forResults)), seekBar_(new TSeekBar(*grid_)),
      keys_(new TKeyView), marksTimer_(new QTimer(this)), keysTimer_(new QTimer(this)) {
  const auto [panel, close] = MakeSidePanel("lblIndexType", "spCloseKV", "x", keys_);
  keyPanel_ = panel;
  keys_->setObjectName("KeyViewDest");
  keys_->setFrameShape(QFrame::NoFrame);
  keys_->Bind(*grid_);
  keys_->OnPaintHeader = [this](QPainter &painter, QString &text, bool &drawText, int &offset, const TCol &col,
                                const QRect &area) {
    if (&col == &keys_->KeyCol()) PaintKey(painter, text, drawText, offset, area);
  };
  keys_->OnPaintCell = [this](QPainter &painter, QString &text, const TCol &col, int row, const QRect &area) {
    const QIcon picture = &col == &keys_->KeyCol() && row > 0
                              ? grid_->PictureOf(grid_->View().GetKeyField(), text.toStdString())
                              : QIcon();
    if (text.isEmpty() && &col == &keys_->KeyCol()) text = QString::fromStdString(Loc("qsNoValue"));
    picture.paint(&painter, area.adjusted(Space::Near, 0, 0, 0), Qt::AlignLeft | Qt::AlignVCenter);
    return !picture.isNull();
  };
  const auto splitter = new QSplitter;
  splitter->addWidget(keyPanel_);
  splitter->addWidget(grid_);
  splitter->setStretchFactor(1, 1);
  splitter->setSizes({260, 1000});
  splitter->setChildrenCollapsible(false);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  column->addWidget(seekBar_);
  column->addWidget(splitter, 1);
  keyPanel_->hide();
  seekBar_->hide();
  const auto texts = new TFormTexts(this, "RecipientsView");
  texts->Fill();
  texts->OnLanguageChange = [this] {
    grid_->RefreshCols();
    seekBar_->PrepareSeekSpaceCombo();
  };

  for (const auto timer : {marksTimer_, keysTimer_}) timer->setSingleShot(true);
  marksTimer_->setInterval(MarksPause);
  keysTimer_->setInterval(KeysPause);
  connect(marksTimer_, &QTimer::timeout, this, &TRecipientsView::MarksChanged);
  connect(keysTimer_, &QTimer::timeout, keys_, &TKeyView::CountKeys);
  connect(grid_, &TDataView::RowStateChanged, this, [this] {
    marksTimer_->start();
    if (indexation_ == Indexation::Marks) keysTimer_->start();
  });
  connect(grid_, &TRecipientsGrid::CellEdited, this, &TRecipientsView::RowsEdited);
  connect(close, &QToolButton::clicked, this, &TRecipientsView::HideKeyView);
  connect(seekBar_, &TSeekBar::Closed, this, [this] { ShowSeek(false); });
  connect(&workspace.Recipients, &TRecipients::RowsMarked, this, [this] {
    if (indexation_ == Indexation::Marks) keys_->RefreshKeys();
    emit grid_->RowStateChanged();
  });
  workspace.Recipients.List().AddListener(*this);
  connect(&workspace.Recipients, &TRecipients::DestFileChanged, this, &TRecipientsView::DestFileChanged);
  connect(&workspace.Recipients, &TRecipients::BeforeRefresh, this, [this] {
    const TKeyList &keys = grid_->View().Keys();
    chosenKeys_.clear();
    for (int key = 0; key < keys.GetCount(); ++key)
      if (keys_->GetInFilters(key + 1)) chosenKeys_.emplace_back(keys.getKeyValue(key));
  });
  connect(&workspace.Recipients, &TRecipients::Refreshed, this, [this] {
    for (const std::string &value : chosenKeys_)
      if (const int key = grid_->View().Keys().IndexOf(value); key >= 0)
        keys_->SetChecked(keys_->KeyCol(), key + 1, true);
  });
  connect(grid_, &TCustomGrille::Selected, this, [this] {
    TRecipients &recipients = workspace_.Recipients;
    if (&recipients.SeenView() == &grid_->View()) recipients.SetCurrent(grid_->GetCurrentRow());
  });
}

void TRecipientsView::ShowSeek(bool show) {
  if (show) return seekBar_->Open();
  seekBar_->hide();
  grid_->setFocus();
}

TRecipientsView::~TRecipientsView() { workspace_.Recipients.List().RemoveListener(*this); }

/// Wherever people come from or are deleted.
void TRecipientsView::RowsChanged() {
  const int count = workspace_.Recipients.List().GetCount();
  if (std::exchange(countedRows_, count) != count) RowsEdited();
}

/// The view gives up groups by a column that is gone, also when the list has got it anew.
void TRecipientsView::ColumnsChanged(const std::vector<int> &) {
  PostOnce(this, "groups", [this] {
    if (indexation_ != Indexation::None && grid_->View().GetKeyField() < 0) DestFileChanged();
  });
}

void TRecipientsView::RowsEdited() {
  if (indexation_ != Indexation::None) keysTimer_->start();
}

int TRecipientsView::KeyFieldOf(Indexation by, int linkId) {
  TRecipientColumns columns(workspace_.Campaign, workspace_.Recipients, workspace_.Ask);
  switch (by) {
  case Indexation::Domains: return columns.CreateDataField(ContentKind::Email);
  case Indexation::Sent: return grid_->Table().GetFieldByContent(ContentKind::Sent);
  case Indexation::Marks: return 0;
  case Indexation::Greeting: return columns.UpdateGreetingColumn(false, grid_->ShownRows());
  case Indexation::Link: return grid_->Table().Fields().FindByCaption(std::to_string(linkId));
  default: return -1;
  }
}

bool TRecipientsView::IndexationBtnClick(Indexation by, int linkId) {
  const int field = KeyFieldOf(by, linkId);
  if (by == Indexation::Greeting && field < 0) { // the person has canceled it: the groups stay
    emit IndexationChanged();
    return false;
  }
  indexation_ = field < 0 ? Indexation::None : by;
  linkId_ = linkId;
  const KeyKind kind = by == Indexation::Domains ? KeyKind::Domain
                       : by == Indexation::Marks ? KeyKind::Mark
                                                 : KeyKind::Plain;
  keys_->ChangeKeyField(field, {kind});
  if (indexation_ == Indexation::Marks && grid_->View().MarkedCount()) keys_->SelectKeyValue(Loc("qsDTL_Marked"));
  keyPanel_->setVisible(indexation_ != Indexation::None);
  emit IndexationChanged();
  return indexation_ == by;
}

/// The rows are still grouped by the same column.
bool TRecipientsView::AreGroupsSame() const {
  const int field = grid_->View().GetKeyField();
  const ContentKind kind = field < 0 ? ContentKind::None : grid_->Table().GetFieldContent(field);
  switch (indexation_) {
  case Indexation::Domains: return kind == ContentKind::Email;
  case Indexation::Sent: return kind == ContentKind::Sent;
  case Indexation::Greeting: return kind == ContentKind::Greeting;
  case Indexation::Link: return kind == ContentKind::TrackedLink;
  default: return false; // marks are chosen anew
  }
}

void TRecipientsView::DestFileChanged() {
  if (!grid_->Table().GetCount()) return HideKeyView();
  if (AreGroupsSame()) // those that are chosen stay, and new rows are seen
    return indexation_ == Indexation::Sent ? keys_->RefreshKeys() : keys_->CountKeys();
  const bool canStay =
      indexation_ == Indexation::Domains || indexation_ == Indexation::Sent || indexation_ == Indexation::Marks;
  if (indexation_ != Indexation::None) IndexationBtnClick(canStay ? indexation_ : Indexation::None);
}

void TRecipientsView::PaintKey(QPainter &painter, QString &text, bool &drawText, int &offset, const QRect &area) const {
  const char *picture = nullptr;
  if (indexation_ == Indexation::Domains) text = QString::fromStdString(Loc("qsDomainIndex"));
  if (indexation_ == Indexation::Marks) drawText = false;
  if (indexation_ == Indexation::Sent) picture = "paper-plane-tilt";
  if (indexation_ == Indexation::Link) {
    const TTrackedLinks &links = workspace_.Campaign.Content.Links;
    const TTrackedLink *link = links.FindId(linkId_);
    const bool isOpening = linkId_ == TTrackedLinks::OpeningId, unsubscribes = link && link->Unsubscribe;
    picture = isOpening ? "envelope-open" : unsubscribes ? "user-minus" : "cursor-click";
    text = isOpening || unsubscribes ? "" : QString::number(NumberOfLink(links, linkId_));
  }
  if (!picture) return;
  if (indexation_ == Indexation::Sent) drawText = false;
  Icon(picture, Tone::Muted)
      .paint(&painter, QRect(offset, area.center().y() - Size::Icon / 2 + 1, Size::Icon, Size::Icon));
  offset += int(Size::Icon) + Space::Tight;
}

// Windows that are minimised come back as they were: only a change of pages counts.

void TRecipientsView::showEvent(QShowEvent *event) {
  QWidget::showEvent(event);
  if (event->spontaneous()) return;
  // Another room may have chosen a row here, such as one that it added.
  if (const TRow chosen = grid_->View().Chosen; chosen && chosen != grid_->GetCurrentRow())
    if (const int row = grid_->getRowIndex(chosen); row >= 0) {
      grid_->SetSelectedRow(row);
      grid_->setFocus();                                                            // its other values come next
      PostOnce(this, "chosen", [this] { grid_->scrollTo(grid_->currentIndex()); }); // when the page has its size
    }
  workspace_.Recipients.SetSeenView(grid_->View());
  // People were written to meanwhile, or their mail came back.
  if (indexation_ == Indexation::Sent) PostOnce(this, "sent", [this] { keys_->RefreshKeys(); });
}

void TRecipientsView::hideEvent(QHideEvent *event) {
  QWidget::hideEvent(event);
  if (!event->spontaneous()) grid_->EndEdit(true);
}
