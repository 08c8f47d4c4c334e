// The groups of the contact store, a tree kept in memory beside the table GROUPE, and who belongs to which. Views keep
// ids of groups: a tree that is read anew leaves nothing pointing at the old one.
#pragma once
#include "crm/CRM.h"
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The groups of a contact, ascending: none, one or several.
using TMembership = std::vector<int64_t>;

struct TGroupNode {
  int64_t GroupId = -1, ParentId = -1; // -1: at the top
  std::string Name;
  std::vector<int64_t> Children;
};

/// What becomes of the groups that a contact has already. The numbers are those of imports.
enum class GroupMode { Keep, Replace, Add };

class TCrmGroups {
public:
  explicit TCrmGroups(TCRM &crm) : crm_(crm) {}

  // The tree
  /// Reads it anew. A group whose parent is gone stands at the top.
  bool CreateGroupTree();
  const std::vector<int64_t> &TopGroups() const { return top_; }
  /// None for an id that isn't in the tree.
  const TGroupNode *GetNodeByIDGr(int64_t id) const;
  /// The group and all below it, each before its children.
  TMembership WithAllBelow(int64_t id) const;
  TMembership All() const;

  // Groups
  /// The new group's id, -1 on failure.
  int64_t AddNewGroup(int64_t parent, std::string_view name);
  bool RenameGroup(int64_t id, std::string_view name);
  /// The group of that name under the parent, -1 when there is none.
  int64_t GroupAlreadyPresentsSameLevel(int64_t parent, std::string_view name);
  /// Deletes the group with all below it. Their contacts go with them when they are in no other group and
  /// `withContacts`; all others come into the group above, or lose these groups when there is none. Shows the wait
  /// window, and reads the tree anew.
  bool DeleteAllGroupChildFromIDGr(int64_t id, bool withContacts);

  /// From here on the tree alone changes: nobody else has to wait while a person thinks. Reading it anew gives that up.
  void BeginDraft() { draft_.emplace(); }
  /// Stores what was changed since, and reads the tree anew. `chosen` gets the numbers that new groups have then.
  bool CommitDraft(TMembership &chosen);

  // Members
  TMembership MembershipOf(int64_t contact);
  /// Of one contact, or of several that are all in the same group or all in none; else nothing.
  std::optional<TMembership> MembershipOfAll(std::span<const int64_t> contacts);
  /// Changes the groups of contacts and gives what each has now, in the order of the ids. Fails when one of the groups
  /// is gone. With `replaced` nobody leaves any other group than these.
  bool UpdateGroups(std::span<const int64_t> contacts, const TMembership &groups, GroupMode mode,
                    const std::function<void(size_t index, const TMembership &groups)> &changed,
                    const std::optional<TMembership> &replaced = {});
  /// What a grid shows of CONTACT.IDGr: the group's name, "several groups" or "no group".
  std::string GetGroupNameByIDGrInTree(int64_t id) const;
  std::string LabelOf(const TMembership &groups) const;
  /// The names, joined.
  std::string NamesOf(const TMembership &groups, std::string_view separator) const;
  static std::string GetTextNoGroup();
  static std::string GetTextMultiGroup();
  static std::string GetTextNoFilterGroup();

private:
  struct TStep {
    enum { Add, Rename, Delete } Kind;
    int64_t Id, Parent;
    std::string Name = {};
    TMembership AllBelow = {};
    bool WithContacts = false;
  };
  void Place(TGroupNode node);
  void TakeOut(int64_t id);
  // In the store. These throw ETovarelle.
  int64_t Find(int64_t parent, std::string_view name);
  int64_t Insert(int64_t parent, std::string_view name);
  void SetName(int64_t id, std::string_view name);
  void Delete(const TStep &step);
  TCRM &crm_;
  std::map<int64_t, TGroupNode> nodes_;
  std::vector<int64_t> top_;
  std::optional<std::vector<TStep>> draft_;
};

/// What stands in CONTACT.IDGr.
int64_t GroupCode(const TMembership &groups);

/// Reads and writes the groups of many contacts. Throws ETovarelle.
class TMemberships {
public:
  explicit TMemberships(TDatabase &database);
  /// Throws when a colleague has deleted one of them.
  void Require(const TMembership &groups);
  /// Without groups that are gone.
  TMembership Read(int64_t contact);
  void Write(int64_t contact, const TMembership &groups);
  /// Beside a contact that was written with its group code.
  void WriteSeveral(int64_t contact, const TMembership &groups);
  /// What the contact has afterwards.
  static TMembership Combine(const TMembership &old, const TMembership &chosen, GroupMode mode);

private:
  TStatement group_, code_, several_, setCode_, drop_, add_;
};
