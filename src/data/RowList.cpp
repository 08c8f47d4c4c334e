/*
 * Keeps an ordered list of row ids of one table and, beside it, a reverse vector from id to place,
 * built when a row is first looked up. An empty reverse vector means "not built", so a change of
 * the ids either keeps it in step, as appending does, or empties it. The sorts work out an order
 * of indexes and hand it to one method that applies it. The searches are binary and need the rows
 * in the order of the sought key. Where the table's own list must act differently from a referring
 * one, it is told by its address.
 */
#include "data/CustomDataList.h"
#include "data/Folding.h"
#include "data/SortKeys.h"
#include "shared/EachAtOnce.h"
#include <algorithm>
#include <numeric>
#include <random>
#include <unordered_map>
#include <utility>

namespace {

// Stands in `places_` for a row of the table that the list doesn't hold.
constexpr uint32_t NoPlace = UINT32_MAX;

/// Of the values without letter case and accents. So long that equal ones stand for equal values.
std::vector<uint64_t> HashesOf(const TRowList &rows, int field) {
  std::vector<uint64_t> hashes(static_cast<size_t>(rows.GetCount()));
  // Each part writes only its own slots of a vector sized beforehand and has its own folder, so
  // the threads share nothing that changes.
  EachPart(hashes.size(), [&](size_t, size_t first, size_t end) {
    TFolder fold;
    for (size_t i = first; i < end; ++i)
      hashes[i] = std::hash<std::string_view>()(fold(rows[static_cast<int>(i)].GetField(field)));
  });
  return hashes;
}

} // namespace

TRow TRowList::Get(int index) const { return index >= 0 && index < GetCount() ? (*this)[index] : TRow(); }

int TRowList::IndexOf(const TRow &row) const {
  if (!row) return -1;
  // One pass builds the lookup, later calls just read it. For ids {5, 2} in a table of six lines,
  // slot 5 gets 0, slot 2 gets 1 and the rest NoPlace. As a const method writes here, first calls
  // mustn't run on several threads at once.
  if (places_.empty()) {
    places_.assign(table_->lines_.size(), NoPlace);
    for (size_t i = 0; i < ids_.size(); ++i)
      if (ids_[i] < places_.size()) places_[ids_[i]] = static_cast<uint32_t>(i); // the table may have fewer rows by now
  }
  // A row made after the lookup was built can have an id past its end, which means that it isn't
  // here.
  return row.Id() < places_.size() && places_[row.Id()] != NoPlace ? static_cast<int>(places_[row.Id()]) : -1;
}

bool TRowList::OwnsRows() const { return this == &table_->rows_; }

void TRowList::Assign(const TRowList &other) {
  ids_ = std::vector(other.ids_); // not the room of a long list for a short one
  places_ = {};
}

// Only ids and places move. `table_` stays, so the ids are read against this list's table from now
// on.
void TRowList::TakeFrom(TRowList &other) {
  ids_ = std::exchange(other.ids_, {});
  places_ = std::exchange(other.places_, {});
}

void TRowList::AssignFlagged(const TRowList &other, RowFlag flag) {
  const std::vector<uint8_t> &flags = other.table_->flags_;
  const unsigned mask = FlagMask(flag);
  // Empties this list before the ids of `other` are read, so `other` must be a different list.
  Clear();
  ids_.reserve(other.ids_.size());
  for (TRowId id : other.ids_)
    if (id < flags.size() && flags[id] & mask) ids_.push_back(id);
}

// With {3, 1, 2} here and {1, 2, 3, 4} there, the orders differ, so the own one is kept and 4 goes
// to the end. With {1, 3} here and {1, 2, 3} there, the order is still the same, so the other list
// is taken whole and 2 lands in the middle.
void TRowList::Follow(const TRowList &other) {
  std::vector<bool> missing(table_->lines_.size());
  // The ids of `other` are used as indexes unchecked, so it may hold only rows within the table's
  // present lines. Those of this list may be outdated and are checked below.
  for (const TRowId id : other.ids_) missing[id] = true;
  std::erase_if(ids_, [&](TRowId id) { return id >= missing.size() || !missing[id]; });
  size_t same = 0;
  // Counts how many of the own ids turn up in the other list one after another. If all do, the own
  // order is that of the other list with gaps. An empty list passes too and becomes a plain copy.
  for (const TRowId id : other.ids_) same += same < ids_.size() && ids_[same] == id;
  if (same == ids_.size()) return Assign(other);
  for (const TRowId id : ids_) missing[id] = false;
  for (const TRowId id : other.ids_)
    if (missing[id]) ids_.push_back(id);
  places_.clear();
}

void TRowList::Append(const TRow &row) {
  // A lookup that is already built is kept in step, which spares a new pass after every added row.
  // The place must be noted before the id is pushed, while the size is still the new row's index.
  if (!places_.empty()) {
    places_.resize(std::max<size_t>(places_.size(), row.Id() + size_t(1)), NoPlace);
    places_[row.Id()] = static_cast<uint32_t>(ids_.size());
  }
  ids_.push_back(row.Id());
}

void TRowList::Clear() {
  ids_ = {};
  places_ = {};
}

TRow TRowList::New() { return (*this)[Add("")]; }

int TRowList::Add(std::string_view line) { return Insert(-1, line); }

int TRowList::Insert(int index, std::string_view line) {
  std::string room;
  const TRow row(*table_, table_->NewRow(table_->text_.Add(table_->Stored(line, room))));
  // In the table's own list the row goes to the end; `index` holds for this list alone.
  if (!OwnsRows()) table_->rows_.Append(row);
  // Any index outside the list means the end, not just -1, and the caller gets the real place
  // back.
  if (index < 0 || index >= GetCount()) {
    index = GetCount();
    Append(row);
  } else {
    ids_.insert(ids_.begin() + index, row.Id());
    // Every row behind the new one has moved by one, so the lookup is dropped.
    places_.clear();
  }
  table_->Changed(TCustomDataList::ManyRows);
  return index;
}

void TRowList::AddRows(const TRowList &source, unsigned flagMask, std::span<const int> map) {
  const TCustomDataList &from = source.Table();
  if (from.GetfieldCount() != table_->GetfieldCount()) return;
  bool isStraight = true;
  // Straight means that each column comes from the one with the same number, as in {0, 1, 2}. An
  // empty map counts as straight too.
  for (size_t i = 0; i < map.size(); ++i) isStraight &= map[i] == static_cast<int>(i);
  if (isStraight && !flagMask && OwnsRows() && table_->lines_.empty() && &source == &from.rows_) {
    constexpr uint8_t newRow = FlagMask(RowFlag::Shown) | FlagMask(RowFlag::ShownInSecond);
    table_->text_ = from.text_; // all rows of a table into an empty one: both share the text
    // The lines are taken with those of removed rows, so every id means the same row in both
    // tables and the list of ids can be copied as it is. Flags such as marks aren't taken over: a
    // row starts as shown in both views, or stays gone.
    table_->lines_ = from.lines_;
    for (const uint8_t flags : from.flags_)
      table_->flags_.push_back(flags & TCustomDataList::Gone ? TCustomDataList::Gone : newRow);
    Assign(source);
    return table_->Changed(TCustomDataList::ManyRows);
  }
  std::string line;
  std::vector<std::string_view> fields;
  const int count = source.GetCount(); // the source may be this table
  table_->BeginUpdate();
  for (int i = 0; i < count; ++i) {
    const TRow row = source[i];
    // The row is tested first because its id is the index into the flags. With a mask of 0 every
    // row that still exists passes.
    if (!row || (from.flags_[row.Id()] & flagMask) != flagMask) continue;
    line = row.TabLine();
    // With the map {2, -1, 0} the line "a, b, c", tabs for commas, becomes "c, empty, a": a
    // negative entry leaves its column empty but keeps the tab.
    if (!isStraight) {
      row.GetFields(fields);
      std::string mapped;
      for (size_t field = 0; field < map.size(); ++field) {
        if (field) mapped += '\t';
        if (map[field] >= 0) mapped += fields[static_cast<size_t>(map[field])];
      }
      line.swap(mapped);
    }
    const TRow added(*table_, table_->NewRow(table_->text_.Add(line)));
    if (!OwnsRows()) table_->rows_.Append(added);
    Append(added);
  }
  table_->Changed(TCustomDataList::ManyRows);
  table_->EndUpdate();
}

void TRowList::PackToDelete() {
  const bool owns = OwnsRows();
  // This test also acts: in the table's own list it removes the row from the table as it goes.
  // Rows that are no more are dropped along with the flagged ones.
  const auto isDoomed = [&](TRowId id) {
    const TRow row(*table_, id);
    if (row && !row.GetFlag(RowFlag::ToDelete)) return false;
    if (owns) table_->RemoveRow(id);
    return true;
  };
  // Nothing erased means that the places still hold and no listener needs to hear of it.
  if (std::erase_if(ids_, isDoomed) == 0) return;
  places_.clear();
  if (owns) table_->Changed(TCustomDataList::ManyRows);
}

void TRowList::BeginUpdate() { table_->BeginUpdate(); }
void TRowList::EndUpdate() { table_->EndUpdate(); }

void TRowList::Sort(int field, CompareType type, bool ascending) {
  const TSortKey key{field, type, !ascending};
  Sort({&key, 1});
}

void TRowList::SortByFields(std::span<const int> fields) {
  std::vector<TSortKey> keys;
  for (int field : fields) keys.push_back({field, CompareType::ByType, false});
  Sort(keys);
}

// The types are found once beforehand, as finding one can take a pass over all rows. The keys of a
// row are strung together, so a later one counts only where the earlier ones are equal. The ids
// stay untouched until Arrange, because the keys may be made on several threads.
void TRowList::Sort(std::span<const TSortKey> keys) {
  std::vector<TSortType> types;
  for (const TSortKey &key : keys)
    types.push_back(key.Type == CompareType::ByType ? SortTypeOf(*this, key.Field) : TSortType());
  const std::vector<uint32_t> order = SortedByKeys(ids_.size(), [&](std::string &out, uint32_t index) {
    for (size_t i = 0; i < keys.size(); ++i) AppendSortKey(out, (*this)[static_cast<int>(index)], keys[i], types[i]);
  });
  Arrange(order);
}

// Groups equal values, sorts the groups instead of the rows, and then deals the rows out. For b,
// a, b, c, a, b the groups are b with 3, a with 2 and c with 1; they start at places 0, 3 and 5,
// and the order of rows becomes 0, 2, 5, 1, 4, 3.
void TRowList::SortByFrequency(int field) {
  const std::vector<uint64_t> hashes = HashesOf(*this, field);
  struct TGroup {
    int First; // row
    uint32_t Count = 0;
  };
  std::vector<TGroup> groups; // of equal values
  std::vector<uint32_t> groupOf(ids_.size());
  std::unordered_map<uint64_t, uint32_t> known;
  for (size_t i = 0; i < ids_.size(); ++i) {
    const auto [group, isNew] = known.try_emplace(hashes[i], static_cast<uint32_t>(groups.size()));
    if (isNew) groups.push_back({static_cast<int>(i)});
    ++groups[groupOf[i] = group->second].Count;
  }
  const std::vector<uint32_t> order = SortedByKeys(groups.size(), [&](std::string &out, uint32_t index) {
    // The complement puts higher counts first. It always takes eight bytes, so the value can
    // follow without a separator.
    AppendOrdinalKey(out, ~uint64_t{groups[index].Count});
    AppendFolded(out, (*this)[groups[index].First].GetField(field));
  });
  std::vector<uint32_t> next(groups.size()); // the place of the group's next row
  uint32_t place = 0;
  for (const uint32_t group : order) {
    next[group] = place;
    place += groups[group].Count;
  }
  std::vector<uint32_t> rows(ids_.size());
  // Rows are dealt out in their present order, so those of one group keep it among themselves.
  for (size_t i = 0; i < ids_.size(); ++i) rows[next[groupOf[i]]++] = static_cast<uint32_t>(i);
  Arrange(rows);
}

void TRowList::SortByChance() {
  std::vector<uint32_t> order(ids_.size());
  std::iota(order.begin(), order.end(), 0u);
  std::shuffle(order.begin(), order.end(), std::mt19937(std::random_device()()));
  Arrange(order);
}

// `order` names for each new place the index that the row has now, and must hold every index once:
// {2, 0, 1} turns ids {7, 8, 9} into {9, 7, 8}. The table is told only if its own list really
// changed.
void TRowList::Arrange(const std::vector<uint32_t> &order) {
  std::vector<TRowId> sorted(ids_.size());
  std::transform(order.begin(), order.end(), sorted.begin(), [&](uint32_t index) { return ids_[index]; });
  const bool moved = ids_ != sorted;
  ids_.swap(sorted);
  places_.clear();
  if (moved && OwnsRows()) table_->Changed(TCustomDataList::ManyRows);
}

int TRowList::Find(int field, std::string_view value, const KeySpec &spec) const {
  int first = 0, last = 0;
  return FindRange(field, spec, first, last, value) ? first : -1;
}

bool TRowList::FindExact(int field, std::string_view value, int &index) const {
  index = Find(field, value);
  return index >= 0;
}

bool TRowList::FindRange(int field, const KeySpec &spec, int &first, int &last, std::string_view value) const {
  first = 0;
  last = GetCount() - 1;
  return FindRangeFromTo(field, spec, first, last, value);
}

// `first` and `last` are the bounds on the way in, both included, and the result on the way out,
// or both -1.
bool TRowList::FindRangeFromTo(int field, const KeySpec &spec, int &first, int &last, std::string_view value) const {
  first = std::max(first, 0);
  const int end = std::min(last, GetCount() - 1) + 1;
  std::string sought;
  AppendSearchKey(sought, value, spec);
  first = FirstNotBelow(field, spec, first, end, sought, false);
  // In a, b, b, c the value b gives 1 from the first search and 3 - 1 = 2 from this one. For "bb"
  // both searches end at 3, so `last` is 2, below `first`, and nothing is found.
  last = FirstNotBelow(field, spec, first, end, sought, true) - 1;
  if (first <= last) return true;
  first = last = -1;
  return false;
}

void TRowList::FindToInsertInRange(int field, const KeySpec &spec, int &index, int first, int last,
                                   std::string_view value) const {
  std::string sought;
  AppendSearchKey(sought, value, spec);
  // The result is one behind `last` when all rows between sort below the value.
  index = FirstNotBelow(field, spec, std::max(first, 0), std::min(last, GetCount() - 1) + 1, sought, false);
}

/// The first row from `first` on whose key isn't below the sought one; with `orEqual` the first whose key is above it.
int TRowList::FirstNotBelow(int field, const KeySpec &spec, int first, int end, std::string_view sought,
                            bool orEqual) const {
  std::string key;
  while (first < end) {
    const int middle = first + (end - first) / 2;
    key.clear();
    const std::string_view value = (*this)[middle].GetField(field);
    // A row without "@" has an empty domain, which KeyText sees to. AppendSearchKey alone would
    // take its whole text, as it does for a sought domain typed without "@".
    AppendSearchKey(key, spec.Kind == KeyKind::Domain ? KeyText(value, spec) : value, spec);
    std::string_view compared = key;
    // Cut to the sought length, every value that begins with the sought text compares as equal:
    // "muller" becomes "mu" for "mu".
    if (spec.Kind == KeyKind::Begin) compared = compared.substr(0, sought.size());
    const int order = compared.compare(sought);
    if (order < 0 || (orEqual && order == 0)) first = middle + 1;
    else end = middle;
  }
  return first;
}
