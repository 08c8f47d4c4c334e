#include "deliverability/lists/Rowlists.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "data/Folding.h"
#include "deliverability/lists/ListChange.h"
#include "shared/Loc.h"
#include "shared/Strings.h"

namespace {

/// Without blanks around it, letter case and accents.
std::string_view Folded(std::string_view address) {
  thread_local TFolder fold;
  return fold(TrimView(address));
}

/// Names of lists in a sentence for the person, one a line.
void AddName(std::string &names, const std::string &path, const std::string &reason = "") {
  names += "\r\n" + ExtractFilenameNoExt(path) + (reason.empty() ? "" : " (" + reason + ")");
}

} // namespace

void TRowlists::TSet::Add(const TDataList &rows, int column) {
  if (column < 0) return;
  keys_.SetCapacity(keys_.Count() + rows.GetCount());
  for (const TRow row : rows.Rows()) keys_.Insert(Folded(row.GetField(column)), 0);
}

bool TRowlists::TSet::Has(std::string_view folded) const { return !folded.empty() && keys_.Exists(folded); }

void TRowlists::Add(ListKind kind, const TDataList &rows) {
  TSet *const sets[] = {&emails_, &domains_, &bounces_, &abuses_};
  sets[static_cast<size_t>(kind)]->Add(rows, LookUpColumn(rows, kind));
}

bool TRowlists::IsInBlackList(std::string_view address) const {
  const std::string_view folded = Folded(address);
  if (emails_.Has(folded)) return true;
  const size_t at = folded.find('@'), dot = folded.rfind('.');
  if (domains_.Has(TrimView(at == folded.npos ? folded : folded.substr(at + 1)))) return true;
  return dot != folded.npos && domains_.Has(folded.substr(dot));
}

bool TRowlists::IsInBounceList(std::string_view address) const { return bounces_.Has(Folded(address)); }

bool TRowlists::IsInAbusesList(std::string_view address) const { return abuses_.Has(Folded(address)); }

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
