// A colleague has saved the list that people look at here: his takes its place. Whoever stands in both is known by the
// address and keeps the row, and with it marks, cursor and place on the screen.
#pragma once
#include "data/DataList.h"
#include <vector>

class TNewerList {
public:
  /// Compares both, which takes a moment for a long list; changes nothing.
  TNewerList(const TDataList &shown, TDataList newer);

  /// Nobody has typed anything else: what sends and results write into a list doesn't count, nor how it is sorted.
  bool HasSameText() const;
  /// Into the list that was compared, untouched since. True when it has other columns now.
  bool TakeInto(TDataList &shown) const;
  /// Only what results have written there. True when there are new columns.
  bool TakeResultsInto(TDataList &shown) const;

private:
  bool HasSameColumns() const;
  void TakePeopleInto(TDataList &shown) const;
  const TDataList shown_, newer_; // they share the text
  std::vector<int> former_;       // for each row of the newer list where the person stood; -1 for a new one
  std::vector<int> changed_;      // rows of the newer list of known people about whom something else is written there
  bool hasSamePeople_ = false;
};
