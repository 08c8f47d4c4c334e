#include "deliverability/lists/Rowlists.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "deliverability/lists/ListChange.h"
#include "shared/Loc.h"
#include "shared/Strings.h"

namespace {

/// Names of lists in a sentence for the person, one a line.
void AddName(std::string &names, const std::string &path, const std::string &reason = "") {
  names += "\r\n" + ExtractFilenameNoExt(path) + (reason.empty() ? "" : " (" + reason + ")");
}

} // namespace

void TRowlists::Add(ListKind kind, const TDataList &rows) {
  TEntrySet *const sets[] = {&emails_, &domains_, &bounces_, &abuses_};
  TEntrySet &set = *sets[static_cast<size_t>(kind)];
  const int column = LookUpColumn(rows, kind);
  if (column < 0) return;
  set.Reserve(rows.GetCount());
  for (const TRow row : rows.Rows()) set.Add(row.GetField(column));
}

bool TRowlists::IsInBlackList(std::string_view address) const {
  const std::string_view folded = TEntrySet::Folded(address);
  if (emails_.HasFolded(folded)) return true;
  const size_t at = folded.find('@'), dot = folded.rfind('.');
  if (domains_.HasFolded(TrimView(at == folded.npos ? folded : folded.substr(at + 1)))) return true;
  return dot != folded.npos && domains_.HasFolded(folded.substr(dot));
}

bool TRowlists::IsInBounceList(std::string_view address) const { return bounces_.Has(address); }

bool TRowlists::IsInAbusesList(std::string_view address) const { return abuses_.Has(address); }

TRowlistsAnswer ReadRowlists(const std::string &blacklistsFolder, const std::vector<std::string> &blacklists,
                             const TEditedRows &edited) {
  const auto lists = std::make_shared<TRowlists>();
  std::string unreadable, missing;
  const auto add = [&](const std::string &path) {
    if (const TDataList *open = edited ? edited(path) : nullptr) return lists->Add(KindOfList(path), *open);
    TDataList rows;
    try {
      LoadList(rows, path);
      lists->Add(KindOfList(path), rows);
    } catch (const ETovarelle &error) {
      AddName(unreadable, path, error.what());
    }
  };
  for (const std::string &path : blacklists) {
    if (!FileExists(path)) AddName(missing, path);
    add(path);
  }
  add(blacklistsFolder + ListName::Bounces);
  add(blacklistsFolder + ListName::Abuses);
  TRowlistsAnswer answer{.Lists = lists};
  if (!unreadable.empty()) answer.Error = LocFormat("qsListsUnreadable", unreadable);
  if (!missing.empty()) answer.Missing = LocFormat("qsListsMissing", missing);
  return answer;
}
