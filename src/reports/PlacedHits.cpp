/*
 * Keeps an ordered set of hits and turns a selection on the map into marks on rows. AddResults
 * reads stored lines, filters them and merges them into the set, from which the counts of the
 * towns and of what lies elsewhere are made anew. MarkTargeted relies on the same order to gather
 * the hits of each person, and then finds the people of the rows by binary search.
 */
#include "reports/PlacedHits.h"
#include "reports/RecipientMarks.h"
#include "shared/EachAtOnce.h"
#include <algorithm>
#include <iterator>

bool TPlacedHits::AddResults(std::string_view results, TChoice choice, TProgress *progress) {
  constexpr size_t StepLength = 1 << 14;
  // The loop below goes through people and results side by side, which needs both in the order of
  // the keys.
  if (choice.People) std::ranges::sort(*choice.People);
  std::vector<TPlacedHit> added;
  const auto whole = static_cast<int64_t>(results.size());
  TPlacedHit last{};
  size_t person = 0;
  for (size_t line = 0; !results.empty(); ++line) {
    if (progress && line % StepLength == 0 &&
        !progress->Step(whole - static_cast<int64_t>(results.size()), std::max<int64_t>(whole, 1)))
      return false;
    const auto hit = ReadStoredHit(TakeLine(results));
    if (!hit) continue;
    const bool isAlike = hit->Recipient == last.Recipient && hit->Minute == last.Minute && hit->Link == last.Link;
    // Three lines with the same person, minute and link get the numbers 0, 1 and 2. Read again,
    // they get the same numbers, so the union knows them as the same hits.
    last = {hit->Recipient, hit->Minute, hit->Link, isAlike ? last.Number + 1 : 0, 0};
    if (choice.Link && hit->Link != *choice.Link) continue;
    if (choice.People) { // both are in the order of their keys
      while (person < choice.People->size() && (*choice.People)[person] < hit->Recipient) ++person;
      // The lines that follow have greater keys still, so none can match.
      if (person == choice.People->size()) break;
      if ((*choice.People)[person] != hit->Recipient) continue;
    }
    last.Town = towns_.AddTrackingTown(hit->Place);
    added.push_back(last);
  }
  std::vector<TPlacedHit> all;
  all.reserve(hits_.size() + added.size());
  // Needs both sides in the order of TPlacedHit. What stands in both comes out once.
  std::ranges::set_union(hits_, added, std::back_inserter(all));
  hits_ = std::move(all);
  std::vector<int64_t> counts(towns_.Towns().size());
  elsewhere_ = 0;
  // Counted from the whole set, since adding up the new hits would count those twice that were
  // placed before.
  for (const TPlacedHit &hit : hits_) ++(hit.Town < 0 ? elsewhere_ : counts[static_cast<size_t>(hit.Town)]);
  towns_.SetHits(counts);
  return true;
}

void TPlacedHits::Clear() {
  hits_ = {};
  elsewhere_ = 0;
  towns_.ClearTrackingTowns();
}

void TPlacedHits::MarkTargeted(const TMapSelection &selection, TRowView &view) const {
  std::vector<bool> selected;
  for (const TTrackingTowns::TTown &town : towns_.Towns()) selected.push_back(selection.HasTown(town.Place, town.Area));
  struct TTarget {
    TRecipientKey Key;
    int Marks; // that he still gets
  };
  std::vector<TTarget> people; // in the order of their keys
  for (const TPlacedHit &hit : hits_) {
    if (hit.Town < 0 || !selected[static_cast<size_t>(hit.Town)]) continue;
    if (people.empty() || people.back().Key != hit.Recipient) people.push_back({hit.Recipient, 0});
    ++people.back().Marks;
  }
  TDataList &list = view.Table();
  const TRowKeys keys(list);
  const auto count = static_cast<size_t>(list.GetCount());
  std::vector<TTarget *> targets(count); // of each row
  // Each part writes the targets of its own rows only, and `people` no longer grows, so the
  // pointers into it stay valid.
  EachPart(count, [&](size_t, size_t first, size_t end) {
    for (size_t row = first; row < end; ++row) {
      const auto key = keys.KeyOf(list.Get(static_cast<int>(row)));
      const auto found = key ? std::ranges::lower_bound(people, *key, {}, &TTarget::Key) : people.end();
      if (found != people.end() && found->Key == *key) targets[row] = &*found;
    }
  });
  list.BeginUpdate();
  view.MarkAll(false);
  for (size_t row = 0; row < count; ++row)
    if (TTarget *const target = targets[row]; target && target->Marks > 0) {
      // With two hits in selected towns and three rows, the first two rows get marks and the third
      // none.
      --target->Marks;
      view.Mark(list.Get(static_cast<int>(row)), true);
    }
  list.EndUpdate();
}

// Rows without a key are left out, so there may be fewer keys than rows.
std::vector<TRecipientKey> KeysOf(const TDataList &list, const std::vector<TRow> &rows) {
  const TRowKeys keys(list);
  std::vector<TRecipientKey> all;
  for (const TRow &row : rows)
    if (const auto key = keys.KeyOf(row)) all.push_back(*key);
  return all;
}
