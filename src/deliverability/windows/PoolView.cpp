/*
 * Shows the pool of blacklists as a grid with tick boxes, reading each row straight from
 * lists_.Pool.Items() and keeping no copy. Signals from the pool and from the open list end in
 * Refresh, which sets the row count anew and puts the selection back on the open list. Input goes
 * the other way: a tick or a newly chosen row is handed to PostOnce, and the posted call changes
 * the pool or opens the list. isTicking_ keeps selection changes made by the program, or by a
 * click on a tick box, from opening anything.
 */
#include "deliverability/windows/PoolView.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include <QHeaderView>
#include <QHelpEvent>
#include <QPainter>
#include <QScopedValueRollback>
#include <QToolTip>

TPoolView::TPoolView(TBlacklists &lists) : lists_(lists) {
  setObjectName("SelLists");
  setFrameShape(QFrame::NoFrame);
  SetOptions(goTag | goLines);
  horizontalHeader()->hide();
  name_ = &AddCol();
  OnPaintCell = [this](QPainter &painter, QString &text, const TCol &col, int row, const QRect &area) {
    const TDataItem *item = ItemAt(row);
    if (&col != name_ || !item) return false;
    const bool isChosen = IsSelected(row);
    const QRect picture(area.x() + Space::Near, area.center().y() - Size::Icon / 2 + 1, Size::Icon, Size::Icon);
    Icon(item->Kind == ListKind::Domains ? "globe" : "at", Tone::Muted).paint(&painter, picture);
    // adjusted() wants offsets, hence the subtraction of area.x(). With area.x() 20,
    // picture.right() 43 and a gap of 8 the offset is 31, and the text begins at 51.
    const QRect rest = area.adjusted(picture.right() + Space::Near - area.x(), 0, -Space::Tight, 0);
    painter.setPen(palette().color(isChosen ? QPalette::HighlightedText : QPalette::Text));
    painter.drawText(rest, Qt::AlignVCenter | Qt::TextSingleLine,
                     fontMetrics().elidedText(text, Qt::ElideRight, rest.width()));
    return true;
  };
  connect(&lists.Pool, &TBlacklistPool::Changed, this, &TPoolView::Refresh);
  connect(&lists, &TBlacklists::Changed, this, &TPoolView::Refresh);
  Refresh();
}

// Null for -1 and for rows past the end, so callers needn't check the range. The pointer leads
// into the pool's vector and mustn't be kept across a change of the pool.
const TDataItem *TPoolView::ItemAt(int row) const {
  const std::vector<TDataItem> &items = lists_.Pool.Items();
  return row >= 0 && row < static_cast<int>(items.size()) ? &items[static_cast<size_t>(row)] : nullptr;
}

/// The chosen row is always that of the open list.
void TPoolView::Refresh() {
  // Setting the rows and the selection can call currentChanged, which would open a list again
  // without this flag. The old value comes back on return, so a nested call does no harm.
  const QScopedValueRollback ticking(isTicking_, true);
  SetRowCount(static_cast<int>(lists_.Pool.Items().size()));
  const int open = lists_.Pool.IndexOf(lists_.Blacklist.Edited.Path());
  if (open != GetSelectedRow()) SetSelectedRow(open);
  Invalidate();
}

void TPoolView::Open(int index) {
  // The name is copied first, because item points into the pool's vector and must not be needed
  // once opening has begun.
  if (const TDataItem *item = ItemAt(index)) lists_.OpenBlacklist(std::string(item->FileName));
  Refresh();
}

std::string TPoolView::GetCellText(const TCol &, int row) const {
  const TDataItem *item = ItemAt(row);
  return item ? item->DisplayName() : "";
}

bool TPoolView::IsChecked(const TCol &, int row) const {
  return ItemAt(row) && lists_.Pool.ListsAlreadySelected(*ItemAt(row));
}

void TPoolView::SetChecked(const TCol &, int row, bool checked) {
  // The row number is captured and not the item: ItemAt looks it up again when the call runs, and
  // a row that has gone by then is ignored.
  PostOnce(this, "tick", [this, row, checked] { // the person may be told that it has to stay
    if (const TDataItem *item = ItemAt(row)) lists_.Pool.Tick(*item, checked);
  });
}

void TPoolView::currentChanged(const QModelIndex &current, const QModelIndex &previous) {
  TCustomGrille::currentChanged(current, previous);
  if (isTicking_ || !current.isValid() || current.row() == previous.row()) return;
  // The selected row is read when the call runs, so the list opened is the one chosen by then.
  PostOnce(this, "open", [this] { Open(GetSelectedRow()); });
}

void TPoolView::mousePressEvent(QMouseEvent *event) {
  {
    // The flag holds only while the base class handles the press in column 0. The block ends
    // before Refresh, which then undoes the selection that the click on the tick box has moved.
    const QScopedValueRollback ticking(isTicking_, indexAt(event->pos()).column() == 0);
    TCustomGrille::mousePressEvent(event);
  }
  if (indexAt(event->pos()).column() == 0) Refresh();
}

void TPoolView::resizeEvent(QResizeEvent *event) {
  TCustomGrille::resizeEvent(event);
  name_->SetWidth(viewport()->width() - GetSystemCol(2).GetWidth());
}

bool TPoolView::viewportEvent(QEvent *event) {
  if (event->type() != QEvent::ToolTip) return TCustomGrille::viewportEvent(event);
  const auto help = static_cast<QHelpEvent *>(event);
  const TDataItem *item = ItemAt(indexAt(help->pos()).row());
  // Outside the rows indexAt gives row -1, ItemAt gives null, and a tip still showing is hidden.
  if (item) QToolTip::showText(help->globalPos(), QString::fromStdString(lists_.Pool.InfoTip(*item)), this);
  else QToolTip::hideText();
  return true;
}
