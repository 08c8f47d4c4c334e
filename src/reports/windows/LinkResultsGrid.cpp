/*
 * Lists links in a grid with their name, address, hits and share. The constructor sets up the
 * columns, ShowLinks takes over the links and sets the captions and the number of rows, and
 * GetCellText then supplies the texts on request from the links kept. Columns are told apart by
 * their tag rather than by their position.
 */
#include "reports/windows/LinkResultsGrid.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"

namespace {
// The values serve as tags of the columns and as indexes into the captions in ShowLinks, so both
// must keep this order.
enum Column { Number, Address, Hits, Share };
}

TLinkResultsGrid::TLinkResultsGrid() {
  setObjectName("TrackedLinks");
  setFrameShape(QFrame::NoFrame);
  SetOptions(goColSize);
  for (const auto &[column, width] : {std::pair(Number, 130), {Address, 300}, {Hits, 150}, {Share, 140}}) {
    TCol &col = AddCol();
    col.Tag = column;
    col.ReadOnly = true;
    col.Sortable = false;
    col.SetWidth(width);
  }
}

/// Addresses get the room that the others leave.
void TLinkResultsGrid::resizeEvent(QResizeEvent *event) {
  TCustomGrille::resizeEvent(event);
  constexpr int Least = 120;
  int room = viewport()->width();
  TCol *address = nullptr;
  for (int i = 0; i < GetColCount(); ++i)
    if (TCol *col = GetCol(i); col->Tag == Address) address = col;
    else room -= col->GetWidth();
  // With 800 to share and the others at 130, 150 and 140, addresses get 380; with 500 only 80
  // would be left, so they get the least width of 120. The width is set only when it differs.
  if (address && address->GetWidth() != std::max(room, Least)) address->SetWidth(std::max(room, Least));
}

void TLinkResultsGrid::ShowLinks(std::vector<TLinkResult> links, bool isPeople) {
  links_ = std::move(links);
  const std::string captions[] = {Loc("qsObjectName"), Loc("qsLinkColumn"),
                                  Loc(isPeople ? "qsPeopleColumn" : "qsHitsColumn"), Loc("qsShareColumn")};
  for (int i = 0; i < GetColCount(); ++i) GetCol(i)->Caption = captions[GetCol(i)->Tag];
  UpdateCols();
  SetRowCount(static_cast<int>(links_.size()));
  Invalidate();
}

/// Of a long address the middle goes; what is noted behind it stays whole.
std::string TLinkResultsGrid::Fitted(const TLinkResult &link, int width) const {
  constexpr int padding = 16;
  const std::string title = link.Title();
  if (link.Note.empty()) return title;
  const QString note = QString::fromStdString(link.Note),
                name = QString::fromStdString(title.substr(0, title.size() - link.Note.size()));
  // In a column of 300 with a note 60 wide, 300 - 16 - 60 = 224 are left for the name.
  const int room = width - padding - fontMetrics().horizontalAdvance(note);
  return (fontMetrics().elidedText(name, Qt::ElideMiddle, room) + note).toStdString();
}

std::string TLinkResultsGrid::GetCellText(const TCol &col, int row) const {
  // Rows outside the present links give an empty text instead of reading past the vector.
  if (row < 0 || row >= static_cast<int>(links_.size())) return "";
  const TLinkResult &link = links_[static_cast<size_t>(row)];
  switch (col.Tag) {
  case Number: return link.Caption;
  case Address: return Fitted(link, col.GetWidth());
  case Hits: return NumberText(link.Hits);
  default: return link.Percent;
  }
}
