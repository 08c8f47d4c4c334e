#include "campaign/NewerList.h"
#include "campaign/RowAddress.h"
#include "shared/Charsets.h"
#include <algorithm>
#include <unordered_map>

namespace {

/// Who has no address yet is known by all that is written there.
std::string_view KeyOf(const TRow &row, int md5) {
  const std::string_view key = row.GetField(md5);
  return key.empty() ? row.TabLine() : key;
}

bool AreSameColumn(const TFieldDef &one, const TFieldDef &other) {
  return one.GetCaption() == other.GetCaption() && one.Content == other.Content && one.Type == other.Type;
}

/// In another program somebody has copied a row and written a new person over it, who hasn't got what the first one has.
TDataList WithoutCopies(const TDataList &shown, TDataList newer) {
  const std::vector<TRow> copies = RowsWithForeignKeys(newer, true);
  if (copies.empty()) return newer;
  const int md5 = newer.GetFieldByContent(ContentKind::Md5), email = newer.GetFieldByContent(ContentKind::Email),
            md5Before = shown.GetFieldByContent(ContentKind::Md5);
  struct TCount {
    int More = 0; // rows than before
    bool IsHere = false;
  };
  std::unordered_map<std::string, TCount> people; // by keys
  for (const TRow &row : copies) people[std::string(row.GetField(md5))];
  for (const TRow row : newer.Rows())
    if (const auto person = people.find(std::string(row.GetField(md5))); person != people.end()) {
      ++person->second.More;
      person->second.IsHere |= person->first == KeyOfAddress(row.GetField(email), newer);
    }
  for (const TRow row : shown.Rows())
    if (const auto person = people.find(std::string(row.GetField(md5Before))); person != people.end())
      --person->second.More;
  for (auto row = copies.rbegin(); row != copies.rend(); ++row)
    if (TCount &person = people[std::string(row->GetField(md5))]; person.IsHere && person.More-- > 0) {
      for (int field = 0; field < newer.GetfieldCount(); ++field)
        if (newer.Fields()[field].IsOwn()) row->SetField(field, "");
      row->SetField(md5, KeyOfAddress(row->GetField(email), newer));
    }
  return newer;
}

} // namespace

TNewerList::TNewerList(const TDataList &shown, TDataList newer)
    : shown_(shown), newer_(WithoutCopies(shown, std::move(newer))) {
  const int md5 = shown_.GetFieldByContent(ContentKind::Md5), newerMd5 = newer_.GetFieldByContent(ContentKind::Md5);
  int same = 0; // most lists begin as they did
  for (; same < std::min(shown_.GetCount(), newer_.GetCount()); ++same)
    if (KeyOf(shown_.Get(same), md5) != KeyOf(newer_.Get(same), newerMd5)) break;
  const auto peopleOf = [same](const TDataList &list, int field) {
    std::vector<std::pair<std::string_view, int>> people;
    people.reserve(static_cast<size_t>(list.GetCount() - same));
    for (int i = same; i < list.GetCount(); ++i) people.emplace_back(KeyOf(list.Get(i), field), i);
    std::ranges::sort(people); // who stands there several times is known by the order
    return people;
  };
  former_.resize(static_cast<size_t>(newer_.GetCount()), -1);
  for (int i = 0; i < same; ++i) former_[static_cast<size_t>(i)] = i;
  const auto before = peopleOf(shown_, md5), now = peopleOf(newer_, newerMd5);
  for (auto was = before.begin(), is = now.begin(); was != before.end() && is != now.end();)
    if (was->first < is->first) ++was;
    else if (is->first < was->first) ++is;
    else former_[static_cast<size_t>(is++->second)] = was++->second;
  hasSamePeople_ = shown_.GetCount() == newer_.GetCount() && std::ranges::find(former_, -1) == former_.end();
  for (int i = 0; i < newer_.GetCount(); ++i)
    if (const int place = former_[static_cast<size_t>(i)];
        place >= 0 && shown_.Get(place).TabLine() != newer_.Get(i).TabLine())
      changed_.push_back(i);
}

bool TNewerList::HasSameColumns() const { return std::ranges::equal(shown_.Fields(), newer_.Fields(), AreSameColumn); }

bool TNewerList::HasSameText() const {
  if (!hasSamePeople_) return false;
  std::vector<std::pair<int, int>> written; // columns of both
  for (int field = 0; field < newer_.GetfieldCount(); ++field)
    if (const TFieldDef &column = newer_.Fields()[field]; !column.IsOwn())
      written.emplace_back(shown_.Fields().FindByCaption(column.GetCaption()), field);
  const auto count = std::ranges::count_if(shown_.Fields(), [](const TFieldDef &column) { return !column.IsOwn(); });
  if (count != std::ssize(written)) return false;
  std::vector<std::string_view> before, now;
  for (const int i : changed_) {
    const TRow was = shown_.Get(former_[static_cast<size_t>(i)]), is = newer_.Get(i);
    if (!std::ranges::all_of(written, [&](const auto &both) {
          return both.first >= 0 && was.GetField(both.first) == is.GetField(both.second);
        }))
      return false;
  }
  return true;
}

bool TNewerList::TakeInto(TDataList &shown) const {
  if (!HasSameColumns()) {
    TDataList marked = newer_;
    for (int i = 0; i < marked.GetCount(); ++i)
      if (const TRow former = shown_.Get(former_[static_cast<size_t>(i)]))
        for (const RowFlag mark : {RowFlag::Marked, RowFlag::MarkedInSecond})
          marked.Get(i).SetFlag(mark, former.GetFlag(mark));
    static_cast<TCustomDataList &>(shown) = std::move(marked);
    return true;
  }
  shown.BeginUpdate();
  const char separator = shown.GetSplit();
  shown.SetSplit('\t');
  for (const int i : changed_) shown.Get(former_[static_cast<size_t>(i)]).SetLine(newer_.Get(i).TabLine());
  if (!hasSamePeople_) TakePeopleInto(shown);
  shown.SetSplit(separator);
  shown.EndUpdate();
  return false;
}

/// Some have come or gone.
void TNewerList::TakePeopleInto(TDataList &shown) const {
  TRowList former(shown), order(shown);
  former.Assign(shown.Rows());
  for (const TRow row : former) row.SetFlag(RowFlag::ToDelete, true);
  std::vector<std::pair<int, TRow>> added; // and behind whom: the order is that in which this person has sorted them
  int last = -1;
  for (int i = 0; i < newer_.GetCount(); ++i) {
    const int place = former_[static_cast<size_t>(i)];
    if (place < 0) added.emplace_back(last, shown.AddLine(newer_.Get(i).TabLine()));
    else former.Get(last = place).SetFlag(RowFlag::ToDelete, false);
  }
  std::ranges::stable_sort(added, {}, &std::pair<int, TRow>::first);
  auto next = added.begin();
  for (int i = -1; i < former.GetCount(); ++i) {
    if (const TRow row = former.Get(i); row && !row.GetFlag(RowFlag::ToDelete)) order.Append(row);
    for (; next != added.end() && next->first == i; ++next) order.Append(next->second);
  }
  shown.Rows().PackToDelete();
  shown.Rows().Assign(order);
}

bool TNewerList::TakeResultsInto(TDataList &shown) const {
  const int before = shown.GetfieldCount();
  shown.BeginUpdate();
  for (int field = 0; field < newer_.GetfieldCount(); ++field) {
    const TFieldDef &column = newer_.Fields()[field];
    if (!column.InContent(ResultKinds)) continue;
    int own = shown.Fields().FindByCaption(column.GetCaption());
    if (own < 0) {
      own = shown.InsertColumn(-1, column.Type, column.Content, column.GetCaption());
      shown.Fields()[own].Assign(column);
    }
    for (int i = 0; i < newer_.GetCount(); ++i) {
      const TRow row = shown.Get(former_[static_cast<size_t>(i)]);
      if (const std::string_view value = newer_.Get(i).GetField(field); row && row.GetField(own) != value)
        row.SetField(own, value);
    }
  }
  shown.EndUpdate();
  return shown.GetfieldCount() != before;
}
