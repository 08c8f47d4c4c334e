/*
 * Offers the ways to group the results and passes the choice on to the recipients view. Five
 * entries are fixed; those for links are made anew whenever the menu is about to open, so they
 * match the campaign at that moment. The entries share one action group, which keeps a single one
 * ticked, and each carries its grouping as a property, by which AddLinks finds the one that fits
 * the view.
 */
#include "reports/windows/GroupMenu.h"
#include "reports/LinkResults.h"
#include "ui/Icons.h"
#include "ui/PostCommand.h"
#include "workspace/Workspace.h"
#include <QActionGroup>

TGroupMenu::TGroupMenu(TWorkspace &workspace, TRecipientsView &view)
    : workspace_(workspace), view_(view), group_(new QActionGroup(this)) {
  setObjectName("TBXIndexationResultats");
  setIcon(Icon("tree-view"));
  for (const auto &[name, icon, by] : {std::tuple("TBXNoneIdxResultats", "", Indexation::None),
                                       {"TBXDomainIdxResultats", "globe", Indexation::Domains},
                                       {"TBXSentIdxResultats", "paper-plane-tilt", Indexation::Sent},
                                       {"TbxMarkIdxResultats", "check-square", Indexation::Marks},
                                       {"TBXPolitenessIdxResultats", "handshake", Indexation::Greeting}})
    Add(icon, by)->setObjectName(name);
  addSeparator();
  connect(this, &QMenu::aboutToShow, this, &TGroupMenu::AddLinks);
}

QAction *TGroupMenu::Add(const char *icon, Indexation by, int linkId) {
  QAction *action = addAction(*icon ? Icon(icon) : QIcon(), "");
  action->setCheckable(true);
  action->setProperty("indexation", static_cast<int>(by));
  group_->addAction(action);
  connect(action, &QAction::triggered, this, [this, by, linkId] {
    // The view's IndexedBy gives only the kind of grouping, so which link was chosen has to be
    // kept here for the tick.
    chosenLink_ = linkId;
    PostCommand(this, "group", [this, by, linkId] { view_.IndexationBtnClick(by, linkId); });
  });
  return action;
}

void TGroupMenu::AddLinks() {
  for (QAction *action : links_) {
    removeAction(action); // the menu opens before it is gone
    action->deleteLater();
  }
  links_.clear();
  for (const TLinkResult &link : LinksOf(workspace_)) {
    const char *icon = link.Kind == LinkKind::Opening       ? "envelope-open"
                       : link.Kind == LinkKind::Unsubscribe ? "user-minus"
                                                            : "cursor-click";
    QAction *action = Add(icon, Indexation::Link, link.LinkId);
    action->setObjectName("LnkIdx_" + QString::number(link.LinkId));
    action->setData(link.LinkId);
    // Qt takes a single ampersand in a menu text as the mark of a shortcut key; "R&D" has to be
    // given as "R&&D" to show as written.
    action->setText(QString::fromStdString(link.Caption).replace('&', "&&"));
    links_.push_back(action);
  }
  const bool hasRows = workspace_.Campaign.Recipients.GetCount() > 0;
  // The former link entries are still in the group here, since deleteLater waits for the event
  // loop. The new ones stand behind them, so the tick ends on the new one.
  for (QAction *action : group_->actions()) {
    action->setEnabled(hasRows);
    const auto by = static_cast<Indexation>(action->property("indexation").toInt());
    // The kind is enough for the fixed entries; the link entries all share one kind and are told
    // apart by their id.
    if (by == view_.IndexedBy() && (by != Indexation::Link || action->data().toInt() == chosenLink_))
      action->setChecked(true);
  }
}
