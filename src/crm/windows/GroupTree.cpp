/*
 * Shows the groups as a tree in which several can be checked or, with single_, one can be
 * selected. The groups live in groups_ and the checks in checks_; the items only mirror them and
 * are made anew by Refresh, so ids are kept across it and never item pointers. A change by the
 * person arrives in ItemChanged, where isFilling_ tells it from the tree's own filling. Commands
 * change groups_ first, then refresh the tree and emit GroupsChanged.
 */
#include "crm/windows/GroupTree.h"
#include "shared/Acts.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/EmptyCard.h"
#include "ui/Icons.h"
#include "ui/Named.h"
#include "ui/PostCommand.h"
#include "ui/PostOnce.h"
#include "ui/ToolRow.h"
#include <QAction>
#include <QHeaderView>
#include <QKeyEvent>
#include <QScopedValueRollback>
#include <QTreeWidgetItemIterator>
#include <algorithm>

namespace {

// Each item carries its group's id in the user role of its first column.
int64_t IdOf(const QTreeWidgetItem &item) { return item.data(0, Qt::UserRole).toLongLong(); }

Qt::CheckState StateOf(GroupCheck check) {
  return check == GroupCheck::Checked  ? Qt::Checked
         : check == GroupCheck::Partly ? Qt::PartiallyChecked
                                       : Qt::Unchecked;
}

} // namespace

TGroupTree::TGroupTree(TCRM &crm, TCrmGroups &groups, bool single)
    : crm_(crm), groups_(groups), checks_(groups), single_(single) {
  setObjectName("ArbreGroup");
  header()->hide();
  setUniformRowHeights(true);
  setEditTriggers(QAbstractItemView::EditKeyPressed);
  AddCommands();
  ShowWhileEmpty(*this, "qsCRMNoGroups", commands_[0]);
  // Has to come before Refresh, which builds the items from these nodes.
  groups_.CreateGroupTree(); // colleagues may have changed it
  connect(this, &QTreeWidget::itemChanged, this, [this](QTreeWidgetItem *item) { ItemChanged(*item); });
  connect(this, &QTreeWidget::itemSelectionChanged, this, &TGroupTree::Update);
  Refresh();
}

void TGroupTree::AddCommands() {
  // The order of the calls below counts: other methods take the new root group as commands_[0],
  // the subgroup as 1 and the removal as 3.
  const auto add = [this](const char *name, const char *icon, std::function<void()> run) {
    const auto action = Named<QAction>(name, Icon(icon), "", this);
    connect(action, &QAction::triggered, this, [this, run] { PostCommand(this, "group", run); });
    commands_.append(action);
  };
  // -1 stands for no parent, so the group is made at the top.
  add("AcRootGroup", "folder-plus", [this] { CreateNewGroup(-1); });
  add("AcNewGroup", "tree-structure", [this] { CreateNewGroup(Selected()); });
  add("AcRenameGroup", "pencil-simple", [this] { RenameGroup(); });
  add("AcRemoveGroup", "trash", [this] { DeleteGroup(); });
  addActions(commands_);
  setContextMenuPolicy(Qt::ActionsContextMenu);
}

QWidget *TGroupTree::MakeTools() const {
  const auto tools = new TToolRow;
  // The buttons use the very actions of the context menu, so Update enables or disables both
  // together.
  for (QAction *command : commands_) tools->Add(command);
  tools->AddStretch();
  return tools;
}

void TGroupTree::Update() {
  // A root group can be made at any time; the other commands need a selected group.
  for (QAction *action : commands_) action->setEnabled(action == commands_[0] || Selected() >= 0);
}

// What is shown

void TGroupTree::Refresh() {
  // The items are about to be deleted, so the selection is remembered by its id.
  const int64_t selected = Selected();
  {
    const QScopedValueRollback filling(isFilling_, true);
    clear();
    // A single choice needs an entry for no group, as there is no check to take away.
    if (single_) {
      const auto none = new QTreeWidgetItem(this, {QString::fromStdString(groups_.GetTextNoGroup())});
      none->setData(0, Qt::UserRole, static_cast<qlonglong>(TCRM::NoGroup));
    }
    AddItems(nullptr, groups_.TopGroups());
  }
  ShowChecks();
  Select(selected);
  Update();
}

void TGroupTree::AddItems(QTreeWidgetItem *parent, const std::vector<int64_t> &ids) {
  for (const int64_t id : ids) {
    const TGroupNode &node = *groups_.GetNodeByIDGr(id);
    const auto item = parent ? new QTreeWidgetItem(parent) : new QTreeWidgetItem(this);
    item->setText(0, QString::fromStdString(node.Name));
    item->setData(0, Qt::UserRole, static_cast<qlonglong>(id));
    // Setting the flags and the texts reports changed items, which isFilling_ makes ItemChanged
    // ignore.
    if (!single_) item->setFlags(item->flags() | Qt::ItemIsEditable | Qt::ItemIsUserCheckable);
    AddItems(item, node.Children);
  }
}

void TGroupTree::ShowChecks() {
  if (single_) return;
  const QScopedValueRollback filling(isFilling_, true);
  // The binary search below needs these ids in ascending order.
  const TMembership chosen = Chosen();
  for (QTreeWidgetItemIterator item(this); *item; ++item) {
    (*item)->setCheckState(0, StateOf(checks_.StateOf(IdOf(**item))));
    // Opens the branches above each chosen group, so that no check stays hidden. Nothing is closed
    // again here.
    if (std::ranges::binary_search(chosen, IdOf(**item)))
      for (QTreeWidgetItem *above = (*item)->parent(); above; above = above->parent()) above->setExpanded(true);
  }
}

TMembership TGroupTree::Chosen() const {
  if (!single_) return checks_.Chosen();
  return Selected() < 0 ? TMembership() : TMembership{Selected()};
}

void TGroupTree::Show(const TMembership &groups) {
  // Of several groups a single choice can show only the first.
  if (single_) return Select(groups.empty() ? TCRM::NoGroup : groups.front());
  checks_.Show(groups);
  ShowChecks();
}

int64_t TGroupTree::Selected() const { return selectedItems().isEmpty() ? -1 : IdOf(*selectedItems().first()); }

void TGroupTree::Select(int64_t id) {
  // An id that is not in the tree leaves the selection as it is.
  for (QTreeWidgetItemIterator item(const_cast<TGroupTree *>(this)); *item; ++item)
    if (IdOf(**item) == id) return setCurrentItem(*item);
}

/// A check or a name that was typed: the tree itself has changed its item already.
void TGroupTree::ItemChanged(QTreeWidgetItem &item) {
  if (isFilling_) return;
  const int64_t id = IdOf(item);
  const TGroupNode *node = groups_.GetNodeByIDGr(id);
  if (!node) return;
  // The tree reports checks and names by the same signal; a text that differs from the stored name
  // must be a new name. Refresh would delete the item while its editor is still closing, so this
  // is put off. It also brings the old name back when the new one is refused.
  if (const std::string name = item.text(0).toStdString(); name != node->Name) {
    PostOnce(this, "group", [this, id, name] { // with the editor closed
      Rename(id, name);
      Refresh();
    });
    return;
  }
  // The new state comes from checks_ and not from the item's own box. All boxes are then drawn
  // again, since one change may show in other groups too.
  checks_.Toggle(id, false);
  ShowChecks();
  emit ChosenChanged();
}

/// The window around it has commands on contacts for the same keys.
bool TGroupTree::event(QEvent *event) {
  // Qt asks with this event before it runs a shortcut; accepting it makes the key arrive as a
  // normal key press, which keyPressEvent then handles.
  if (event->type() == QEvent::ShortcutOverride) {
    const int key = static_cast<QKeyEvent *>(event)->key();
    if (key == Qt::Key_Insert || key == Qt::Key_Delete) event->accept();
    if (event->isAccepted()) return true;
  }
  return QTreeWidget::event(event);
}

void TGroupTree::keyPressEvent(QKeyEvent *event) {
  // While a name is being edited, both keys belong to the text.
  const bool isEditing = state() == EditingState;
  // Insert makes a subgroup of the selected group, or a root group when none is selected. A
  // disabled action ignores its trigger, so Delete does nothing without a selection.
  if (!isEditing && event->key() == Qt::Key_Insert) return commands_[Selected() >= 0 ? 1 : 0]->trigger();
  if (!isEditing && event->key() == Qt::Key_Delete) return commands_[3]->trigger();
  QTreeWidget::keyPressEvent(event);
}

// Commands

bool TGroupTree::MayBeNamed(const std::string &name) {
  // An empty name is refused without a word, a reserved one with a message. The comparison is
  // exact, so upper and lower case count.
  if (TrimView(name).empty()) return false;
  for (const std::string &reserved :
       {groups_.GetTextNoGroup(), groups_.GetTextNoFilterGroup(), groups_.GetTextMultiGroup()})
    if (name == reserved) {
      crm_.Ask().Ask(
          {.text = Loc("qsCRMGroupReserved"), .caption = Loc("qsCRMInformation"), .picture = Picture::Information});
      return false;
    }
  return true;
}

void TGroupTree::CreateNewGroup(int64_t parent) {
  // Finds no node for a root group, and the question is then worded without a parent.
  const TGroupNode *above = groups_.GetNodeByIDGr(parent);
  const TTextAnswer answer =
      crm_.Ask().AskText({.text = above ? LocFormat("qsCRMChildGroup", above->Name) : Loc("qsCRMRootGroup"),
                          .caption = Loc("qsCRMGroupName")});
  const std::string name = Trim(answer.value);
  if (!answer.confirmed || !MayBeNamed(name)) return;
  // The same name is refused only beside its equals; it may occur again under another parent.
  if (groups_.GroupAlreadyPresentsSameLevel(parent, name) >= 0)
    return void(crm_.Ask().Ask({.text = Loc("qsCRMGroupAlreadyPresents"),
                                .caption = Loc("qsCRMInformation"),
                                .picture = Picture::Information}));
  const int64_t id = groups_.AddNewGroup(parent, name);
  if (id < 0) return crm_.TellError("qsCRMMsgRenameGroupError");
  // Done before Refresh, which draws the boxes from checks_.
  if (ChoosesNew) {
    TMembership chosen = Chosen();
    chosen.push_back(id);
    checks_.Show(chosen);
  }
  Refresh();
  Select(id);
  emit GroupsChanged();
}

void TGroupTree::RenameGroup() {
  const int64_t id = Selected();
  const TGroupNode *node = groups_.GetNodeByIDGr(id);
  if (!node) return;
  const TTextAnswer answer = crm_.Ask().AskText(
      {.text = Loc("qsCRMNewName"), .value = node->Name, .caption = LocFormat("qsCRMRenameGroup", node->Name)});
  if (answer.confirmed && Rename(id, Trim(answer.value))) Refresh();
}

bool TGroupTree::Rename(int64_t id, const std::string &name) {
  // The group must still exist. An unchanged name also gives false, but without a message, and
  // RenameGroup then saves itself the refresh.
  if (!MayBeNamed(name) || name == groups_.GetNodeByIDGr(id)->Name) return false;
  if (!groups_.RenameGroup(id, name)) {
    crm_.TellError("qsCRMMsgRenameGroupError");
    return false;
  }
  emit GroupsChanged();
  return true;
}

void TGroupTree::DeleteGroup() {
  const int64_t id = Selected();
  const TGroupNode *node = groups_.GetNodeByIDGr(id);
  if (!node) return;
  // A null here means a top group, for which the question names no parent.
  const TGroupNode *above = groups_.GetNodeByIDGr(node->ParentId);
  const TAct act = AskAct(crm_.Ask(), {.text = above ? LocFormat("qsCRMMsgDeleteSubgroup", node->Name, above->Name)
                                                     : LocFormat("qsCRMMsgDeleteGroup", node->Name),
                                       .caption = Loc("qsCRMTitleDeleteGroup"),
                                       .acts = {"qsdestroy"},
                                       .destroys = true});
  if (!act) return;
  // Copied now, as the node doesn't outlast the deletion. The groups below are collected before it
  // for the same reason.
  const int64_t parent = node->ParentId;
  TMembership chosen = Chosen();
  const TMembership gone = groups_.WithAllBelow(id);
  const auto isGone = [&](int64_t group) { return std::ranges::find(gone, group) != gone.end(); };
  const bool wasChosen = std::ranges::any_of(chosen, isGone);
  if (!groups_.DeleteAllGroupChildFromIDGr(id, false)) return crm_.TellError("qsCRMMsgDeleteGroupError");
  std::erase_if(chosen, isGone);
  // Whoever was in a deleted group moves up to its parent: with 4 and 9 chosen, deleting 9 under 2
  // leaves 4 and 2. A top group has no parent, so its choice just disappears.
  if (wasChosen && parent >= 0) chosen.push_back(parent);
  checks_.Show(chosen);
  Refresh();
  Select(parent);
  emit GroupsChanged();
}
