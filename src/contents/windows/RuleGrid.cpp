/*
 * Shows the rules of one content in two columns, the joining word and the rule as a sentence. Show
 * takes a copy of the rules and captions, from which the cell callbacks read text and colours. The
 * grid changes no rule itself: keys and double clicks go out as signals, and the owner calls Show
 * again with the result. A content without rules gets a hint painted in place of the rows.
 */
#include "contents/windows/RuleGrid.h"
#include "message/RuleSentence.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QKeyEvent>
#include <QPainter>

namespace {

constexpr int JoinWidth = 80;

} // namespace

TRuleGrid::TRuleGrid() : join_(&AddCol()), rule_(&AddCol()) {
  setObjectName("DVRegle");
  setFrameShape(QFrame::NoFrame);
  SetOptions(goMultiSelect | goColSize);
  for (TCol *col : {join_, rule_}) col->SetMinWidth(50);
  join_->SetWidth(JoinWidth);
  setMouseTracking(true);
  SetCaptions();
  // The first rule has nothing before it to be joined to, so its joining cell stays empty. A rule
  // whose column is missing gets a text that says so.
  OnGetStringCell = [this](const TCol &col, int row) {
    const TRegle &rule = rules_[size_t(row)];
    if (&col == rule_)
      return IsColumnGone(rule, captions_) ? LocFormat("qsSUBRuleWithoutColumn", SentenceOf(rule)) : SentenceOf(rule);
    return row == 0 ? "" : GetJointureTextWithIndice(rule.And);
  };
  OnPaintCell = [this](QPainter &painter, QString &, const TCol &col, int row, const QRect &area) {
    return PaintCell(painter, col, row, area);
  };
  OnKeyDown = [this](QKeyEvent &event) {
    if (event.key() == Qt::Key_Insert) emit AddWanted();
    else if (event.key() == Qt::Key_Delete) emit DeleteWanted();
    else if (event.key() == Qt::Key_F2 || event.key() == Qt::Key_Return) emit EditWanted();
    else if (event.key() == Qt::Key_Space) emit JoinWanted();
    else return false;
    return true;
  };
  connect(this, &TCustomGrille::CellClicked, this, [this](TCol *col, int, Qt::KeyboardModifiers, bool isDouble) {
    if (isDouble) emit col == join_ ? JoinWanted() : EditWanted();
  });
  connect(this, &TCustomGrille::MouseOverCell, this, &TRuleGrid::MouseOver);
}

void TRuleGrid::SetCaptions() {
  join_->Caption = Loc("qsUFSColumnUnionCaption");
  rule_->Caption = Loc("qsUFSColumnRuleCaption");
  UpdateCols();
}

// Without a content the grid is empty and shows no hint either, which is why hasContent_ is kept
// apart from the rules.
void TRuleGrid::Show(const TContenu *content, std::vector<std::string> captions) {
  const int first = GetFirstRow(), last = GetLastRow();
  BeginUpdate();
  rules_ = content ? content->Rules : std::vector<TRegle>();
  captions_ = std::move(captions);
  hasContent_ = content;
  const int count = int(rules_.size());
  SetRowCount(count);
  EndUpdate();
  // The old selection is cut to the rows that are left: with rows 2 to 4 chosen and three rows
  // remaining, row 2 is chosen. A first row of -1 becomes row 0.
  if (count > 0) SelectRows(std::clamp(first, 0, count - 1), std::clamp(last, 0, count - 1));
  Invalidate();
}

// Returns true to tell the grid that the cell is painted.
bool TRuleGrid::PaintCell(QPainter &painter, const TCol &col, int row, const QRect &area) {
  const TRegle &rule = rules_[size_t(row)];
  const bool isInvalid = IsColumnGone(rule, captions_);
  QColor color = isInvalid ? Colors().danger : Colors().text;
  // The joining word has its own colours, even in a rule whose column is missing.
  if (&col == join_) color = rule.And ? Colors().danger : Colors().success;
  QRect place = area.adjusted(Space::Near, 0, -Space::Tight, 0);
  if (&col == rule_ && isInvalid) {
    const int top = place.center().y() - Size::Icon / 2;
    Icon("warning-circle", Tone::Danger).paint(&painter, place.left(), top, Size::Icon, Size::Icon);
    place.setLeft(place.left() + int(Size::Icon) + Space::Tight);
  }
  painter.setPen(color);
  painter.drawText(
      place, Qt::AlignVCenter | Qt::TextSingleLine,
      painter.fontMetrics().elidedText(QString::fromStdString(GetCellText(col, row)), Qt::ElideRight, place.width()));
  return true;
}

// Only joining cells below the first row get the hand, as the first has no word to change. The tip
// names the opposite of the present word, which a change would bring.
void TRuleGrid::MouseOver(const TCol *col, int row) {
  const bool isJoin = col == join_ && row > 0;
  viewport()->setCursor(isJoin ? Qt::PointingHandCursor : Qt::ArrowCursor);
  viewport()->setToolTip(!isJoin ? QString()
                                 : QString::fromStdString(Loc(rules_[size_t(row)].And ? "qsSUBChangeJointureOR"
                                                                                      : "qsSUBChangeJointureAND")));
}

void TRuleGrid::resizeEvent(QResizeEvent *event) {
  TCustomGrille::resizeEvent(event);
  // The rule column takes what the joining column leaves, but at least its minimum: a view 400
  // wide with 80 for joining gives it 320.
  rule_->SetWidth(std::max(50, viewport()->width() - join_->GetWidth()));
}

/// A content without rules is read by nobody: that must not be found out after the send.
void TRuleGrid::paintEvent(QPaintEvent *event) {
  // The base paints first, so that it doesn't cover the hint.
  TCustomGrille::paintEvent(event);
  if (!rules_.empty() || !hasContent_) return;
  QPainter painter(viewport());
  painter.setPen(Colors().mutedText);
  painter.drawText(viewport()->rect().adjusted(Space::Page, Space::Page, -Space::Page, -Space::Page),
                   Qt::AlignHCenter | Qt::AlignTop | Qt::TextWordWrap, QString::fromStdString(Loc("qsSUBSayWho")));
}
