/*
 * Shows, for one person, a button for the sent flag and one for each link in a single row that
 * scrolls sideways. Outdated only sets a flag; the next ShowPerson rebuilds the buttons and then
 * sets their icons from the person's row. A click on a link's button is passed on as LinkClicked
 * with its id.
 */
#include "reports/windows/HitBar.h"
#include "recipients/windows/RecipientsGrid.h"
#include "reports/LinkResults.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/RichText.h"
#include "workspace/Workspace.h"
#include <QHBoxLayout>
#include <QScrollBar>
#include <QToolButton>
#include <QWheelEvent>

namespace {
constexpr int SentFlag = 0; // the id of no link
}

const char *HintKeyOf(SentState state) {
  switch (state) {
  case SentState::NotSent: return "qsToSend";
  case SentState::Sent: return "qsSent";
  case SentState::Bounced: return "qsBounced";
  case SentState::Abuse: break;
  }
  // Abuse leaves the switch to end here, so a value outside the listed states gets a text too.
  return "qsAbused";
}

THitBar::THitBar(TWorkspace &workspace, TRecipientsGrid &grid) : workspace_(workspace), grid_(grid) {
  setObjectName("tbx_flag");
  setFrameShape(NoFrame);
  setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  // The ignored width keeps a long row of buttons from widening the form around it.
  setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
  setFixedHeight(int(Size::Control) + horizontalScrollBar()->sizeHint().height());
}

void THitBar::Add(const std::string &caption, int linkId, const char *icon, const QString &text, const QString &hint) {
  const int field = workspace_.Campaign.Recipients.Fields().FindByCaption(caption);
  // A column the table doesn't have gets no button, so buttons_ holds only fields that can be
  // read.
  if (field < 0) return;
  const auto button = new QToolButton;
  button->setAutoRaise(true);
  button->setToolButtonStyle(text.isEmpty() ? Qt::ToolButtonIconOnly : Qt::ToolButtonTextBesideIcon);
  button->setText(text);
  button->setToolTip(PlainTip(hint));
  button->setAccessibleName(hint);
  widget()->layout()->addWidget(button);
  if (linkId != SentFlag) connect(button, &QToolButton::clicked, this, [this, linkId] { emit LinkClicked(linkId); });
  buttons_.push_back({button, field, linkId, icon});
}

void THitBar::MakeButtons() {
  // Must go along with the old row: setWidget deletes that row and its buttons, and the pointers
  // kept here would dangle.
  buttons_.clear();
  const auto row = new QWidget;
  const auto layout = new QHBoxLayout(row);
  layout->setContentsMargins(Space::Near, 0, Space::Near, 0);
  layout->setSpacing(0);
  setWidget(row); // the former one goes
  setWidgetResizable(true);
  const int sent = workspace_.Campaign.Recipients.GetFieldByContent(ContentKind::Sent);
  // The hint stays empty for now, because it depends on the person and is set in ShowPerson.
  if (sent >= 0) Add(workspace_.Campaign.Recipients.getFieldCaption(sent), SentFlag, "paper-plane-tilt", "", "");
  for (const TLinkResult &link : LinksOf(workspace_)) {
    const QString number = link.Kind == LinkKind::Link ? QString::number(link.Number) : "";
    const char *icon = link.Kind == LinkKind::Opening       ? "envelope-open"
                       : link.Kind == LinkKind::Unsubscribe ? "user-minus"
                                                            : "cursor-click";
    // The title follows on a second line of the hint unless it is the same as the caption.
    Add(ColumnOf(link.LinkId, HitColumns::Counts), link.LinkId, icon, number,
        QString::fromStdString(link.Caption + (link.Title() == link.Caption ? "" : "\n" + link.Title())));
  }
  layout->addStretch();
}

void THitBar::ShowPerson(const TRow &row) {
  if (std::exchange(areOld_, false)) MakeButtons();
  for (const auto &[button, field, linkId, icon] : buttons_) {
    const std::string value(row.GetField(field));
    // Both an empty field and "0" count as nothing: "3" gets the grid's picture for that value,
    // "0" the muted icon of the button.
    const bool isSet = !value.empty() && value != "0";
    button->setIcon(isSet ? grid_.PictureOf(field, value) : Icon(icon, Tone::Muted));
    button->setEnabled(static_cast<bool>(row));
    if (linkId == SentFlag) button->setToolTip(QString::fromStdString(Loc(HintKeyOf(ReadSentState(value)))));
  }
}

void THitBar::wheelEvent(QWheelEvent *event) {
  // Turns the vertical wheel into sideways scrolling: a notch down, usually -120, moves the row
  // 120 to the right. Accepting the event keeps it from scrolling a parent as well.
  horizontalScrollBar()->setValue(horizontalScrollBar()->value() - event->angleDelta().y());
  event->accept();
}
