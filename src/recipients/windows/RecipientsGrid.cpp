#include "recipients/windows/RecipientsGrid.h"
#include "campaign/CountedLinks.h"
#include "data/ColumnNames.h"
#include "recipients/ColumnRules.h"
#include "recipients/Recipients.h"
#include "shared/Dates.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include <QHeaderView>
#include <QPainter>
#include <algorithm>
#include <utility>

namespace {

constexpr int PictureSize = Size::Icon;

/// Hits are stored in UTC. The offset is that of the day itself: a hit of January keeps its hour in July.
QString LocalHitTime(const std::string &stamp) {
  const TDateTime utc = ReadStamp(stamp);
  return QString::fromStdString(utc ? InterfaceDateTime(UTCToLocal(utc)) : stamp);
}

bool IsHit(std::string_view value) { return value == "1" || EqualNoCase(value, "True") || EqualNoCase(value, "Oui"); }

} // namespace

TRecipientsGrid::TRecipientsGrid(TWorkspace &workspace, bool forResults)
    : workspace_(workspace), forResults_(forResults) {
  setObjectName("DataViewDest");
  setFrameShape(QFrame::NoFrame);
  SetOptions(GetOptions() | goTag | goIndex | (forResults ? 0u : unsigned(goCellEdit)));
  OnSetStringCell = [this](const TCol &col, int row, const std::string &text) {
    workspace_.Recipients.SetCell(GetRow(row), col.Field, text);
    emit CellEdited();
  };
  OnPaintHeader = [this](QPainter &painter, QString &text, bool &drawText, int &offset, const TCol &col,
                         const QRect &area) { PaintHeader(painter, text, drawText, offset, col, area); };
  OnPaintCell = [this](QPainter &painter, QString &text, const TCol &col, int row, const QRect &area) {
    if (col.Field < 0) return false;
    if (Table().GetFieldContent(col.Field) == ContentKind::Email)
      text = QString::fromStdString(ReadableEmail(text.toStdString()));
    return PaintCell(painter, std::string(GetRow(row).GetField(col.Field)), col.Field, area);
  };
  Bind(forResults ? workspace.Recipients.ResultsView : workspace.Recipients.View);
  connect(&workspace.Recipients, &TRecipients::DestFileChanged, this, [this] {
    EndEdit(false); // the row may be another person's now
    RefreshCols();
  });
  connect(&workspace.Campaign, &TCampaign::Opened, this, [this] { // the chosen row was another campaign's
    SetSelectedRow(-1);
    View().Chosen = {};
    scrollToTop();
  });
  connect(&workspace.Recipients, &TRecipients::BeforeRefresh, this, [this] {
    sorting_.clear();
    for (const TCol *col : GetSortList()) sorting_.emplace_back(col->Field, col->Descending);
  });
  connect(&workspace.Recipients, &TRecipients::Refreshed, this, &TRecipientsGrid::SortAgain);
}

void TRecipientsGrid::SortAgain() {
  ClearSortList();
  for (const auto &[field, descending] : sorting_)
    if (TCol *const col = field < 0 ? nullptr : getColByField(field)) {
      col->Descending = descending;
      AddColToSortList(*col);
    }
  DoMultiColSort(GetSortList());
}

/// Columns that nobody has sized yet show their values, as far as the first rows tell.
void TRecipientsGrid::FitToFirstRows() {
  if (!isVisible()) return; // the rows of a long list are gathered once somebody looks
  constexpr int rows = 100, widest = 280;
  const int unsized = TFieldDef().Width;
  for (int i = 0; i < GetColCount(); ++i) {
    TCol &col = *GetCol(i);
    if (!col.GetVisible() || !col.Sizable || col.GetWidth() != unsized) continue;
    int width =
        horizontalHeader()->fontMetrics().horizontalAdvance(QString::fromStdString(col.Caption)) + Size::LargeIcon;
    for (int row = 0; row < std::min(rows, GetRowCount()); ++row) {
      const QString text = QString::fromStdString(GetCellText(col, row).substr(0, widest)); // whole mails stand in some
      width = std::max(width, fontMetrics().horizontalAdvance(text));
    }
    col.SetWidth(std::min(width + Space::Page, widest));
  }
}

void TRecipientsGrid::showEvent(QShowEvent *event) {
  FitToFirstRows();
  TDataView::showEvent(event);
}

const TTrackedLink *TRecipientsGrid::LinkOf(int field) const {
  const std::string caption = Table().getFieldCaption(field);
  const bool isLink = Table().GetFieldContent(field) == ContentKind::TrackedLink;
  const std::string id(isLink ? std::string_view(caption) : LinkIdOfDateCaption(caption));
  return workspace_.Campaign.Content.Links.FindId(static_cast<int32_t>(converttoint(id, -2)));
}

/// The page shows the column now, or once dates or hits are chosen.
bool TRecipientsGrid::IsOfPage(const TFieldDef &field) const {
  if (!field.IsOwn()) return true;
  if (!forResults_ || field.Content == ContentKind::Md5) return false;
  if (field.Content == ContentKind::Sent) return true;
  const TMessageContent &content = workspace_.Campaign.Content;
  const std::string caption = field.GetCaption();
  const std::string id(field.Content == ContentKind::TrackedLink ? std::string_view(caption)
                                                                 : LinkIdOfDateCaption(caption));
  const TTrackedLink *link = content.Links.FindId(static_cast<int32_t>(converttoint(id, -2)));
  return link && CountsInResults(content, *link);
}

bool TRecipientsGrid::IsShown(const TFieldDef &field) const {
  if (!IsOfPage(field)) return false;
  if (!field.IsOwn() || field.Content == ContentKind::Sent) return true;
  const TrackingView view = field.Content == ContentKind::TrackedLink    ? TrackingView::Hits
                            : field.Content == ContentKind::FirstHitDate ? TrackingView::FirstDate
                                                                         : TrackingView::LastDate;
  return view == tracking_;
}

std::string TRecipientsGrid::CaptionOf(int field) const {
  return GetColCaption(Table(), field, [this](std::string_view id) {
    const TTrackedLinks &links = workspace_.Campaign.Content.Links;
    const auto number = static_cast<int32_t>(converttoint(id, -2));
    const TTrackedLink *link = links.FindId(number);
    return TLinkRole{link && link->Unsubscribe, NumberOfLink(links, number)};
  });
}

void TRecipientsGrid::ShowField(TCol &col) {
  TDataView::ShowField(col);
  const TFieldDef &field = Table().Fields()[col.Field];
  const bool isOwn = field.IsOwn();
  col.Caption = CaptionOf(col.Field);
  col.ReadOnly = isOwn;
  col.Sizable = !isOwn;
  if (field.Content == ContentKind::Sent) col.Kind = CellKind::Check;
  col.SetVisible(IsShown(field));
}

void TRecipientsGrid::Sort(const std::function<void(TRowList &)> &sort) {
  EndEdit(true); // a step of its own
  const auto withoutArrow = [this] { return [this] { ClearSortList(); }; };
  const TListHistory::TStep step(workspace_.Recipients.History, withoutArrow); // the order is saved with the list
  TDataView::Sort(sort);
}

void TRecipientsGrid::RefreshCols() {
  for (int i = 0; i < GetColCount(); ++i)
    if (TCol &col = *GetCol(i); col.Field >= 0 && col.Field < Table().GetfieldCount()) ShowField(col);
  UpdateCols();
  FitToFirstRows();
}

void TRecipientsGrid::SetTrackedLinksColVisible(TrackingView view) {
  if (std::exchange(tracking_, view) != view && IsSortedByResults()) ClearSortList();
  RefreshCols();
}

bool TRecipientsGrid::IsSortedByResults() const {
  return std::ranges::any_of(GetSortList(), [this](const TCol *col) {
    return col->Field >= 0 && Table().Fields()[col->Field].InContent(ResultKinds);
  });
}

void TRecipientsGrid::SortResultsAgain() {
  if (IsSortedByResults()) DoMultiColSort(GetSortList());
}

std::vector<int> TRecipientsGrid::ShownFields() const {
  std::vector<int> fields;
  for (int i = 0; i < GetColCount(); ++i)
    if (const TCol &col = *GetCol(i); col.GetVisible() && !Table().Fields()[col.Field].IsOwn())
      fields.push_back(col.Field);
  return fields;
}

std::vector<const TCol *> TRecipientsGrid::GetDVDestHeaderLine() const {
  std::vector<const TCol *> columns;
  for (int i = 0; i < GetColCount(); ++i) {
    const TCol *col = GetCol(i);
    const TFieldDef &field = Table().Fields()[col->Field];
    if (field.InContent({ContentKind::Md5, ContentKind::FirstHitDate, ContentKind::LastHitDate})) continue;
    if (IsOfPage(field)) columns.push_back(col);
  }
  return columns;
}

void TRecipientsGrid::PaintHeader(QPainter &painter, QString &text, bool &drawText, int &offset, const TCol &col,
                                  const QRect &area) const {
  if (col.Field < 0 || col.Field >= Table().GetfieldCount()) return;
  const char *picture = nullptr;
  const ContentKind kind = Table().GetFieldContent(col.Field);
  if (kind == ContentKind::Email) {
    picture = "at";
  } else if (kind == ContentKind::Sent) {
    picture = "paper-plane-tilt";
    drawText = false;
  } else if (Table().Fields()[col.Field].IsOwn()) {
    const TTrackedLink *link = LinkOf(col.Field);
    if (!link) return;
    picture = link->LinkId == TTrackedLinks::OpeningId ? "envelope-open"
              : link->Unsubscribe                      ? "user-minus"
                                                       : "cursor-click";
    drawText = link->LinkId != TTrackedLinks::OpeningId && !link->Unsubscribe;
    text = QString::number(NumberOfLink(workspace_.Campaign.Content.Links, link->LinkId));
  }
  if (!picture) return;
  Icon(picture, Tone::Muted)
      .paint(&painter, QRect(offset, area.center().y() - PictureSize / 2 + 1, PictureSize, PictureSize));
  offset += PictureSize + Space::Tight;
}

QIcon TRecipientsGrid::PictureOf(int field, std::string_view value) const {
  const ContentKind kind =
      field < 0 || field >= Table().GetfieldCount() ? ContentKind::None : Table().GetFieldContent(field);
  if (kind == ContentKind::Sent) {
    if (value == "2") return Icon("arrow-u-down-left", Tone::Warning);
    if (value == "3") return Icon("flag", Tone::Danger);
    return IsHit(value) ? Icon("paper-plane-tilt", Tone::Success) : QIcon();
  }
  if (kind != ContentKind::TrackedLink) return QIcon();
  if (!IsHit(value)) return Icon("minus", Tone::Muted);
  const TTrackedLink *link = LinkOf(field);
  return link && link->Unsubscribe ? Icon("user-minus", Tone::Danger) : Icon("check-circle", Tone::Success);
}

bool TRecipientsGrid::PaintCell(QPainter &painter, const std::string &value, int field, const QRect &area) const {
  const TFieldDef &column = Table().Fields()[field];
  if (column.InContent({ContentKind::Sent, ContentKind::TrackedLink})) {
    const QRect place(0, 0, PictureSize, PictureSize);
    PictureOf(field, value).paint(&painter, place.translated(area.center() - place.center()));
    return true;
  }
  if (column.Content == ContentKind::Email && !value.empty() && !IsEmail(CorrectEmail(value))) {
    UnderlineFault(painter, value, area);
    return false;
  }
  if (value.empty() || !column.InContent({ContentKind::FirstHitDate, ContentKind::LastHitDate})) return false;
  const TTrackedLink *link = LinkOf(field);
  if (!link) return false;
  painter.setPen(link->Unsubscribe ? Colors().danger : Colors().text);
  painter.drawText(area, Qt::AlignCenter | Qt::TextSingleLine, LocalHitTime(value));
  return true;
}
