/*
 * Shows the size of the message, or the reason why it can't be built, and follows TMessageBuilds
 * by its SizeChanged signal. Show() sets text, tip and visibility together, while the colour is
 * worked out anew at each painting.
 */
#include "workspace/windows/MessageSizeLabel.h"
#include "session/MessageBuilds.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "ui/RichText.h"
#include <QPainter>

TMessageSizeLabel::TMessageSizeLabel(const TMessageBuilds &builds) : builds_(builds) {
  setObjectName("MessageSize");
  setTextFormat(Qt::PlainText); // it may name files
  setContentsMargins(Space::Row, Space::Tight, Space::Row, Space::Near);
  setMinimumWidth(1); // a long text is cut
  connect(&builds, &TMessageBuilds::SizeChanged, this, &TMessageSizeLabel::Show);
  // The signal tells only of later changes; this shows the present state.
  Show();
}

void TMessageSizeLabel::Show() {
  // Indexed by the value of WeightOf(), so the order must be that of MessageWeight.
  constexpr const char *Hints[] = {"qsMsgSizeLight", "qsMsgSizeHeavy", "qsMsgSizeTooHeavy"};
  const int64_t size = builds_.MessageSize();
  const bool isBuilt = builds_.Problem().empty();
  setText(QString::fromStdString(!isBuilt   ? builds_.Problem()
                                 : size > 0 ? LocFormat("qsMsgSizeLabel", MessageSizeText(size))
                                            : ""));
  setToolTip(isBuilt ? QString::fromStdString(Loc(Hints[static_cast<int>(WeightOf(size))]))
                     : PlainTip(QString::fromStdString(builds_.WholeProblem())));
  // Without a parent, show() would open the label as a window of its own.
  if (text().isEmpty() || !isWanted_) hide();
  else if (parentWidget()) show();
}

void TMessageSizeLabel::SetWanted(bool wanted) {
  isWanted_ = wanted;
  Show();
}

QColor TMessageSizeLabel::TextColor() const {
  if (!builds_.Problem().empty()) return Colors().danger;
  return WeightOf(builds_.MessageSize()) == MessageWeight::TooHeavy ? Colors().danger : Colors().mutedText;
}

void TMessageSizeLabel::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  painter.setPen(TextColor());
  const QRect area = contentsRect();
  QStringList lines = text().split('\n');
  // Each line is shortened by itself, "long name" to something like "long n…". Only the painted
  // copy is cut; text() stays whole.
  for (QString &line : lines) line = fontMetrics().elidedText(line, Qt::ElideRight, area.width());
  painter.drawText(area, Qt::AlignLeft | Qt::AlignVCenter, lines.join('\n'));
}
