/*
 * Builds a tool window that pairs each icon of the results with its text and adds a last text
 * without an icon below them. All work is done in the constructor, and its end depends on order:
 * the labels exist before TradControls runs, and the size is fitted before the window is placed,
 * because the place is worked out from that size.
 */
#include "reports/windows/FormLegende.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include <QGridLayout>
#include <QLabel>

TFormLegende::TFormLegende(QWidget *owner) : TTradForm("FormLegende", owner) {
  setWindowFlag(Qt::Tool);
  setProperty(GoesByItself, true); // with the main window
  const struct {
    const char *name, *icon;
    Tone tone;
  } entries[] = {{"lblSent", "paper-plane-tilt", Tone::Success},
                 {"lblBounced", "arrow-u-down-left", Tone::Warning},
                 {"lblAbused", "flag", Tone::Danger},
                 {"lblHit", "check-circle", Tone::Success},
                 {"lblLeft", "user-minus", Tone::Danger},
                 {"lblNothing", "minus", Tone::Muted}};
  constexpr int TextWidth = 340;
  const auto grid = new QGridLayout(this);
  grid->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  grid->setHorizontalSpacing(Space::Row);
  grid->setVerticalSpacing(Space::Near);
  const auto addText = [&](const char *name, int row, int column) {
    const auto label = Named<QLabel>(name);
    label->setWordWrap(true);
    label->setMinimumWidth(TextWidth);
    // A text in column 1 takes one column; one in column 0 spans 2 - 0 = 2 and so runs under the
    // icons as well.
    grid->addWidget(label, row, column, 1, 2 - column);
    return label;
  };
  int row = 0;
  for (const auto &[name, icon, tone] : entries) {
    const auto picture = new QLabel;
    picture->setPixmap(IconPixmap(icon, Size::Icon, devicePixelRatioF(), tone));
    grid->addWidget(picture, row, 0, Qt::AlignTop);
    addText(name, row++, 1);
  }
  grid->setRowMinimumHeight(row++, Space::Near);
  addText("lblOpenings", row, 0)->setForegroundRole(QPalette::PlaceholderText);
  grid->setColumnStretch(1, 1);
  TradControls();
  adjustSize();
  // Sits in the lower right corner of the owner's window, one page margin inside. With that corner
  // at (1200, 800) and a size of 400 by 300, it starts at (800, 500) less the margin. The owner
  // must not be null.
  move(owner->window()->geometry().bottomRight() - QPoint(width(), height()) - QPoint(Space::Page, Space::Page));
}
