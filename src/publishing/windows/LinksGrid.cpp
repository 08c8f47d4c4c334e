/*
 * Draws the message's links, one in a row, and turns double clicks on the two mark columns into
 * changes of the TMessageLinks it was given. It keeps no list of its own: painting, hints and
 * clicks look the link up by its row. Only the chosen link's address is remembered, so that
 * Refresh can find it again when rows have moved. What a column shows follows from its Tag, not
 * from its position.
 */
#include "publishing/windows/LinksGrid.h"
#include "message/TrackedLinks.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/RichText.h"
#include <QPainter>

namespace {

// Moves a square at the origin by the distance between the two centres. With an icon of 16 and an
// area at (100, 20) of 40 by 24, the centres are (7, 7) and (119, 31), so the icon is drawn at
// (112, 24).
void PaintIcon(QPainter &painter, const char *name, Tone tone, const QRect &area) {
  const QRect place(0, 0, Size::Icon, Size::Icon);
  Icon(name, tone).paint(&painter, place.translated(area.center() - place.center()));
}

// Only for the tags Tracked and Unsubscribe: Check is 3 and would lie beyond the array.
const char *PictureOf(int column) {
  constexpr const char *pictures[] = {"", "cursor-click", "sign-out"};
  return pictures[column];
}

} // namespace

TLinksGrid::TLinksGrid(TMessageLinks &links) : links_(links) {
  setObjectName("DvLinks");
  setFrameShape(QFrame::NoFrame);
  SetOptions(0);
  // Address comes last although its tag is 0, because FitColumns gives the last column the width
  // that is left.
  for (const int column : {Tracked, Unsubscribe, Check, Address}) {
    TCol &col = AddCol();
    col.Tag = column;
    col.Sizable = col.Sortable = col.Movable = false;
  }
  OnPaintCell = [this](QPainter &painter, QString &, const TCol &col, int row, const QRect &area) {
    return PaintCell(painter, col, row, area);
  };
  connect(this, &TCustomGrille::CellClicked, this, [this](const TCol *col, int row, Qt::KeyboardModifiers, bool twice) {
    if (col && twice) DoubleClicked(col->Tag, row);
  });
  connect(this, &TCustomGrille::MouseOverCell, this, [this](const TCol *col, int row) { ShowHint(col, row); });
  connect(this, &TCustomGrille::Selected, this, [this] {
    if (const TMessageLink *link = Link(GetSelectedRow())) chosen_ = link->Address;
  });
}

// Null for a row outside the list, such as -1 when nothing is selected. The pointer goes into
// Items(), so it mustn't be used after the list has changed.
const TMessageLink *TLinksGrid::Link(int row) const {
  return row >= 0 && row < static_cast<int>(links_.Items().size()) ? &links_.Items()[static_cast<size_t>(row)]
                                                                   : nullptr;
}

void TLinksGrid::Refresh() {
  // A copy, because a Selected signal while rows are counted and selected anew would overwrite
  // chosen_.
  const std::string chosen = chosen_;
  const auto &links = links_.Items();
  for (int i = 0; i < GetColCount(); ++i) {
    TCol &col = *GetCol(i);
    // In the order of TColumn, since the tag is the subscript.
    constexpr const char *captions[] = {"qsAddress", "qsLinkIsTracked", "qsLinkUnsubscribes", "qsLinkCheck"};
    col.Caption = Loc(captions[col.Tag]);
  }
  UpdateCols();
  SetEmptyText(Loc("qsNoLinks"));
  SetRowCount(static_cast<int>(links.size()));
  // A vanished address falls back to the first row. Where an address occurs twice, the last one
  // wins: in A, B, C, B a chosen B gives row 3.
  int row = 0;
  for (size_t i = 0; i < links.size(); ++i)
    if (links[i].Address == chosen) row = static_cast<int>(i);
  SetSelectedRow(links.empty() ? -1 : row);
  // Needs the new captions, from which the widths are measured.
  FitColumns();
  Invalidate();
}

std::string TLinksGrid::GetCellText(const TCol &col, int row) const {
  const TMessageLink *link = Link(row);
  if (!link) return "";
  switch (col.Tag) {
  case Tracked: return link->Tracked ? Loc("qsYes") : "";
  case Unsubscribe: return links_.Unsubscribes(*link) ? Loc("qsYes") : "";
  case Check: return links_.Verdict(*link).Text;
  default: return links_.Caption(*link);
  }
}

// False only for a row without a link; otherwise the cell counts as painted, even when nothing was
// drawn.
bool TLinksGrid::PaintCell(QPainter &painter, const TCol &col, int row, const QRect &area) const {
  const TMessageLink *link = Link(row);
  if (!link) return false;
  if (col.Tag == Address) {
    PaintAddress(painter, *link, row, area);
  } else if (col.Tag == Check) {
    const auto star = links_.Verdict(*link).Star;
    // The star is the subscript for both arrays, so they have to keep the order and number of its
    // values.
    const Tone tones[] = {Tone::Muted, Tone::Muted, Tone::Success, Tone::Danger};
    const char *pictures[] = {"", "minus-circle", "check-circle", "warning-circle"};
    if (star != TLinkVerdict::None) PaintIcon(painter, pictures[star], tones[star], area);
  } else if (!SupportedTrackingProtocol(link->Address)) {
    // A link whose protocol can't be tracked has no marks, and its cells are greyed. In a selected
    // row the selection stays visible instead.
    if (!IsSelected(row)) painter.fillRect(area, Colors().panel);
  } else {
    const bool isOn = col.Tag == Tracked ? link->Tracked : links_.Unsubscribes(*link);
    PaintIcon(painter, isOn ? PictureOf(col.Tag) : "minus", isOn ? Tone::Accent : Tone::Muted, area);
  }
  return true;
}

/// The address gives way to what the check has found.
void TLinksGrid::PaintAddress(QPainter &painter, const TMessageLink &link, int row, const QRect &area) const {
  // What was found gets at most half of the room, and the address the rest. In a room of 400, a
  // finding 150 wide leaves 250 less the gap; without one the address has all 400. The finding is
  // drawn right behind the address, not at the right edge.
  const TLinkVerdict verdict = links_.Verdict(link);
  const QRect room = area.adjusted(Space::Near, 0, -Space::Near, 0);
  const QString found =
      fontMetrics().elidedText(QString::fromStdString(verdict.Text), Qt::ElideRight, room.width() / 2);
  const int foundWidth = found.isEmpty() ? 0 : fontMetrics().horizontalAdvance(found) + Space::Group;
  const QString address = fontMetrics().elidedText(QString::fromStdString(links_.Caption(link)), Qt::ElideMiddle,
                                                   room.width() - foundWidth);
  painter.setPen(palette().color(IsSelected(row) ? QPalette::HighlightedText : QPalette::Text));
  painter.drawText(room, Qt::AlignVCenter | Qt::TextSingleLine, address);
  painter.setPen(verdict.Star == TLinkVerdict::Bad ? Colors().danger : Colors().mutedText);
  painter.drawText(room.adjusted(fontMetrics().horizontalAdvance(address) + Space::Group, 0, 0, 0),
                   Qt::AlignVCenter | Qt::TextSingleLine, found);
}

void TLinksGrid::DoubleClicked(int column, int row) {
  const TMessageLink *link = Link(row);
  const auto index = static_cast<size_t>(row);
  // The link is tested first: only then is index known to be a real row.
  if (!link || (column != Tracked && column != Unsubscribe) || !links_.CanMark(index)) return;
  chosen_ = link->Address; // the grid hasn't told yet
  const bool isSet = column == Unsubscribe ? ChangeUnsubscribe(row) : !link->Tracked;
  if (column == Tracked) links_.SetTracked(index, isSet);
  // Follows a mark that was set, not one that was cleared or refused.
  if (isSet) links_.FollowMarks();
}

// Clearing the mark asks nothing and takes 0 as the place. Setting it asks first, and without an
// answer nothing changes. The result is false after clearing too, so it tells whether the mark is
// now set.
bool TLinksGrid::ChangeUnsubscribe(int row) {
  const TMessageLink *link = Link(row);
  const bool on = link && !link->Unsubscribe;
  const auto index = static_cast<size_t>(row);
  const std::optional<size_t> place = on ? links_.AskUnsubscribePlace(index) : 0;
  if (!link || !place) return false;
  links_.SetUnsubscribe(index, on, *place);
  // Keeps chosen_ in step with the selection, so that a later Refresh stays on the marked row.
  for (size_t i = 0; i < links_.Items().size(); ++i) // the place may have a row of its own now
    if (links_.Items()[i].Unsubscribe) {
      chosen_ = links_.Items()[i].Address;
      SetSelectedRow(static_cast<int>(i));
    }
  return on;
}

void TLinksGrid::ShowHint(const TCol *col, int row) {
  const TMessageLink *link = Link(row);
  // Without a column or a link this falls back to Address. So Check and the marks below imply that
  // there is a link, and only the address has to test for it.
  const int column = col && link ? col->Tag : Address;
  const bool isMark = (column == Tracked || column == Unsubscribe) && links_.CanMark(static_cast<size_t>(row));
  std::string hint;
  if (isMark) hint = col->Caption + "\n" + Loc("qsDblclkToChangeState");
  else if (column == Check) hint = links_.Verdict(*link).Hint;
  else if (link) hint = link->Address;
  viewport()->setToolTip(PlainTip(QString::fromStdString(hint)));
  viewport()->setCursor(links_.IsChecking() ? Qt::BusyCursor : isMark ? Qt::PointingHandCursor : Qt::ArrowCursor);
}

void TLinksGrid::resizeEvent(QResizeEvent *event) {
  TCustomGrille::resizeEvent(event);
  FitColumns();
}

// The mark columns are as wide as their captions, and the address gets the remainder, but at least
// 100. With marks of 280, a view of 600 leaves 320; a view of 350 would leave 70, so it gets 100
// and the columns outgrow the view.
void TLinksGrid::FitColumns() {
  // A resize may come before there are columns, and the last line would then ask for column -1.
  if (GetColCount() == 0) return;
  int marks = 0;
  for (int i = 0; i + 1 < GetColCount(); ++i) {
    const int width = fontMetrics().horizontalAdvance(QString::fromStdString(GetCol(i)->Caption)) + Space::Page;
    GetCol(i)->SetWidth(width);
    marks += width;
  }
  GetCol(GetColCount() - 1)->SetWidth(std::max(100, viewport()->width() - marks));
}
