/*
 * Joins two lists that come from the same former one: what changed in theirs since then is brought
 * into mine. The constructor matches the columns first, since values are compared through
 * columns_, then finds the people of each list in the others. Compare sorts the differences into
 * agreed_ and claimed_, the latter for those that run against a change made here, with the names
 * in disputed_. Nothing is altered until TakeInto applies them. They hold row and column numbers
 * of mine as the constructor saw it, so TakeInto needs a list with the same rows and columns.
 */
#include "recipients/ListJoin.h"
#include "data/Folding.h"
#include "recipients/ColumnRules.h"
#include "shared/EachAtOnce.h"
#include <algorithm>
#include <bit>
#include <optional>
#include <unordered_map>

namespace {

constexpr size_t MostInPlace = 1000; // rows that come to where the others have them; more would take long

// Someone known by the whole line becomes another person with any edit: one who went and one who
// came.
std::string_view KeyIn(const TRow &row, int md5) {
  const std::string_view key = row.GetField(md5);
  return key.empty() ? row.TabLine() : key; // without an address nobody is known but by all that is written there
}

/// All values of a row: to look for one takes as long as for all before it.
class TFieldsOf {
public:
  explicit TFieldsOf(const TRow &row) { row.GetFields(fields_); }
  // A column that a list lacks has the number -1, and reads as empty like one behind the last
  // field.
  bool Has(int field) const { return field >= 0 && static_cast<size_t>(field) < fields_.size(); }
  std::string_view operator[](int field) const {
    return Has(field) ? fields_[static_cast<size_t>(field)] : std::string_view();
  }

private:
  std::vector<std::string_view> fields_;
};

/// How many rows at the beginning hold the same people in both.
int SameBeginning(const TDataList &one, const TDataList &other) {
  const int count = std::min(one.GetCount(), other.GetCount());
  const int md5 = one.GetFieldByContent(ContentKind::Md5), otherMd5 = other.GetFieldByContent(ContentKind::Md5);
  int same = 0;
  while (same < count && KeyIn(one.Get(same), md5) == KeyIn(other.Get(same), otherMd5)) ++same;
  return same;
}

} // namespace

/// The rows of one list by person. Who stands there several times is known by the order. Up to the first one who came or
/// went everybody is in the same row of all lists, which saves a long list some time.
class TListJoin::TPeople {
public:
  // The table has over twice as many slots as rows, so a free one is always left to end the search
  // in IndexOf, and a power of two of them, so that a mask can wrap the index: 5 rows ask for 11
  // and get 16. Leaving out the common beginning shifts nobody's order, since all lists have the
  // same people there.
  TPeople(const TDataList &list, int sameRows)
      : list_(list), md5_(list.GetFieldByContent(ContentKind::Md5)), sameRows_(sameRows),
        slots_(std::bit_ceil(size_t(2) * static_cast<size_t>(list.GetCount() - sameRows) + 1)) {
    times_.reserve(static_cast<size_t>(list.GetCount() - sameRows));
    for (int i = sameRows; i < list.GetCount(); ++i) {
      const std::string_view key = KeyIn(list.Get(i), md5_);
      const uint32_t hash = HashOf(key);
      TSlot &slot = slots_[IndexOf(key, hash)];
      // Times count from 0. A person in rows 3, 7 and 9 gets 0, 1 and 2: the slot keeps first 3
      // and count 3, and others_ leads from {3, 1} to 7 and from {3, 2} to 9.
      times_.push_back(slot.count++);
      if (slot.first < 0) slot = {hash, i, 1};
      else others_.emplace(std::pair(slot.first, times_.back()), i);
    }
  }
  /// For each row of the other list where this one has the person; -1 when it doesn't.
  std::vector<int> PlacesOf(const TPeople &other) const {
    std::vector<int> places(static_cast<size_t>(other.Count()));
    EachPart(places.size(), [&](size_t, size_t first, size_t end) {
      for (size_t i = first; i < end; ++i) places[i] = Find(other, static_cast<int>(i));
    });
    return places;
  }
  int Count() const { return list_.GetCount(); }

private:
  struct TSlot { // of a flat table: with a node for each of a million people it takes seconds
    uint32_t hash = 0;
    // A negative `first` marks a free slot; `count` is how many rows the person has behind the
    // common beginning.
    int first = -1, count = 0;
  };
  struct THash {
    size_t operator()(const std::pair<int, int> &place) const {
      // Neither number is negative, so each keeps to its own half of the 64 bits.
      return std::hash<int64_t>()(int64_t{place.first} << 32 | place.second);
    }
  };
  static uint32_t HashOf(std::string_view key) { return static_cast<uint32_t>(std::hash<std::string_view>()(key)); }
  /// Where the person stands, or would.
  size_t IndexOf(std::string_view key, uint32_t hash) const {
    // Goes on from slot to slot, and around the end, until it meets the person or a free one. The
    // hash spares fetching most keys from their rows, but two people may share it, so the key
    // decides.
    size_t index = hash & (slots_.size() - 1);
    while (slots_[index].first >= 0 &&
           (slots_[index].hash != hash || KeyIn(list_.Get(slots_[index].first), md5_) != key))
      index = (index + 1) & (slots_.size() - 1);
    return index;
  }
  // Matches the second row of a person with the second one here, and gives -1 when here is only
  // one. Someone unknown ends at a free slot, whose count of 0 gives -1 as well.
  int Find(const TPeople &other, int row) const {
    if (row < sameRows_) return row;
    const std::string_view key = KeyIn(other.list_.Get(row), other.md5_);
    const TSlot &found = slots_[IndexOf(key, HashOf(key))];
    const int time = other.times_[static_cast<size_t>(row - sameRows_)];
    if (time >= found.count) return -1;
    return time == 0 ? found.first : others_.at({found.first, time});
  }

  const TDataList &list_;
  const int md5_;
  const int sameRows_;
  std::vector<TSlot> slots_;
  std::unordered_map<std::pair<int, int>, int, THash> others_;
  // Begins with row sameRows_, hence the subtraction in Find.
  std::vector<int> times_;
};

TListJoin::TListJoin(const TDataList &before, const TDataList &mine, const TDataList &theirs)
    : before_(before), mine_(mine), theirs_(theirs), ownColumns_(mine.GetfieldCount()) {
  MatchColumns();
  // The smaller number holds for all three lists and exceeds the length of none, which TPeople
  // relies on.
  const int sameRows = std::min(SameBeginning(before_, mine_), SameBeginning(before_, theirs_));
  const TDataList *const lists[] = {&before_, &mine_, &theirs_};
  std::optional<TPeople> people[3];
  EachAtOnce(3, 3, [&](size_t i) { people[i].emplace(*lists[i], sameRows); });
  Compare(*people[0], *people[1], *people[2]);
}

// Columns new to mine are numbered behind its own: with 4 there, the first new one is 4 and the
// next 5. So `mine` is never negative in columns_, while `theirs` and `before` may be.
void TListJoin::MatchColumns() {
  for (int field = 0; field < theirs_.GetfieldCount(); ++field) {
    const TFieldDef &column = theirs_.Fields()[field];
    if (column.Content == ContentKind::Sent) continue;
    // Addresses and their keys are found by content, so another caption doesn't part them.
    const auto in = [&](const TDataList &list) {
      return column.Content == ContentKind::Email || column.Content == ContentKind::Md5
                 ? list.GetFieldByContent(column.Content)
                 : list.Fields().FindByCaption(column.GetCaption());
    };
    TColumn match{field, in(mine_), in(before_), column.IsOwn()};
    // It went here, or got another name: it comes back only when others have written there since.
    if (match.mine < 0 && match.before >= 0 && !IsWritten(match)) continue;
    if (match.mine < 0) {
      match.mine = ownColumns_ + static_cast<int>(newColumns_.size());
      newColumns_.push_back(column);
    }
    columns_.push_back(match);
  }
  for (int field = 0; field < mine_.GetfieldCount(); ++field) { // what was typed there counts, though others lack it
    const TFieldDef &column = mine_.Fields()[field];
    if (!column.IsOwn() && std::ranges::find(columns_, field, &TColumn::mine) == columns_.end())
      columns_.push_back({-1, field, before_.Fields().FindByCaption(column.GetCaption()), false});
  }
  // Equal lines mean equal values only while the columns have the same numbers; with two of them
  // swapped they would not.
  areTheirsInPlace_ = std::ranges::all_of(
      columns_, [&](const TColumn &column) { return column.theirs < 0 || column.theirs == column.before; });
  areMineInPlace_ = std::ranges::all_of(
      columns_, [&](const TColumn &column) { return column.before < 0 || column.mine == column.before; });
}

// Rows are compared by position, so lists of different length count as written without a look at
// the values.
bool TListJoin::IsWritten(const TColumn &column) const {
  if (theirs_.GetCount() != before_.GetCount()) return true;
  for (int i = 0; i < theirs_.GetCount(); ++i)
    if (theirs_.Get(i).GetField(column.theirs) != before_.Get(i).GetField(column.before)) return true;
  return false;
}

/// Of what people write; `former` is the same person before.
bool TListJoin::IsEdited(const TRow &row, bool isMine, const TRow &former) const {
  if ((isMine ? areMineInPlace_ : areTheirsInPlace_) && row.TabLine() == former.TabLine()) return false;
  const TFieldsOf values(row), before(former);
  return std::ranges::any_of(columns_, [&](const TColumn &column) {
    const int field = isMine ? column.mine : column.theirs;
    return !column.isCounted && column.before >= 0 && values.Has(field) && values[field] != before[column.before];
  });
}

// Puts their values in the order of my columns, new ones last: with B, A here and A, B, C there,
// the values 1, 2, 3 become 2, 1, 3. Columns they lack stay empty.
std::string TListJoin::NewLine(const TRow &theirs) const {
  std::vector<std::string_view> values(static_cast<size_t>(ownColumns_) + newColumns_.size());
  for (const TColumn &column : columns_)
    if (column.theirs >= 0) values[static_cast<size_t>(column.mine)] = theirs.GetField(column.theirs);
  std::string line;
  for (size_t i = 0; i < values.size(); ++i) (i ? line += '\t' : line) += values[i];
  return line;
}

// Several cells of a row are disputed one right after another, so a look at the last name is
// enough to list it once.
void TListJoin::Dispute(const TRow &row) {
  std::string name(row.GetField(row.Table().GetFieldByContent(ContentKind::Email)));
  if (name.empty()) name = Characters(row.TabLine(), 0, 40);
  if (disputed_.empty() || disputed_.back() != name) disputed_.push_back(std::move(name));
}

void TListJoin::CompareRow(int their, int former, int own) {
  const TRow theirs = theirs_.Get(their), before = former < 0 ? TRow() : before_.Get(former);
  // Columns new to mine need their values even from rows that nobody edited, so this shortcut is
  // only for when there are none.
  if (before && areTheirsInPlace_ && newColumns_.empty() && theirs.TabLine() == before.TabLine()) return;
  const TFieldsOf theirValues(theirs), myValues(mine_.Get(own)), formerValues(before);
  for (const TColumn &column : columns_) {
    if (column.theirs < 0) continue;
    const bool isNew = column.mine >= ownColumns_;
    const std::string_view value = theirValues[column.theirs], here = isNew ? "" : myValues[column.mine],
                           was = formerValues[column.before];
    // If "Rome" became "Oslo" there, it is agreed while "Rome" still stands here, and claimed when
    // "Paris" does. If they left "Rome" alone, "Paris" stays.
    if (value == here || (value == was && !isNew)) continue;
    const bool isAgreed = column.isCounted || isNew || here == was;
    (isAgreed ? agreed_ : claimed_).cells.push_back({own, column.mine, std::string(value)});
    if (!isAgreed) Dispute(theirs);
  }
}

void TListJoin::Compare(const TPeople &before, const TPeople &own, const TPeople &others) {
  const std::vector<int> formerOfTheirs = before.PlacesOf(others), hereOfTheirs = own.PlacesOf(others);
  // The row here of the last person found in both lists, which newcomers follow; -1 puts them in
  // front.
  int behind = -1;
  for (int i = 0; i < others.Count(); ++i) {
    const int former = formerOfTheirs[static_cast<size_t>(i)], here = hereOfTheirs[static_cast<size_t>(i)];
    if (here >= 0) {
      CompareRow(i, former, here);
      behind = here;
    } else if (former < 0) {
      agreed_.added.push_back({behind, NewLine(theirs_.Get(i))});
    } else if (IsEdited(theirs_.Get(i), false, before_.Get(former))) { // deleted here
      claimed_.added.push_back({behind, NewLine(theirs_.Get(i))});
      Dispute(theirs_.Get(i));
    }
  }
  const std::vector<int> formerOfOwn = before.PlacesOf(own), theirsOfOwn = others.PlacesOf(own);
  // A different count shows that someone was deleted or added here, even if each remaining row is
  // unedited.
  bool isEditedHere = own.Count() != before.Count();
  for (int i = 0; i < own.Count(); ++i) {
    const int former = formerOfOwn[static_cast<size_t>(i)];
    const bool isEdited = former < 0 || IsEdited(mine_.Get(i), true, before_.Get(former));
    isEditedHere |= isEdited;
    if (former < 0 || theirsOfOwn[static_cast<size_t>(i)] >= 0) continue; // else the others have deleted the person
    (isEdited ? claimed_ : agreed_).gone.push_back(i);
    if (isEdited) Dispute(mine_.Get(i));
  }
  const auto isLeft = [&](const TFieldDef &column) {
    return !column.IsOwn() && theirs_.Fields().FindByCaption(column.GetCaption()) < 0;
  };
  const bool hasOtherColumns = std::ranges::any_of(mine_.Fields(), isLeft);
  // TakeInto otherwise only adds columns, so one that the others removed goes only when their list
  // is taken whole.
  isWhole_ = !isEditedHere && (hasOtherColumns || agreed_.added.size() + agreed_.gone.size() > MostInPlace);
}

// True when the list was replaced or got new columns.
bool TListJoin::TakeInto(TDataList &mine, bool takesDisputed) const {
  if (isWhole_) {
    static_cast<TCustomDataList &>(mine) = theirs_;
    return true;
  }
  mine.BeginUpdate();
  const char separator = mine.GetSplit();
  // NewLine joins its values with tabs, whatever separator this list has; that one is put back at
  // the end.
  mine.SetSplit('\t');
  TRowList rows(mine); // as they stand now: others come and go
  rows.Assign(mine.Rows());
  // Must come before any cell or line is written, and in this order, since those count on the
  // numbers from MatchColumns.
  for (const TFieldDef &column : newColumns_)
    mine.Fields()[mine.InsertColumn(-1, column.Type, column.Content, column.GetCaption())].Assign(column);
  for (const TEdits *edits : {&agreed_, takesDisputed ? &claimed_ : nullptr}) {
    if (!edits) continue;
    for (const TCell &cell : edits->cells) rows.Get(cell.row).SetField(cell.field, cell.value);
    const bool isInPlace = edits->added.size() <= MostInPlace;
    // The last one comes first, so that those before it still stand where they stood.
    const bool areUnmoved = edits == &agreed_ && std::ranges::is_sorted(edits->added, {}, &TNewRow::behind);
    for (auto row = edits->added.rbegin(); isInPlace && row != edits->added.rend(); ++row)
      mine.InsertLine(1 + (areUnmoved || row->behind < 0 ? row->behind : mine.IndexOf(rows.Get(row->behind))),
                      row->line);
    for (size_t i = 0; !isInPlace && i < edits->added.size(); ++i) mine.AddLine(edits->added[i].line);
    // Only marked, so that no row moves or vanishes while others are still placed by it.
    for (const int row : edits->gone) rows.Get(row).SetFlag(RowFlag::ToDelete, true);
  }
  mine.Rows().PackToDelete();
  mine.SetSplit(separator);
  mine.EndUpdate();
  return !newColumns_.empty();
}
