/*
 * Works out the state of each check box from the few ids in chosen_ instead of storing a state for
 * every group. A group's own mark counts only while nothing below it is checked; otherwise its
 * children decide, level by level. Toggle edits the set for a click, Show replaces it, and Chosen
 * gives it back without ids that the tree no longer has.
 */
#include "crm/GroupChecks.h"
#include <algorithm>

GroupCheck TGroupChecks::StateOf(int64_t id) const {
  const TGroupNode *node = groups_.GetNodeByIDGr(id);
  if (!node) return GroupCheck::Unchecked;
  if (!HasChecked(node->Children)) return chosen_.contains(id) ? GroupCheck::Checked : GroupCheck::Unchecked;
  const bool all =
      std::ranges::none_of(node->Children, [&](int64_t child) { return StateOf(child) == GroupCheck::Unchecked; });
  return all ? GroupCheck::Checked : GroupCheck::Partly;
}

bool TGroupChecks::HasChecked(const std::vector<int64_t> &level) const {
  return std::ranges::any_of(level, [&](int64_t id) { return StateOf(id) != GroupCheck::Unchecked; });
}

void TGroupChecks::Toggle(int64_t id, bool single) {
  const TGroupNode *node = groups_.GetNodeByIDGr(id);
  const bool wasChecked = StateOf(id) != GroupCheck::Unchecked;
  if (single || !node) chosen_.clear();
  if (!node) return;
  for (const int64_t below : groups_.WithAllBelow(id)) chosen_.erase(below);
  const TGroupNode *parent = groups_.GetNodeByIDGr(node->ParentId);
  if (wasChecked) {
    // Who leaves the last group below another one is in that one.
    if (parent && !HasChecked(parent->Children)) chosen_.insert(parent->GroupId);
    return;
  }
  chosen_.insert(id);
  // StateOf ignores marks above a checked group, but Chosen would still return them as
  // memberships.
  for (; parent; parent = groups_.GetNodeByIDGr(parent->ParentId)) chosen_.erase(parent->GroupId);
}

TMembership TGroupChecks::Chosen() const {
  TMembership chosen;
  for (const int64_t id : chosen_)
    if (groups_.GetNodeByIDGr(id)) chosen.push_back(id);
  return chosen;
}
