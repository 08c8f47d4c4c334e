// What people did to the contacts, so that they can take it back: each change that the store commits is a step.
//
// For whatever changes in a row, triggers of the connection note the statement that brings it back. It finds the row only as
// the step left it: what another program has changed since is never taken back. Taking a step back is noted in the same way,
// so that it can be made again. Steps hold nothing of the connection and outlive it.
#pragma once
#include "shared/Database.h"
#include <deque>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

class TCRM;

class TContactHistory {
public:
  /// From now on. The steps of earlier connections to the same file stay.
  void Watch(TDatabase &database);
  /// The change that begins is too large: nothing before it can be taken back either.
  static void EndWith(TDatabase &database);
  /// What was committed since becomes a step.
  void Keep(TDatabase &database);

  bool CanUndo() const { return !undo_.empty(); }
  bool CanRedo() const { return !redo_.empty(); }
  struct TTouched {
    std::set<int64_t> Contacts; // some may be gone now
    std::set<std::string> Tables;
  };
  /// Whole, or not at all: then TCRM::LastError tells why. A step that others have changed since is given up.
  std::optional<TTouched> Undo(TCRM &crm) { return Move(crm, undo_, redo_); }
  std::optional<TTouched> Redo(TCRM &crm) { return Move(crm, redo_, undo_); }

  /// A step of more changes ends the history. All together hold no more either: the oldest go.
  static constexpr size_t MostChanges = 200'000;
  /// Once after it has ended so.
  bool HasJustEnded() { return std::exchange(hasJustEnded_, false); }

private:
  struct TStep {
    std::vector<std::string> Statements; // the last change first
    TTouched Touched;
  };
  using TSteps = std::deque<TStep>;
  std::optional<TTouched> Move(TCRM &crm, TSteps &from, TSteps &to);
  static TStep ReadStep(TDatabase &database);
  void DropOldest();

  std::string path_;
  TSteps undo_, redo_;
  TSteps *returning_ = nullptr; // gets what is noted while a step is taken back
  bool hasJustEnded_ = false;
};
