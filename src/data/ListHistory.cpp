/*
 * Takes back and repeats changes to a table by keeping whole copies of it. The outermost TStep
 * holds the state from before, and its destructor moves that to the undo stack if something has
 * changed. Undo and Redo are the same Move in opposite directions. Know notes the version and
 * columns after each of these; if they differ later, somebody else has changed the table, and the
 * steps can't be used any more.
 */
#include "data/ListHistory.h"
#include "shared/EachAtOnce.h"
#include <algorithm>
#include <utility>

namespace {

constexpr size_t MostSteps = 200;

std::vector<std::pair<std::string, ContentKind>> ColumnsOf(const TCustomDataList &list) {
  std::vector<std::pair<std::string, ContentKind>> columns;
  for (const TFieldDef &field : list.Fields()) columns.emplace_back(field.FName, field.Content);
  return columns;
}

struct TDifference {
  bool Is = false;
  TRow First = {}; // of the rows that are there now
};

// Rows are matched by number, not by position. A new or altered row is returned; a changed order
// or count is a difference without a row.
TDifference Compare(const TCustomDataList &now, const TCustomDataList &before) {
  if (ColumnsOf(now) != ColumnsOf(before)) return {true};
  const auto count = static_cast<size_t>(now.GetCount());
  std::vector<TDifference> parts(PartsOf(count));
  EachPart(count, [&](size_t part, size_t first, size_t end) {
    TDifference difference;
    for (int i = static_cast<int>(first); i < static_cast<int>(end) && !difference.First; ++i) {
      const TRow row = now.Get(i), former(before, row.Id());
      const std::string_view line = row.TabLine(), other = former.TabLine();
      // Copies share their text, so the same address spares comparing the characters.
      if (!former || (line.data() != other.data() && line != other)) difference = {true, row};
      difference.Is |= i < before.GetCount() && before.Get(i).Id() != row.Id();
    }
    parts[part] = difference;
  });
  // The parts are in the order of the rows, so the first one found is the first in the table.
  const auto first = std::ranges::find_if(parts, [](const TDifference &part) { return bool(part.First); });
  if (first != parts.end()) return *first;
  return {now.GetCount() != before.GetCount() || std::ranges::any_of(parts, &TDifference::Is)};
}

} // namespace

TListHistory::TStep::TStep(TListHistory &history, TCell cell, TBeside beside, Rows rows) : history_(history) {
  // A step within another one belongs to it: the outermost alone keeps a state.
  if (history.depth_++) return;
  if (!history.IsKnown()) history.Clear();
  const bool goesOn = cell && history.redo_.empty() && !history.undo_.empty() && history.undo_.back().Cell == cell;
  // Set before the early return, since the destructor compares with it even when typing goes on in
  // the same cell and the older state serves.
  history.before_ = history.list_.Version();
  if (goesOn) return;
  std::function<void()> putBack = beside ? beside() : nullptr;
  history.begun_ = TState{history.list_, std::move(beside), std::move(putBack), rows, cell};
}

TListHistory::TStep::~TStep() {
  if (--history_.depth_) return;
  std::optional<TState> begun = std::exchange(history_.begun_, std::nullopt);
  const bool hasOtherColumns =
      begun && ColumnsOf(begun->List) != ColumnsOf(history_.list_); // a name isn't in the version
  if (history_.list_.Version() == history_.before_ && !hasOtherColumns) return;
  if (begun) {
    if (begun->AreRows == Rows::Same) begun->Marked = history_.list_.MarkedOtherwise(begun->List);
    history_.undo_.push_back(std::move(*begun));
    // What was taken back no longer fits the table after a new change.
    history_.redo_.clear();
    history_.DropOldest(history_.undo_);
  }
  // Also after a step that only continued, or its own change would look like a stranger's.
  history_.Know();
}

bool TListHistory::IsKnown() const { return list_.Version() == version_ && ColumnsOf(list_) == columns_; }

void TListHistory::Know() {
  version_ = list_.Version();
  columns_ = ColumnsOf(list_);
}

void TListHistory::Clear() {
  undo_.clear();
  redo_.clear();
  begun_.reset();
}

void TListHistory::Follow(const std::function<void()> &change) {
  // Unknown changes from before must not be made known by this one.
  const bool wasKnown = IsKnown();
  change();
  if (wasKnown) Know();
}

/// A step that came to nothing is passed over: nobody sees it.
TRow TListHistory::Move(TStates &from, TStates &to) {
  TDifference difference;
  while (!difference.Is && !from.empty() && IsKnown()) {
    TState state = std::move(from.back());
    from.pop_back();
    // The present is kept before anything is put back. Its cell is 0, so letters typed after a
    // return start a new step.
    TState now{list_, state.Beside, state.Beside ? state.Beside() : nullptr, state.AreRows, 0, state.Marked};
    if (state.AreRows == Rows::Same) {
      list_.ReturnTo(state.List);
      list_.TakeMarks(state.List, state.Marked);
    } else {
      list_ = std::move(state.List);
      for (const RowFlag shown :
           {RowFlag::Shown, RowFlag::ShownInSecond}) // the groups of that time aren't chosen any more
        list_.SetFlagOfAll(shown, true);
    }
    list_.SetDirty(true);
    if (state.PutBack) state.PutBack();
    difference = state.AreRows == Rows::Same ? Compare(list_, now.List) : TDifference{true};
    to.push_back(std::move(now));
    DropOldest(to);
    // The loop goes on only while the table is known, and it has just been changed here.
    Know();
  }
  return difference.First;
}

void TListHistory::DropOldest(TStates &states) const {
  // Texts seen already are handed on from the table to the newest step and then to older ones, so
  // that shared text needn't be charged twice. The step that passes the limit goes, with all older
  // ones, even if it is the newest.
  std::unordered_set<const char *> known;
  list_.BytesBeside(known);
  size_t bytes = 0, kept = 0;
  for (auto state = states.rbegin(); state != states.rend() && kept < MostSteps; ++state, ++kept)
    if ((bytes += state->List.BytesBeside(known)) > MostBytes) break;
  while (states.size() > kept) states.pop_front();
}
