/*
 * Keeps the tree of groups in memory in step with the store, and reads and writes the groups of
 * contacts. CONTACT.IDGr holds a contact's one group, or a code for none or several; for several,
 * the rows in CONGROU say which. Without a draft, a new or renamed group goes to the store first
 * and then to the tree, while a deletion reads the tree anew. In a draft each change is noted as a
 * step and made in the tree alone, until CommitDraft replays the steps in one Change.
 */
#include "crm/Groups.h"
#include "base/Errors.h"
#include "crm/ContactMemory.h"
#include "crm/CrmTexts.h"
#include "shared/Loc.h"
#include "shared/Waiting.h"
#include <algorithm>
#include <utility>

/// Numbers of groups that aren't stored yet begin here.
static constexpr int64_t FirstOfDraft = int64_t{1} << 40;

// An empty membership gives NoGroup, {7} gives 7, and {7, 9} gives SeveralGroups, whose members
// must then stand in CONGROU.
int64_t GroupCode(const TMembership &groups) {
  return groups.empty() ? TCRM::NoGroup : groups.size() == 1 ? groups.front() : TCRM::SeveralGroups;
}

// The tree

const TGroupNode *TCrmGroups::GetNodeByIDGr(int64_t id) const {
  const auto found = nodes_.find(id);
  return found == nodes_.end() ? nullptr : &found->second;
}

void TCrmGroups::Place(TGroupNode node) {
  const int64_t id = node.GroupId;
  const auto parent = nodes_.find(node.ParentId);
  // The parent must be in the tree already, or the node goes to the top. ParentId changes with it,
  // because TakeOut finds the list that holds a node by its ParentId.
  if (parent == nodes_.end()) node.ParentId = -1;
  (parent == nodes_.end() ? top_ : parent->second.Children).push_back(id);
  nodes_.emplace(id, std::move(node));
}

/// With all below it.
void TCrmGroups::TakeOut(int64_t id) {
  // The id must be in the tree, as at() throws otherwise.
  const int64_t parent = nodes_.at(id).ParentId;
  std::erase(parent == -1 ? top_ : nodes_.at(parent).Children, id);
  // WithAllBelow returns a finished list, so erasing nodes doesn't disturb the walk through the
  // tree.
  for (const int64_t gone : WithAllBelow(id)) nodes_.erase(gone);
}

bool TCrmGroups::CreateGroupTree() {
  draft_.reset();
  nodes_.clear();
  top_.clear();
  return crm_.Succeeds([&] {
    TStatement groups = crm_.Database().Prepare("SELECT IDGr, ParentID, Nom FROM GROUPE ORDER BY IDGr");
    std::vector<TGroupNode> waiting; // for a parent with a higher id
    for (bool more = groups.Run(); more; more = groups.Next()) {
      TGroupNode node{groups.Number(0), groups.Number(1), FromCrm(groups.Text(2)), {}};
      if (node.ParentId == -1 || nodes_.contains(node.ParentId)) Place(std::move(node));
      else waiting.push_back(std::move(node));
    }
    for (TGroupNode &node : waiting) Place(std::move(node));
  });
}

TMembership TCrmGroups::WithAllBelow(int64_t id) const {
  TMembership ids;
  if (nodes_.contains(id)) ids.push_back(id);
  // The list grows while it is walked, so it goes by index: an insert may move the elements and
  // leave iterators dangling. With 2 and 3 below 1, and 4 below 2, it grows from 1 to 1, 2, 3 and
  // then to 1, 2, 3, 4.
  for (size_t i = 0; i < ids.size(); ++i) {
    const auto &children = nodes_.at(ids[i]).Children;
    ids.insert(ids.end(), children.begin(), children.end());
  }
  return ids;
}

TMembership TCrmGroups::All() const {
  TMembership ids;
  for (const auto &[id, node] : nodes_) ids.push_back(id);
  return ids;
}

// Groups

/// -1 for none.
int64_t TCrmGroups::Find(int64_t parent, std::string_view name) {
  TStatement find = crm_.Database().Prepare("SELECT IDGr FROM GROUPE WHERE Nom = ? AND ParentID = ?");
  return find.Run(ToCrm(name), parent) ? find.Number(0) : -1;
}

int64_t TCrmGroups::Insert(int64_t parent, std::string_view name) {
  int64_t id = crm_.GetNextIncrementalNumber("GROUPE", "IDGr");
  // A group with the number of NoGroup would read as no group at all in CONTACT.IDGr.
  if (id == TCRM::NoGroup || id == TCRM::ReservedGroup) ++id;
  crm_.Database().Prepare("INSERT INTO GROUPE(IDGr, ParentID, Nom) VALUES(?, ?, ?)").Run(id, parent, ToCrm(name));
  return id;
}

int64_t TCrmGroups::AddNewGroup(int64_t parent, std::string_view name) {
  if (name.empty() || (parent != -1 && !nodes_.contains(parent))) return -1;
  int64_t id = -1;
  if (draft_) {
    // Counts all steps of the draft, not just the added groups, and steps are only appended, so no
    // number comes twice. After two steps the next group gets FirstOfDraft + 2.
    id = FirstOfDraft + std::ssize(*draft_);
    draft_->push_back({TStep::Add, id, parent, std::string(name)});
  } else if (!crm_.Change([&] { id = Insert(parent, name); })) return -1;
  Place({id, parent, std::string(name), {}});
  return id;
}

void TCrmGroups::SetName(int64_t id, std::string_view name) {
  crm_.Database().Prepare("UPDATE GROUPE SET Nom = ? WHERE IDGr = ?").Run(ToCrm(name), id);
}

bool TCrmGroups::RenameGroup(int64_t id, std::string_view name) {
  const auto node = nodes_.find(id);
  if (name.empty() || node == nodes_.end()) return false;
  if (draft_) draft_->push_back({TStep::Rename, id, -1, std::string(name)});
  else if (!crm_.Change([&] { SetName(id, name); })) return false;
  node->second.Name = name;
  return true;
}

// The tree answers first. In a draft it answers alone, and CommitDraft looks in the store for each
// added group later. Otherwise the id found may belong to a group that the tree doesn't hold yet.
int64_t TCrmGroups::GroupAlreadyPresentsSameLevel(int64_t parent, std::string_view name) {
  for (const auto &[id, node] : nodes_)
    if (node.ParentId == parent && node.Name == name) return id;
  int64_t id = -1; // a colleague may have made it since
  if (!draft_) crm_.Succeeds([&] { id = Find(parent, name); });
  return id;
}

bool TCrmGroups::DeleteAllGroupChildFromIDGr(int64_t id, bool withContacts) {
  const TGroupNode *node = GetNodeByIDGr(id);
  if (!node) return false;
  // The branch is listed now, while the tree still has it: after TakeOut, CommitDraft could no
  // longer tell what stood below the group.
  const TStep step{TStep::Delete, id, node->ParentId, "", WithAllBelow(id), withContacts};
  if (draft_) {
    draft_->push_back(step);
    TakeOut(id);
    return true;
  }
  const bool isDeleted = ShowWait(crm_.Ask(), [&] { return crm_.Change([&] { Delete(step); }); });
  // CreateGroupTree stands first so that the tree is read anew even when deleting has failed.
  return CreateGroupTree() && isDeleted;
}

void TCrmGroups::Delete(const TStep &step) {
  TDatabase &database = crm_.Database();
  if (step.WithContacts) {
    std::vector<int64_t> contacts;
    crm_.Choose(step.AllBelow);
    // Who is in several groups has the code SeveralGroups here, so this finds only contacts whose
    // single group is among the deleted ones.
    TStatement find = database.Prepare("SELECT IDCo FROM CONTACT WHERE IDGr IN (SELECT Id FROM temp.Chosen)");
    for (bool more = find.Run(); more; more = find.Next()) contacts.push_back(find.Number(0));
    crm_.Choose(contacts);
    DeleteChosenContacts(database);
  }
  // The contacts took the place of the groups in temp.Chosen, so the groups are chosen once more
  // for the statements below.
  crm_.Choose(step.AllBelow);
  const std::string above = std::to_string(step.Parent == -1 ? TCRM::NoGroup : step.Parent),
                    noGroup = std::to_string(TCRM::NoGroup), several = std::to_string(TCRM::SeveralGroups);
  // A contact who is in the group above already can't get a second row for it. OR IGNORE leaves
  // such a row unchanged, and the DELETE that follows removes it.
  if (step.Parent != -1)
    database.Execute("UPDATE OR IGNORE CONGROU SET IDGr = " + above + " WHERE IDGr IN (SELECT Id FROM temp.Chosen)");
  // The order matters: rows of deleted groups go first, so that the count sees only what is left.
  // Say group 4 goes with 5 below it, both under 2, and a contact is in 4 and 5. One row becomes
  // 2, the other is ignored and deleted, the count is 1, CONTACT.IDGr becomes 2, and the last row
  // goes because one group needs none.
  database.Execute("DELETE FROM CONGROU WHERE IDGr IN (SELECT Id FROM temp.Chosen);"
                   "UPDATE CONTACT SET IDGr = " +
                   above + " WHERE IDGr IN (SELECT Id FROM temp.Chosen);" +
                   // Who was in several and has one left, or none, is a contact of that one, or of none.
                   "UPDATE CONTACT SET IDGr = COALESCE((SELECT IDGr FROM CONGROU WHERE IDCo = CONTACT.IDCo), " +
                   noGroup + ") WHERE IDGr = " + several +
                   " AND (SELECT COUNT(*) FROM CONGROU WHERE IDCo = CONTACT.IDCo) < 2;" +
                   "DELETE FROM CONGROU WHERE IDCo NOT IN (SELECT IDCo FROM CONTACT WHERE IDGr = " + several + ");" +
                   "DELETE FROM GROUPE WHERE IDGr IN (SELECT Id FROM temp.Chosen);");
}

bool TCrmGroups::CommitDraft(TMembership &chosen) {
  // The draft ends before anything is stored, so it is over even if storing fails. Without a draft
  // there are no steps, and only the tree is read anew.
  const std::vector<TStep> steps = std::exchange(draft_, std::nullopt).value_or(std::vector<TStep>());
  std::map<int64_t, int64_t> stored; // the numbers of new groups
  // An id that no step has added, -1 included, comes back unchanged.
  const auto numberOf = [&](int64_t id) { return stored.contains(id) ? stored[id] : id; };
  const auto store = [&] {
    for (const TStep &step : steps) {
      TStep real = step;
      // A group is added before anything below it, so the parent's real number is known by now. If
      // the draft's first group was stored as 12, a group added below it is stored with ParentID
      // 12.
      for (int64_t *id : {&real.Id, &real.Parent}) *id = numberOf(*id);
      std::ranges::transform(real.AllBelow, real.AllBelow.begin(), numberOf);
      if (step.Kind == TStep::Add) {
        const int64_t theirs = Find(real.Parent, real.Name); // a colleague had the same idea meanwhile
        stored[step.Id] = theirs >= 0 ? theirs : Insert(real.Parent, real.Name);
      } else if (step.Kind == TStep::Rename) SetName(real.Id, real.Name);
      else Delete(real);
    }
  };
  const bool deletes = std::ranges::any_of(steps, [](const TStep &step) { return step.Kind == TStep::Delete; });
  const bool isStored =
      steps.empty() || (deletes ? ShowWait(crm_.Ask(), [&] { return crm_.Change(store); }) : crm_.Change(store));
  std::ranges::transform(chosen, chosen.begin(), numberOf);
  // Draft numbers begin at FirstOfDraft, but the stored ones may lie below others in the list, and
  // a membership must be ascending.
  std::ranges::sort(chosen);
  return CreateGroupTree() && isStored;
}

// Members

TMembership TCrmGroups::MembershipOf(int64_t contact) {
  TMembership groups;
  crm_.Succeeds([&] { groups = TMemberships(crm_.Database()).Read(contact); });
  return groups;
}

std::optional<TMembership> TCrmGroups::MembershipOfAll(std::span<const int64_t> contacts) {
  // For a single contact even several groups can be read. For more contacts only the codes are
  // compared, and SeveralGroups doesn't tell which groups are meant.
  if (contacts.size() == 1) return MembershipOf(contacts.front());
  std::optional<TMembership> groups;
  const auto find = [&] {
    crm_.Choose(contacts);
    // Two different codes already settle that there is no common answer, so the query stops there.
    // No row, a second row or SeveralGroups leaves the result without a value, while NoGroup gives
    // an empty membership, which is an answer.
    TStatement codes =
        crm_.Database().Prepare("SELECT DISTINCT IDGr FROM CONTACT WHERE IDCo IN (SELECT Id FROM temp.Chosen) LIMIT 2");
    if (!codes.Run()) return;
    const int64_t code = codes.Number(0);
    if (code == TCRM::SeveralGroups || codes.Next()) return;
    groups = code == TCRM::NoGroup ? TMembership() : TMembership{code};
  };
  crm_.Work(std::ssize(contacts), [&] { return crm_.Succeeds(find); });
  return groups;
}

bool TCrmGroups::UpdateGroups(std::span<const int64_t> contacts, const TMembership &groups, GroupMode mode,
                              const std::function<void(size_t, const TMembership &)> &changed,
                              const std::optional<TMembership> &replaced) {
  std::vector<TMembership> results;
  const auto update = [&] {
    TMemberships memberships(crm_.Database());
    // Stands before the loop so that a missing group throws before the first contact is written.
    memberships.Require(groups);
    for (const int64_t contact : contacts) {
      const TMembership old = memberships.Read(contact);
      TMembership kept = old;
      // Without `replaced` every old group goes, with it only those it lists. A contact in 3, 5
      // and 8, with {3, 5} replaced and {9} chosen, keeps 8 and ends up in 8 and 9.
      if (mode == GroupMode::Replace)
        std::erase_if(kept,
                      [&](int64_t id) { return !replaced || std::ranges::find(*replaced, id) != replaced->end(); });
      results.push_back(TMemberships::Combine(kept, groups, GroupMode::Add));
      // Replace writes even when nothing seems to change: Read leaves out groups that are gone,
      // while the stored rows may still name them.
      if (mode == GroupMode::Replace || results.back() != old) memberships.Write(contact, results.back());
    }
  };
  const bool succeeded = crm_.Work(std::ssize(contacts), [&] { return crm_.Change(update, std::ssize(contacts)); });
  if (!succeeded) CreateGroupTree(); // one may be gone
  // The callers hear of the new groups only after the whole change has succeeded. The results
  // stand in the order of the contacts, so one index serves both.
  for (size_t i = 0; succeeded && i < results.size(); ++i) changed(i, results[i]);
  return succeeded;
}

std::string TCrmGroups::GetGroupNameByIDGrInTree(int64_t id) const {
  if (id == TCRM::SeveralGroups) return GetTextMultiGroup();
  const TGroupNode *node = GetNodeByIDGr(id);
  // NoGroup has no node, so it gets its text here, as does an id that the tree doesn't hold.
  return node ? node->Name : GetTextNoGroup();
}

std::string TCrmGroups::LabelOf(const TMembership &groups) const { return GetGroupNameByIDGrInTree(GroupCode(groups)); }

// Ids without a node are left out, and if no name remains, the text for no group is given.
std::string TCrmGroups::NamesOf(const TMembership &groups, std::string_view separator) const {
  std::string names;
  for (const int64_t id : groups)
    if (const TGroupNode *node = GetNodeByIDGr(id)) names.append(names.empty() ? "" : separator).append(node->Name);
  return names.empty() ? GetTextNoGroup() : names;
}

std::string TCrmGroups::GetTextNoGroup() { return Loc("qsCRMNoGroup"); }
std::string TCrmGroups::GetTextMultiGroup() { return Loc("qsCRMMultiGroup"); }
std::string TCrmGroups::GetTextNoFilterGroup() { return Loc("qsCRMNoFilter"); }

// Both reading statements check against GROUPE, so a deleted group never comes back from Read,
// even if a contact still names it.
TMemberships::TMemberships(TDatabase &database)
    : group_(database.Prepare("SELECT 1 FROM GROUPE WHERE IDGr = ?")),
      code_(database.Prepare("SELECT IDGr FROM CONTACT WHERE IDCo = ? AND (IDGr = " +
                             std::to_string(TCRM::SeveralGroups) + " OR IDGr IN (SELECT IDGr FROM GROUPE))")),
      several_(database.Prepare(
          "SELECT IDGr FROM CONGROU WHERE IDCo = ? AND IDGr IN (SELECT IDGr FROM GROUPE) ORDER BY IDGr")),
      setCode_(database.Prepare("UPDATE CONTACT SET IDGr = ? WHERE IDCo = ?")),
      drop_(database.Prepare("DELETE FROM CONGROU WHERE IDCo = ?")),
      add_(database.Prepare("INSERT OR REPLACE INTO CONGROU(IDCo, IDGr) VALUES(?, ?)")) {}

void TMemberships::Require(const TMembership &groups) {
  for (const int64_t group : groups)
    if (!group_.Run(group)) throw ETovarelle(Loc("qsCRMGroupGone"));
}

TMembership TMemberships::Read(int64_t contact) {
  const int64_t code = code_.Run(contact) ? code_.Number(0) : TCRM::NoGroup;
  // The code is copied out before this, since the row is no longer there after a reset.
  code_.Reset();
  if (code == TCRM::NoGroup) return {};
  if (code != TCRM::SeveralGroups) return {code};
  TMembership groups;
  // A contact marked as being in several groups may come back with one or none when the others are
  // gone.
  for (bool more = several_.Run(contact); more; more = several_.Next()) groups.push_back(several_.Number(0));
  return groups;
}

void TMemberships::Write(int64_t contact, const TMembership &groups) {
  setCode_.Run(GroupCode(groups), contact);
  WriteSeveral(contact, groups);
}

void TMemberships::WriteSeveral(int64_t contact, const TMembership &groups) {
  // Old rows go in every case, so a contact with one group or none keeps no rows that contradict
  // its code.
  drop_.Run(contact);
  if (groups.size() > 1)
    for (const int64_t group : groups) add_.Run(contact, group);
}

TMembership TMemberships::Combine(const TMembership &old, const TMembership &chosen, GroupMode mode) {
  if (mode == GroupMode::Keep) return old;
  TMembership groups = chosen;
  if (mode == GroupMode::Add) groups.insert(groups.end(), old.begin(), old.end());
  // unique drops only equal neighbours, so sorting must come first. Adding chosen {9, 3} to old
  // {3, 5} gives 9, 3, 3, 5, then 3, 3, 5, 9, and at last 3, 5, 9.
  std::ranges::sort(groups);
  groups.erase(std::unique(groups.begin(), groups.end()), groups.end());
  return groups;
}
