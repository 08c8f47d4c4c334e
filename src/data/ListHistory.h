// What people did to a row table, so that they can take it back:
//
//   const TListHistory::TStep step(history);
//   ... whatever changes the table, also with steps of its own
//
// A step keeps the table as it was before. Marks that it sets go with it, those that people set meanwhile stay. Copies
// share their text: that of a million rows takes 13 MB and a few milliseconds, and the oldest steps go when all of them
// hold too much.
//
// Who changes rows or columns without a step, such as another list or a colleague who types into it, ends the history: nobody
// can take back what he did before without taking that back, too. Results and sends only follow: they come again by themselves.
#pragma once
#include "data/CustomDataList.h"
#include <deque>
#include <functional>
#include <optional>

class TListHistory {
public:
  explicit TListHistory(TCustomDataList &list) : list_(list) {}

  /// What a step changes beside the table. Called before, it gives what brings the state of that moment back.
  using TBeside = std::function<std::function<void()>()>;
  /// Whether rows with the same numbers are the same ones before and after the step.
  enum class Rows { Same, Others };
  /// Letters typed one by one into the same cell are one step: those with the same cell that isn't 0.
  using TCell = uint64_t;
  static TCell CellOf(const TRow &row, int field) {
    return uint64_t(row.Id()) << 32 | static_cast<uint32_t>(field + 1);
  }

  class TStep {
  public:
    explicit TStep(TListHistory &history, TBeside beside = {}, Rows rows = Rows::Same)
        : TStep(history, 0, std::move(beside), rows) {}
    TStep(TListHistory &history, TCell cell, TBeside beside = {}, Rows rows = Rows::Same);
    ~TStep();
    TStep(const TStep &) = delete;
    TStep &operator=(const TStep &) = delete;

  private:
    TListHistory &history_;
  };

  bool CanUndo() const { return !undo_.empty() && IsKnown(); }
  bool CanRedo() const { return !redo_.empty() && IsKnown(); }
  /// The first row that came back or has other values now; none without one.
  TRow Undo() { return Move(undo_, redo_); }
  TRow Redo() { return Move(redo_, undo_); }
  void Clear();
  /// Changes that follow from something else, and are made again after each return: they end nothing.
  void Follow(const std::function<void()> &change);

  /// What the steps of one direction may hold beside the table itself.
  size_t MostBytes = 256 << 20;

private:
  struct TState {
    TCustomDataList List;
    TBeside Beside;
    std::function<void()> PutBack;
    Rows AreRows = Rows::Same;
    TCell Cell = 0;
    std::vector<TRowId> Marked = {}; // or no more, by the step itself
  };
  using TStates = std::deque<TState>;

  bool IsKnown() const;
  void Know();
  TRow Move(TStates &from, TStates &to);
  void DropOldest(TStates &states) const;

  TCustomDataList &list_;
  TStates undo_, redo_;
  std::optional<TState> begun_;
  int depth_ = 0;
  uint64_t before_ = 0;  // the table's version when the step began
  uint64_t version_ = 0; // and after the last one
  std::vector<std::pair<std::string, ContentKind>> columns_;
};
