// The check boxes before the groups of a tree: which groups a person has chosen. A group above a chosen one is checked
// when all groups below it are, else partly checked. Views show the states, by group id.
#pragma once
#include "crm/Groups.h"
#include <set>

enum class GroupCheck { Unchecked = 1, Checked = 2, Partly = 3 };

class TGroupChecks {
public:
  explicit TGroupChecks(const TCrmGroups &groups) : groups_(groups) {}
  GroupCheck StateOf(int64_t id) const;
  /// A click. An id that is no group unchecks all; `single` allows one group at a time.
  void Toggle(int64_t id, bool single);
  /// These are checked, and no others.
  void Show(const TMembership &groups) { chosen_ = {groups.begin(), groups.end()}; }
  /// What is checked. Who was in a group and in one below it stays in both.
  TMembership Chosen() const;

private:
  bool HasChecked(const std::vector<int64_t> &level) const;
  const TCrmGroups &groups_;
  std::set<int64_t> chosen_;
};
