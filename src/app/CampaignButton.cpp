/*
 * Paints a tool button as a box with the campaign's name, a chevron and, while there are unsaved
 * changes, a dot. ShowCampaign stores the name as the button's text and tip, when a campaign opens
 * or the language observer calls; paintEvent reads that text but asks the campaign itself whether
 * it is dirty. So a change of the dirty state needs no more than a repaint.
 */
#include "app/CampaignButton.h"
#include "ui/Look.h"
#include "ui/LookDrawing.h"
#include "ui/RichText.h"
#include "workspace/Workspace.h"
#include <QPainter>
#include <QStyleOptionToolButton>

namespace {
constexpr int CampaignButtonHeight = 48;
constexpr int CampaignButtonPadding = 12;
constexpr double ChangedDot = 7;
} // namespace

// The observer's callback uses workspace_, which is therefore declared, and so initialised, before
// it.
TCampaignButton::TCampaignButton(TWorkspace &workspace, QMenu *menu)
    : workspace_(workspace), languageObserver_([this] { ShowCampaign(); }) {
  setObjectName("BtnManageCampaigns");
  setPopupMode(QToolButton::InstantPopup);
  setMenu(menu);
  setFocusPolicy(Qt::TabFocus);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
  connect(&workspace.Campaign, &TCampaign::Opened, this, &TCampaignButton::ShowCampaign);
  ShowCampaign();
  connect(&workspace.Campaign, &TCampaign::DirtyChanged, this, qOverload<>(&QWidget::update));
}

QSize TCampaignButton::sizeHint() const { return {160, CampaignButtonHeight}; }

void TCampaignButton::ShowCampaign() {
  const bool isOpen = workspace_.Campaign.IsOpen();
  setText(QString::fromStdString(isOpen ? workspace_.Campaign.Name() : Loc("qsNoOpenCampaign")));
  setToolTip(isOpen ? PlainTip(text()) : "");
}

void TCampaignButton::paintEvent(QPaintEvent *) {
  QStyleOptionToolButton option;
  initStyleOption(&option);
  const auto &c = Colors();
  QPainter painter(this);
  const bool active = option.state & (QStyle::State_MouseOver | QStyle::State_Sunken) && isEnabled();
  const bool focus = option.state & QStyle::State_HasFocus; // the mouse gives it none
  DrawBox(painter, rect(), active ? c.hover : c.surface, focus ? c.accent : c.border, 8, focus ? 1.5 : 1);

  const QRect inside = rect().adjusted(CampaignButtonPadding, 0, -CampaignButtonPadding, 0);
  const auto color = isEnabled() ? c.text : c.disabledText;
  DrawChevron(painter, QRectF(inside.right() - 10, 0, 10, height()), Qt::DownArrow, color);
  // Places are taken from the right. At a width of 160 the inside ends at 147, the chevron begins
  // at 137 and the text may reach 129. With a dot it ends at 116, and the dot fills 122 to 129.
  int right = inside.right() - 18;
  if (workspace_.Campaign.IsDirty()) {
    right -= int(ChangedDot) + 6;
    const QRectF dot(right + 6, (height() - ChangedDot) / 2, ChangedDot, ChangedDot);
    DrawBox(painter, dot, c.accent, {}, ChangedDot / 2);
  }
  painter.setFont(Face(workspace_.Campaign.IsOpen() ? Type::Strong : Type::Body));
  painter.setPen(color);
  // What is left for the name: 104 pixels with the dot and 117 without, in the same example. A
  // longer name is cut with an ellipsis.
  const QRect place(inside.x(), 0, right - inside.x(), height());
  painter.drawText(place, Qt::AlignLeft | Qt::AlignVCenter,
                   painter.fontMetrics().elidedText(text(), Qt::ElideRight, place.width()));
}
