/*
 * Lists the contents of a reference as rows of two lines, with an icon for whether each is in
 * order. Show() works out the remark and the mark and stores them in the item under own roles, and
 * the delegate reads them from there when it paints. The name is the item's text, by which a
 * choice is found again after the list was filled anew.
 */
#include "contents/windows/ContentList.h"
#include "message/TextOfHtml.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/RichText.h"
#include <QPainter>
#include <QSignalBlocker>
#include <QStyledItemDelegate>

namespace {

// Own roles begin at Qt::UserRole, as Qt keeps the lower ones for itself. The enum is unscoped so
// that its values pass as int.
enum TItemRole { Remark = Qt::UserRole, IsFaulty };
constexpr qsizetype LongestRemark = 80;
constexpr int TextLeft = int(Size::Icon) + Space::Near;

class TContentDelegate : public QStyledItemDelegate {
public:
  using QStyledItemDelegate::QStyledItemDelegate;

  // The height follows the fonts: one strong line, one small line and the space around them.
  QSize sizeHint(const QStyleOptionViewItem &, const QModelIndex &) const override {
    const int lines = QFontMetrics(Face(Type::Strong)).height() + QFontMetrics(Face(Type::Small)).height();
    return {120, lines + Space::Row};
  }

  void paint(QPainter *painter, const QStyleOptionViewItem &given, const QModelIndex &index) const override {
    QStyleOptionViewItem option = given;
    initStyleOption(&option, index);
    const QStyle &style = *option.widget->style();
    // Draws the background with the look of a chosen row and nothing else; the icon and both lines
    // are painted by hand below.
    style.drawPrimitive(QStyle::PE_PanelItemViewItem, &option, painter, option.widget);
    const bool isFaulty = index.data(IsFaulty).toBool();
    const QRect area = option.rect.adjusted(Space::Near, Space::Tight, -Space::Near, -Space::Tight);
    Icon(isFaulty ? "warning-circle" : "check-circle", isFaulty ? Tone::Danger : Tone::Success)
        .paint(painter, area.left(), area.top() + 1, Size::Icon, Size::Icon);

    // Both lines share one area, the name at its top and the remark at its bottom. What is too
    // wide ends in an ellipsis.
    const auto write = [&](const QString &text, Type type, const QColor &color, Qt::Alignment place) {
      painter->setFont(Face(type));
      painter->setPen(color);
      const QRect line = area.adjusted(TextLeft, 0, 0, 0);
      painter->drawText(line, int(place | Qt::AlignLeft) | Qt::TextSingleLine,
                        painter->fontMetrics().elidedText(text, Qt::ElideRight, line.width()));
    };
    // `write` changes font and pen, which would carry over into what is painted next.
    painter->save();
    write(index.data().toString(), Type::Strong, Colors().text, Qt::AlignTop);
    write(index.data(Remark).toString(), Type::Small, isFaulty ? Colors().danger : Colors().mutedText, Qt::AlignBottom);
    painter->restore();
  }
};

// The missing rules are told first, then the missing column; the beginning of the text shows when
// neither is the case.
QString RemarkOn(const TContenu &content, bool isColumnGone) {
  if (content.Rules.empty()) return QString::fromStdString(Loc("qsSUBNobody"));
  if (isColumnGone) return QString::fromStdString(Loc("qsSUBColumnGone"));
  return QString::fromStdString(TextOfContent(content.Text)).simplified().left(LongestRemark);
}

} // namespace

TContentList::TContentList(const char *name) {
  setObjectName(name);
  setItemDelegate(new TContentDelegate(this));
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setFrameShape(QFrame::NoFrame);
}

void TContentList::Show(const TReference *reference, const std::vector<std::string> &captions) {
  // Has to be read before clear(), which takes the choice away.
  const std::string chosen = Selected();
  // Emptying and filling would otherwise report changes of the current row that nobody made.
  const QSignalBlocker quiet(this);
  clear();
  if (!reference) return;
  for (const TContenu &content : reference->Contents) {
    const auto item = new QListWidgetItem(QString::fromStdString(content.Name), this);
    const bool isColumnGone = content.GetCountInvalidRuleOfContent(captions) > 0;
    item->setData(Remark, RemarkOn(content, isColumnGone));
    item->setData(IsFaulty, content.Rules.empty() || isColumnGone);
    item->setToolTip(PlainTip(QString::fromStdString(TextOfContent(content.Text)).left(2000)));
  }
  // The first row is the fallback: when `chosen` is empty or its content is gone, Select() finds
  // no match and leaves it.
  setCurrentRow(0);
  Select(chosen);
}

// A current item that isn't selected counts as no choice.
std::string TContentList::Selected() const {
  const QListWidgetItem *item = currentItem();
  return item && item->isSelected() ? item->text().toStdString() : "";
}

// Case doesn't matter. Without a match the present choice stays.
void TContentList::Select(const std::string &name) {
  const QSignalBlocker quiet(this);
  for (int i = 0; i < count(); ++i)
    if (EqualNoCase(item(i)->text().toStdString(), name)) setCurrentRow(i);
}
