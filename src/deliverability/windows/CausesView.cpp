#include "deliverability/windows/CausesView.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QHeaderView>
#include <QPainter>

TCausesView::TCausesView(TBlacklists &lists) : lists_(lists) {
  setObjectName("TreeCauses");
  setFrameShape(QFrame::NoFrame);
  SetOptions(goTag | goLines);
  horizontalHeader()->hide();
  name_ = &AddCol();
  count_ = &AddCol();
  GetSystemCol(2).TrueImage = Icon("eye");
  GetSystemCol(2).FalseImage = Icon("eye-slash", Tone::Muted);
  count_->SetWidth(64);
  UpdateCols();
  OnPaintCell = [this](QPainter &painter, QString &text, const TCol &col, int row, const QRect &area) {
    if (&col != name_ || !Cause(row)) return false;
    const QRect picture(area.x() + Space::Near, area.center().y() - Size::Icon / 2 + 1, Size::Icon, Size::Icon);
    Icon(Cause(row)->Hard ? "x-circle" : "clock-countdown", Cause(row)->Hard ? Tone::Danger : Tone::Warning)
        .paint(&painter, picture);
    const QRect rest = area.adjusted(picture.right() + Space::Near - area.x(), 0, -Space::Tight, 0);
    painter.setPen(palette().color(IsSelected(row) ? QPalette::HighlightedText : QPalette::Text));
    painter.drawText(rest, Qt::AlignVCenter | Qt::TextSingleLine,
                     fontMetrics().elidedText(text, Qt::ElideRight, rest.width()));
    return true;
  };
  Refresh();
}

void TCausesView::Refresh() {
  const std::vector<TBounceCause> &causes = lists_.Causes.Causes();
  const bool hasOthers = !causes.empty() && !causes.back().Codes.empty();
  SetRowCount(static_cast<int>(causes.size()) - (causes.empty() || hasOthers ? 0 : 1));
  Invalidate();
}

const TBounceCause *TCausesView::Cause(int row) const {
  const std::vector<TBounceCause> &causes = lists_.Causes.Causes();
  return row >= 0 && row < static_cast<int>(causes.size()) ? &causes[static_cast<size_t>(row)] : nullptr;
}

std::string TCausesView::GetCellText(const TCol &col, int row) const {
  if (!Cause(row)) return "";
  if (&col == name_) return Loc(Cause(row)->Name);
  return NumberText(lists_.Bounces.Shown.GetCountBounceCause(*Cause(row)));
}

bool TCausesView::IsChecked(const TCol &, int row) const {
  return Cause(row) && lists_.Bounces.Shown.IsCauseVisible(*Cause(row));
}

void TCausesView::SetChecked(const TCol &, int row, bool) {
  if (!Cause(row)) return;
  lists_.Bounces.Shown.ChangeCauseVisibility(*Cause(row));
  emit lists_.Changed();
}

void TCausesView::resizeEvent(QResizeEvent *event) {
  TCustomGrille::resizeEvent(event);
  name_->SetWidth(viewport()->width() - count_->GetWidth() - GetSystemCol(2).GetWidth());
}
