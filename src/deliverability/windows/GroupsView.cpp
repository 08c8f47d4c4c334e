#include "deliverability/windows/GroupsView.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"

TGroupsView::TGroupsView(const TBlacklists &lists, const TBlacklists::TList &list) : lists_(lists), list_(list) {
  setFrameShape(QFrame::NoFrame);
  OnPaintHeader = [this](QPainter &, QString &text, bool &, int &, const TCol &col, const QRect &) {
    if (&col != &KeyCol()) return;
    const GroupedBy by = list_.Shown.Grouped();
    text = by == GroupedBy::Mark ? ""
                                 : QString::fromStdString(Loc(by == GroupedBy::Source ? "qsSource" : "qsDomainIndex"));
  };
}

std::string TGroupsView::GetCellText(const TCol &col, int row) const {
  if (row == 0 && &col != &KeyCol()) return NumberText(list_.Shown.GetAllCount());
  const std::string text = TKeyView::GetCellText(col, row);
  if (row == 0 || &col != &KeyCol()) return text;
  if (list_.Shown.Grouped() != GroupedBy::Source) return text.empty() ? Loc("qsNoValue") : text;
  if (text == TShownRows::OtherCampaigns) return Loc("qsOtherCampaign");
  if (!text.empty() && !text.starts_with("¤")) return Loc("qsActiveCampaign");
  return lists_.Texts.CalculateBounceField(ContentKind::CampaignId, text);
}
