#include "deliverability/lists/ListChange.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "deliverability/lists/AskedPeople.h"
#include "deliverability/lists/EarlierRows.h"
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/ListEntries.h"
#include "deliverability/lists/ListFiles.h"
#include "deliverability/lists/LostEntries.h"
#include "deliverability/lists/RenewedEntries.h"
#include "deliverability/lists/RoutingBounces.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include <mutex>

namespace {
/// One for all lists: a change takes well under a second, and some change several of them.
std::recursive_mutex changingLists;
} // namespace

void LoadList(TDataList &list, const std::string &path) {
  list.SetCodePage(Utf8CodePage); // people put UTF-8 files into the folder too; the rest is read as Windows-1252
  list.LoadFromFile(path, {.Force = true});
  if (!list.LastError().empty()) throw ETovarelle(list.LastError());
  SetListFormat(list);
  MakeListColumns(list, KindOfList(path));
}

void ChangeList(const std::string &path, const std::function<bool(TDataList &list)> &change) {
  WhileNoListChanges(FolderOf(path), [&] {
    TDataList list;
    LoadList(list, path);
    const ListKind kind = KindOfList(path);
    const bool isCounted = kind == ListKind::Bounces || kind == ListKind::Abuses;
    const TCustomDataList before = list;
    if (!change(list)) return;
    MakeListsFolder(FolderOf(path));
    if (isCounted) KeepEarlierRows(path, before, list);
    if (IsWatchedForLosses(path)) KeepRemoved(path, before, list);
    if (list.Save(path) >= 0) return;
    // Foreign files hold names in any script beside the addresses: nobody's "no" is refused for them.
    list.SetCodePage(Utf8CodePage);
    if (list.Save(path) < 0) throw ETovarelle(list.LastError());
  });
}

void WhileNoListChanges(const std::string &folder, const std::function<void()> &work) {
  const TFolderLock otherPrograms(folder); // first: ChangeUnsettled holds it already when it adds to lists
  const std::lock_guard lock(changingLists);
  work();
}

std::vector<std::string> ListsForNo(const std::string &folder, const std::vector<std::string> &lists) {
  std::vector<std::string> paths;
  for (const std::string &list : lists)
    if (const std::string name = FileNameOf(list); IsBlacklistName(name) && KindOfList(name) == ListKind::Emails &&
                                                   (name == ListName::DefaultEmails || FileExists(folder + name)))
      paths.push_back(folder + name);
  if (paths.empty()) paths.push_back(folder + ListName::DefaultEmails);
  return paths;
}

std::vector<std::string> ListsOfAddresses(const std::string &folder) {
  std::vector<std::string> names{ListName::DefaultEmails};
  if (!DirectoryExists(folder)) return names;
  for (const std::string &path : GetFiles(folder, "*.dbe"))
    if (const std::string name = FileNameOf(path); !EqualNoCase(name, ListName::DefaultEmails)) names.push_back(name);
  return names;
}

std::vector<std::string> AddToBlacklist(const std::string &path, const std::vector<std::string> &entries) {
  std::vector<std::string> people = entries;
  if (KindOfList(path) == ListKind::Emails) std::erase_if(people, IsWholeDomain);
  std::vector<std::string> added = AddEntries(path, people);
  KeepAsked(FolderOf(path), people);
  return added;
}

std::vector<std::string> AddEntries(const std::string &path, const std::vector<std::string> &entries) {
  std::vector<std::string> added;
  ChangeList(path, [&](TDataList &list) {
    KeepFromRenewal(path, entries);
    const int column = LookUpColumn(list, KindOfList(path)), date = TBounceColumns(list).Date;
    TEntrySet known;
    for (const TRow row : list.Rows()) known.Add(row.GetField(column));
    for (const std::string &entry : entries) {
      if (!known.Add(entry)) continue;
      const TRow row = list.AddLine("");
      row.SetField(column, TrimView(entry));
      if (date >= 0) row.SetField(date, ListDate());
      added.emplace_back(TrimView(entry));
    }
    return !added.empty() || !FileExists(path);
  });
  return added;
}

int RemoveFromList(const std::string &path, const std::vector<std::string> &addresses) {
  int removed = 0;
  TEntrySet sought;
  for (const std::string &address : addresses) sought.Add(address);
  ChangeList(path, [&](TDataList &list) {
    const int column = LookUpColumn(list, KindOfList(path));
    for (const TRow row : list.Rows())
      if (sought.Has(row.GetField(column))) {
        row.SetFlag(RowFlag::ToDelete, true);
        ++removed;
      }
    list.Rows().PackToDelete();
    return removed > 0;
  });
  return removed;
}
