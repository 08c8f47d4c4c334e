#include "recipients/RecipientRules.h"
#include "base/Errors.h"
#include "campaign/RowAddress.h"
#include "data/ColumnNames.h"
#include "data/DataContents.h"
#include "data/RowsWhere.h"
#include "engine/hashing/HashTab.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

/// Which rows go when each address stays once: of its copies the one that tells most stays. Rows without an address may be
/// different people.
std::vector<bool> FindCopies(const TDataList &list, int email, TProgress *progress) {
  std::vector<bool> goes(static_cast<size_t>(list.GetCount()));
  THashTab staying(THashTab::ExactKeys); // the index of the row by its lower-case address
  staying.SetCapacity(std::max(list.GetCount(), 100));
  for (int i = 0; i < list.GetCount(); ++i) {
    StepRow(progress, i, list.GetCount());
    const std::string_view address = TrimView(list.Get(i).GetField(email));
    if (address.empty()) continue;
    const std::string lower = LowerText(address);
    int32_t place = -1;
    if (staying.InsertKey(TBlock(lower.data(), static_cast<int32_t>(lower.size())), static_cast<uint32_t>(i), place))
      continue;
    const int other = static_cast<int>(staying.GetData(place));
    const bool isBetter = TellsMore(list.Get(i), list.Get(other), email);
    goes[static_cast<size_t>(isBetter ? other : i)] = true;
    if (isBetter) staying.SetData(place, static_cast<uint32_t>(i));
  }
  return goes;
}

struct TNameOfRow {
  TRow Row;
  std::string Name;
};

/// The name in "Anne Martin <anne@x.example>" or "anne@x.example (Anne Martin)", when no other column of the row holds its
/// words; else empty.
std::string UnheldName(const TRow &row, int email, std::string_view address) {
  const std::string_view typed = row.GetField(email);
  const bool isBeside = typed.find_first_of("<(") != typed.npos && typed.find(address) != typed.npos;
  std::string name = Trim(Replace(Replace(Replace(typed, address, ""), "<>", ""), "()", ""));
  if (!isBeside || name.find('@') != name.npos) return "";
  UnWrap(name, '(', ')');
  name = Unquote(name);
  std::string others;
  for (int field = 0; field < row.GetfieldCount(); ++field)
    if (field != email) others.append(row.GetField(field)).append(" ");
  const std::vector<std::string> words = ParseTokens(name, " ,");
  const auto isHeld = [&](const std::string &word) { return PosFromNoCase(word, others) != std::string::npos; };
  return std::all_of(words.begin(), words.end(), isHeld) ? "" : name;
}

/// Into the column of last names, or a new one when that holds something else.
void KeepNames(TDataList &list, const std::vector<TNameOfRow> &names) {
  if (names.empty()) return;
  int field = list.GetFieldByContent(ContentKind::LastName);
  const auto isTaken = [&](const TNameOfRow &name) { return !name.Row.IsEmptyField(field); };
  if (field < 0 || std::any_of(names.begin(), names.end(), isTaken)) {
    const std::string caption = Replace(TDataContents::NameFromContent(ContentKind::LastName), " ", "_");
    const bool isFree = CanMakeColWithCaption(caption, list);
    field = list.InsertColumn(-1, FieldType::Str, field < 0 ? ContentKind::LastName : ContentKind::None,
                              isFree ? caption : GetNextFreeColumnNameFrom(list, caption));
  }
  for (const auto &[row, name] : names) row.SetField(field, name);
}

} // namespace

bool TellsMore(const TRow &later, const TRow &earlier, int email) {
  int more = 0;
  bool isSame = true;
  for (int field = 0; field < later.GetfieldCount(); ++field) {
    if (field == email || later.Table().Fields()[field].IsOwn()) continue;
    more += earlier.IsEmptyField(field) - later.IsEmptyField(field);
    isSame &= earlier.GetField(field) == later.GetField(field);
  }
  return more > 0 || (more == 0 && !isSame);
}

void StepRow(TProgress *progress, int row, int count) {
  constexpr int rows = 1 << 12;
  if (progress && row % rows == 0 && !progress->Step(row, count)) throw EAbort();
}

void CorrectAddresses(TDataList &list, TProgress *progress, std::vector<std::string> *changed) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  if (email < 0 || list.GetFieldByContent(ContentKind::Md5) < 0) return;
  list.BeginUpdate();
  int done = 0;
  std::vector<TNameOfRow> names;
  TReachedPeople people; // of this list alone
  for (const TRow row : list.Rows()) {
    StepRow(progress, done++, list.GetCount());
    const std::string_view typed = row.GetField(email);
    if (typed.empty()) continue;
    const std::string address = CorrectEmail(typed);
    if (address != typed) {
      if (changed && PosFromNoCase(address, typed) == std::string::npos)
        changed->push_back(std::string(typed) + " → " + address);
      if (std::string name = UnheldName(row, email, address); !name.empty()) names.push_back({row, std::move(name)});
    }
    SetAddress(people, list, row, address, PersonOfRow::Same);
  }
  KeepNames(list, names);
  list.EndUpdate();
}

int MarkUnusableAddresses(TDataList &list) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  const std::vector<TRow> unusable = RowsWhere(
      list.Rows(), [email](const TRow &row) { return !row.IsEmptyField(email) && !IsEmail(row.GetField(email)); });
  list.BeginUpdate();
  for (const TRow &row : unusable) row.SetFlag(RowFlag::Marked, true);
  list.EndUpdate();
  return static_cast<int>(unusable.size());
}

unsigned TAddressLists::UsableRules() const {
  unsigned rules = MarkRule::Duplicates | MarkRule::Invalid;
  if (IsInBlackList) rules |= MarkRule::Blacklist;
  if (IsInBounceList) rules |= MarkRule::Bounces;
  if (IsInAbusesList) rules |= MarkRule::Abuses;
  return rules;
}

TMarks FindMarks(const TDataList &list, unsigned rules, const TAddressLists &lists, TProgress *progress) {
  TMarks marks;
  const int email = list.GetFieldByContent(ContentKind::Email);
  if (email < 0) return marks;
  const auto isListed = [&](unsigned rule, const TAddressLists::THas &has, std::string_view address) {
    return (rules & rule) && has && has(address);
  };
  const std::vector<bool> isCopy =
      rules & MarkRule::Duplicates ? FindCopies(list, email, progress) : std::vector<bool>();
  int done = 0;
  for (const TRow row : list.Rows()) {
    const auto index = static_cast<size_t>(done++);
    StepRow(progress, static_cast<int>(index), list.GetCount());
    const std::string_view address = TrimView(row.GetField(email));
    if (rules & MarkRule::Correct)
      if (std::string mended = CorrectEmail(address); !EqualNoCase(mended, address))
        marks.Corrections.push_back({row.Id(), std::move(mended)});
    const bool isDuplicate = index < isCopy.size() && isCopy[index];
    marks.Duplicates += isDuplicate;
    if (isDuplicate || ((rules & MarkRule::Invalid) && !IsEmail(address))) {
      marks.Rows.push_back(row.Id());
    } else if (isListed(MarkRule::Blacklist, lists.IsInBlackList, address) ||
               isListed(MarkRule::Bounces, lists.IsInBounceList, address) ||
               isListed(MarkRule::Abuses, lists.IsInAbusesList, address)) {
      marks.Rows.push_back(row.Id());
      ++marks.Listed;
    }
  }
  return marks;
}
