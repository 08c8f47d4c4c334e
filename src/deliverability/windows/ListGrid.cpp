#include "deliverability/windows/ListGrid.h"
#include "data/ColumnNames.h"
#include "data/DataContents.h"
#include "shared/Emails.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include <QPainter>
#include <QScopedValueRollback>

TListGrid::TListGrid(TBlacklists &lists, TBlacklists::TList &list) : list_(list) {
  setFrameShape(QFrame::NoFrame);
  SetOptions(goTag | goIndex | goMultiSelect | goCellEdit | goSort | goLines | goColSize);
  OnSetStringCell = [this, &lists](const TCol &col, int row, const std::string &text) {
    const bool isEntry = col.Field == list_.Edited.EntryColumn();
    if (isEntry && list_.Edited.Kind() == ListKind::Domains && IsEmail(text))
      return PostOnce(this, "person", [this, &lists, text] { // asks whether everybody there is meant
        list_.Edited.DropInserted();
        lists.Paste(list_, {}, text);
        emit Edited(); // also when that was given up
      });
    if (isEntry) list_.Edited.SetEntry(GetRow(row), text);
    else GetRow(row).SetField(col.Field, text);
    emit Edited();
  };
  OnPaintCell = [this](QPainter &painter, QString &, const TCol &col, int row, const QRect &area) {
    if (col.Field != list_.Edited.EntryColumn()) return false;
    const std::string entry(GetRow(row).GetField(col.Field));
    const ListKind kind = list_.Edited.Kind();
    const bool isDomain = kind == ListKind::Emails && !TypedDomain(entry).empty();
    if (!entry.empty() && !isDomain && ReadEntries(entry, kind).empty()) UnderlineFault(painter, entry, area);
    return false;
  };
  OnPaintHeader = [this](QPainter &painter, QString &, bool &, int &offset, const TCol &col, const QRect &area) {
    if (col.Field < 0 || Table().GetFieldContent(col.Field) != ContentKind::Email) return;
    Icon("at", Tone::Muted)
        .paint(&painter, QRect(offset, area.center().y() - Size::Icon / 2 + 1, Size::Icon, Size::Icon));
    offset += int(Size::Icon) + Space::Tight;
  };
  Bind(list.Edited.View);
  connect(&lists, &TBlacklists::Changed, this, &TListGrid::ResizeEntryColumn);
}

void TListGrid::ShowField(TCol &col) {
  TDataView::ShowField(col);
  const ContentKind kind = Table().GetFieldContent(col.Field);
  if (kind == ContentKind::Email) col.Caption = GetColCaption(Table(), col.Field, {});
  if (kind == ContentKind::Domain) col.Caption = TDataContents::NameFromContent(kind);
  col.SetVisible(kind < ContentKind::Sent); // the others are the program's own
}

void TListGrid::ResizeEntryColumn() {
  if (isSizing_ || GetVisibleCount() != 1) return;
  const QScopedValueRollback sizing(isSizing_, true);
  TCol &col = *GetCol(FirstVisible());
  col.SetWidth(viewport()->width() - GetSystemCol(2).GetWidth());
}

void TListGrid::resizeEvent(QResizeEvent *event) {
  TDataView::resizeEvent(event);
  ResizeEntryColumn();
}
