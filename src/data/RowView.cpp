/*
 * Keeps one page's marks, groups, filters and order over a shared table, and listens to the table
 * so that they go on fitting it. Grouping runs in steps: a key field is set, its keys are counted,
 * filters are chosen from them, and applying the filters writes the view's shown flag into the
 * table. A change of the rows only notes that a separate order is old; it is renewed when next
 * asked for. The search works on any list of rows and either returns one place or marks through
 * the view.
 */
#include "data/RowView.h"
#include "data/RowSearch.h"
#include "data/SortKeys.h"
#include "shared/EachAtOnce.h"
#include "shared/Loc.h"
#include <algorithm>
#include <utility>

TRowView::TRowView(TDataList &table, Place place)
    : Shown(place == Place::First ? RowFlag::Shown : RowFlag::ShownInSecond),
      Marked(place == Place::First ? RowFlag::Marked : RowFlag::MarkedInSecond), table_(table) {
  if (place == Place::Second) {
    order_ = std::make_unique<TRowList>(table);
    // Filled here because `isOrderOld_` starts as false, so Order wouldn't do it before the first
    // change.
    order_->Assign(table.Rows());
  }
  table_.AddListener(*this);
}

// The view holds the table by reference, so the table must outlive it.
TRowView::~TRowView() { table_.RemoveListener(*this); }

std::vector<TRow> TRowView::MarkedRows() const {
  std::vector<TRow> rows;
  for (const TRow row : table_.Rows())
    if (IsMarked(row)) rows.push_back(row);
  return rows;
}

// Groups

void TRowView::ChangeKeyField(int field, const KeySpec &spec, bool refresh) {
  field_ = field;
  spec_ = spec;
  filters_.Clear();
  // Without a refresh the old keys and shown flags stay until RefreshKeys and ApplyFilters are
  // called.
  if (!refresh) return;
  RefreshKeys();
  ApplyFilters();
}

void TRowView::RefreshKeys() {
  keys_.BeginUpdate();
  keys_.Clear();
  if (field_ >= 0 && spec_.Kind == KeyKind::Mark) {
    // The count of the flag is enough for both groups, and an empty one isn't listed. The
    // localized texts serve as keys; ApplyFilters looks for the same ones.
    const int marked = MarkedCount();
    if (marked < table_.GetCount()) keys_.AddKey(Loc("qsDTL_NotMarked"), table_.GetCount() - marked);
    if (marked) keys_.AddKey(Loc("qsDTL_Marked"), marked);
  } else if (field_ >= 0 && spec_.Kind != KeyKind::None) {
    CountKeys();
  }
  keys_.EndUpdate();
}

/// A million rows are shared out between threads.
void TRowView::CountKeys() {
  const auto count = static_cast<size_t>(table_.GetCount());
  // One list of keys for each part, so that the threads needn't wait for one another.
  std::vector<TKeyList> parts(PartsOf(count));
  for (TKeyList &part : parts) part.BeginUpdate();
  EachPart(count, [&](size_t part, size_t first, size_t end) {
    for (size_t i = first; i < end; ++i)
      parts[part].AddKey(KeyText(table_.Get(static_cast<int>(i)).GetField(field_), spec_));
  });
  for (const TKeyList &part : parts) // in the order of the rows: the first form met is kept
    for (int key = 0; key < part.GetCount(); ++key) keys_.AddKey(part.getKeyValue(key), part.GetKeyCount(key));
}

void TRowView::AddKeyFilter(int keyIndex) { filters_.Add(field_, spec_, keys_.getKeyValue(keyIndex)); }

void TRowView::ApplyFilters() {
  const TDataFilterList::TProbe filter(filters_, field_, spec_);
  // Without a key field or filters both `marked` and `notMarked` become true, so every row is
  // shown. When grouped by marks with a filter for the marked ones alone, only `marked` is true.
  const bool all = field_ < 0 || !filters_.GetCount();
  const bool byMark = spec_.Kind == KeyKind::Mark;
  const bool marked = all || (byMark && filter.Has(Loc("qsDTL_Marked")));
  const bool notMarked = all || (byMark && filter.Has(Loc("qsDTL_NotMarked")));
  table_.SetFlags(Shown, [&](const TRow &row) {
    if (all || byMark) return IsMarked(row) ? marked : notMarked;
    return filter.Has(KeyText(row.GetField(field_), spec_));
  });
}

void TRowView::MoveKeyField(int field) {
  TDataFilterList moved;
  // Filters are stored under the number of their column, so they are added anew under the new one.
  // `field_` must still be the old number here.
  for (int key = 0; key < keys_.GetCount(); ++key)
    if (filters_.Has(field_, spec_, keys_.getKeyValue(key))) moved.Add(field, spec_, keys_.getKeyValue(key));
  filters_ = std::move(moved);
  field_ = field;
}

// Changes of the table

void TRowView::ColumnsChanged(const std::vector<int> &origins) {
  // `origins` gives for each present column the number it had before, negative for a new one. With
  // {2, 0, -1} a key field 2 becomes 0, while a key field 1 is gone and the grouping ends.
  const bool areOthers = std::all_of(origins.begin(), origins.end(), [](int origin) { return origin < 0; });
  if (areOthers && order_) { // the rows are others too
    // Ids of the former rows would say nothing about the new ones. An empty list makes Follow take
    // the table's order.
    order_->Clear();
    isOrderOld_ = true;
  }
  if (field_ < 0) return;
  const auto now = std::find(origins.begin(), origins.end(), field_);
  if (now == origins.end()) ChangeKeyField(-1);
  else if (now - origins.begin() != field_) MoveKeyField(static_cast<int>(now - origins.begin()));
}

void TRowView::RowsChanged() {
  isOrderOld_ = true;
  // While there are rows, the keys keep their old counts until RefreshKeys is called.
  if (!table_.GetCount()) keys_.Clear();
}

TRowList &TRowView::Order() {
  if (!order_) return table_.Rows();
  if (std::exchange(isOrderOld_, false)) order_->Follow(table_.Rows());
  return *order_;
}

int FullSearch(const TRowView &view, const TRowList &rows, const TSearchOptions &options, int current) {
  const TRowSearch search(options);
  const auto isSought = [&](const TRow &row) {
    return (!options.ShownOnly || row.GetFlag(view.Shown)) && search.Matches(row);
  };
  if (options.Action == SearchAction::Select) {
    // One is added to the place so that 0 can mean no match: continuing from 4, the search starts
    // at 5, and a match at 7 gives 8. It doesn't go round to the start.
    for (int i = options.Continue ? current + 1 : 0; i < rows.GetCount(); ++i)
      if (isSought(rows[i])) return i + 1;
    return 0;
  }
  TDataList &table = view.Table();
  table.BeginUpdate();
  // Must come before the marking, and clears the whole table's marks, also those of rows outside
  // `rows`.
  if (options.ClearMarks) view.MarkAll(false);
  int found = 0;
  for (const TRow row : rows)
    if (isSought(row)) {
      view.Mark(row, true);
      ++found;
    }
  table.EndUpdate();
  return found;
}
