#include "deliverability/lists/ListChange.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "data/Folding.h"
#include "shared/Strings.h"
#include <mutex>
#include <unordered_set>

namespace {
/// One for all lists: a change takes well under a second, and some change several of them.
std::mutex changingLists;
} // namespace

void LoadList(TDataList &list, const std::string &path) {
  list.SetCodePage(Utf8CodePage); // people put UTF-8 files into the folder too; the rest is read as Windows-1252
  list.LoadFromFile(path, {.Force = true});
  if (!list.LastError().empty()) throw ETovarelle(list.LastError());
  SetListFormat(list);
}

void ChangeList(const std::string &path, const std::function<bool(TDataList &list)> &change) {
  const std::lock_guard lock(changingLists);
  TDataList list;
  LoadList(list, path);
  MakeListColumns(list, KindOfList(path));
  if (!change(list)) return;
  ForcePath(FolderOf(path));
  if (list.Save(path) < 0) throw ETovarelle(list.LastError());
}

int AddToBlacklist(const std::string &path, const std::vector<std::string> &entries) {
  int added = 0;
  ChangeList(path, [&](TDataList &list) {
    const int column = LookUpColumn(list, KindOfList(path));
    std::unordered_set<std::string> known;
    TFolder fold;
    for (const TRow row : list.Rows()) known.emplace(fold(TrimView(row.GetField(column))));
    for (const std::string &entry : entries) {
      const std::string_view text = TrimView(entry);
      if (text.empty() || !known.emplace(fold(text)).second) continue;
      list.AddLine("").SetField(column, text);
      ++added;
    }
    return added > 0 || !FileExists(path);
  });
  return added;
}

int RemoveFromList(const std::string &path, const std::vector<std::string> &addresses) {
  int removed = 0;
  std::unordered_set<std::string> sought;
  TFolder fold;
  for (const std::string &address : addresses) sought.emplace(fold(TrimView(address)));
  ChangeList(path, [&](TDataList &list) {
    const int column = LookUpColumn(list, KindOfList(path));
    for (const TRow row : list.Rows())
      if (sought.contains(std::string(fold(TrimView(row.GetField(column)))))) {
        row.SetFlag(RowFlag::ToDelete, true);
        ++removed;
      }
    list.Rows().PackToDelete();
    return removed > 0;
  });
  return removed;
}
