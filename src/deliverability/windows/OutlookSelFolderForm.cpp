/*
 * Shows the folders of Outlook as a tree with check boxes and collects bounces from the ticked
 * ones. The constructor reads the folders once; after that the tree alone holds the choice, and
 * the OK button is enabled only while something is ticked. Collecting doesn't close the dialog, so
 * several collections can follow one another.
 */
#include "deliverability/windows/OutlookSelFolderForm.h"
#include "deliverability/windows/CollectionForm.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include "ui/Windows.h"
#include "workspace/Workspace.h"
#include <QHBoxLayout>
#include <QPushButton>
#include <QSignalBlocker>
#include <QTreeWidget>
#include <QTreeWidgetItemIterator>
#include <algorithm>
#include <map>

namespace {
constexpr int EntryIDRole = Qt::UserRole;
} // namespace

TFormOutlookSelFolder::TFormOutlookSelFolder(TWorkspace &workspace, std::unique_ptr<TOutlookSession> session, bool keep)
    : TTradForm("FormOutlookSelFolder"), workspace_(workspace), tree_(new QTreeWidget), keep_(keep) {
  tree_->setObjectName("tvFolders");
  tree_->setHeaderHidden(true);
  tree_->setMinimumSize(420, 320);
  const auto buttons = new QHBoxLayout;
  const auto add = [&](const char *name, std::function<void()> run) {
    const auto button = new QPushButton;
    button->setObjectName(name);
    button->setAutoDefault(false);
    connect(button, &QPushButton::clicked, this, [this, run = std::move(run)] { PostOnce(this, "command", run); });
    buttons->addWidget(button);
    return button;
  };
  add("BtnCheckAll", [this] { CheckAll(Qt::Checked); });
  add("BtnCheckNone", [this] { CheckAll(Qt::Unchecked); });
  buttons->addStretch();
  add("BtnCancel", [this] { reject(); });
  ok_ = add("BtnOK", [this] { Collect(); });
  ok_->setDefault(true);
  ok_->setEnabled(false);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Page);
  column->addWidget(tree_, 1);
  column->addLayout(buttons);
  TradControls();

  const TWaitCursor wait; // every item is looked at to count the messages
  // Takes over the session and ends with the constructor. The tree keeps only names, counts and
  // entry IDs, and Collect passes on a function that opens Outlook again.
  TMicrosoftOutlook outlook(std::move(session));
  outlook.InitArbo();
  ShowFolders(outlook.Folders());
  // Connected only now, so that filling the tree doesn't set off the handler.
  connect(tree_, &QTreeWidget::itemChanged, this, [this](QTreeWidgetItem *item) {
    Check(item, item->checkState(0));
    ok_->setEnabled(!Chosen().empty());
  });
}

/// By name below their parents; those whose parent isn't there stand at the top.
void TFormOutlookSelFolder::ShowFolders(std::vector<TMAPI_FolderInfo> folders) {
  // IDs that differ only in case count as the same folder, so "00AB" finds "00ab". The item itself
  // keeps the ID as it came.
  const auto key = [](const std::string &id) { return QString::fromStdString(id).toLower(); };
  std::stable_sort(folders.begin(), folders.end(), [](const TMAPI_FolderInfo &a, const TMAPI_FolderInfo &b) {
    return QString::fromStdString(a.Name).localeAwareCompare(QString::fromStdString(b.Name)) < 0;
  });
  std::map<QString, QTreeWidgetItem *> items;
  // All items are made before any is linked, since a child may be sorted before its parent, as
  // "Archive" is before "Inbox". The second loop runs in the same order, which keeps siblings
  // sorted by name.
  for (const TMAPI_FolderInfo &folder : folders) {
    const auto item = new QTreeWidgetItem;
    item->setText(0, QString("%1 (%2)").arg(QString::fromStdString(folder.Name), QString::number(folder.MessageCount)));
    item->setData(0, EntryIDRole, QString::fromStdString(folder.EntryID));
    item->setCheckState(0, Qt::Unchecked);
    items[key(folder.EntryID)] = item;
  }
  for (const TMAPI_FolderInfo &folder : folders) {
    QTreeWidgetItem *const item = items[key(folder.EntryID)];
    const auto parent = items.find(key(folder.ParentEntryID));
    if (parent == items.end()) tree_->addTopLevelItem(item);
    else parent->second->addChild(item);
  }
  tree_->expandAll();
  tree_->setCurrentItem(tree_->topLevelItem(0));
}

/// A folder takes those below it along.
void TFormOutlookSelFolder::Check(QTreeWidgetItem *item, Qt::CheckState state) {
  // Otherwise each change of a check box would call the handler again. The blockers of the
  // recursion nest: each restores the state it found, so the tree stays silent until the outermost
  // is gone.
  const QSignalBlocker together(tree_);
  item->setCheckState(0, state);
  // Only folders below are changed. Unticking a child leaves its parent ticked, so a folder can be
  // collected without some of those below it.
  for (int i = 0; i < item->childCount(); ++i) Check(item->child(i), state);
}

void TFormOutlookSelFolder::CheckAll(Qt::CheckState state) {
  for (int i = 0; i < tree_->topLevelItemCount(); ++i) Check(tree_->topLevelItem(i), state);
  // Check blocks the signals of the tree, so the handler that updates the button doesn't run and
  // it is done here.
  ok_->setEnabled(!Chosen().empty());
  tree_->setFocus();
}

std::vector<std::string> TFormOutlookSelFolder::Chosen() const {
  std::vector<std::string> chosen;
  // Each ticked item is listed for itself, a parent as well as its children.
  for (QTreeWidgetItemIterator item(tree_, QTreeWidgetItemIterator::Checked); *item; ++item)
    chosen.push_back((*item)->data(0, EntryIDRole).toString().toStdString());
  return chosen;
}

void TFormOutlookSelFolder::Collect() {
  TCollectionForm form(workspace_, [](const TBouncesResults &results) { return BounceReport(results, false); });
  // Folders and keep_ are read when the update starts, so a second collection uses the ticks and
  // the mode of that moment.
  const bool wentWell = form.Run([this](TCollections::TCallbacks callbacks) {
    return workspace_.Collections.UpdateBounces(
        {.Keep = keep_, .Outlook = {.Open = workspace_.Collections.OpenOutlook, .Folders = Chosen()}},
        std::move(callbacks));
  });
  keep_ |= wentWell; // a further collection mustn't replace what this one has brought
}
