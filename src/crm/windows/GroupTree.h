// The groups as a tree with check boxes, and the commands that make, rename and delete them. A membership is shown and
// read back through it.
#pragma once
#include "crm/GroupChecks.h"
#include <QTreeWidget>

class QAction;

class TGroupTree : public QTreeWidget {
  Q_OBJECT
public:
  /// With `single` the selected group is the chosen one, or "No group": there are no boxes.
  TGroupTree(TCRM &crm, TCrmGroups &groups, bool single = false);
  /// Who makes a group chooses it. Not where that changes a contact at once.
  bool ChoosesNew = true;

  /// Shows the tree as it is now. The chosen groups stay, and who was in a deleted one is in the one above.
  void Refresh();
  void Show(const TMembership &groups);
  TMembership Chosen() const;
  /// New group, new group below, rename, delete: with their names, for menus and tool bars.
  const QList<QAction *> &Commands() const { return commands_; }
  /// Those as a tool bar, to stand above the tree.
  QWidget *MakeTools() const;

signals:
  /// The person chose other groups.
  void ChosenChanged();
  /// Groups came, went or got other names.
  void GroupsChanged();

protected:
  bool event(QEvent *event) override;
  void keyPressEvent(QKeyEvent *event) override;

private:
  void AddCommands();
  void AddItems(QTreeWidgetItem *parent, const std::vector<int64_t> &ids);
  void ShowChecks();
  void ItemChanged(QTreeWidgetItem &item);
  int64_t Selected() const; // -1 for none
  void Select(int64_t id);
  bool MayBeNamed(const std::string &name);
  void CreateNewGroup(int64_t parent);
  void RenameGroup();
  bool Rename(int64_t id, const std::string &name);
  void DeleteGroup();
  void Update();

  TCRM &crm_;
  TCrmGroups &groups_;
  TGroupChecks checks_;
  const bool single_;
  bool isFilling_ = false;
  QList<QAction *> commands_;
};
