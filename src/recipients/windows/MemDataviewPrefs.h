// How a page shows the recipient list: the order of the rows, the marks, the grouping. The pages share one list, so
// each puts its own state back when it comes into view again.
#pragma once
#include "data/DataList.h"
#include <vector>

class TDataView;
class TKeyView;

class TMemDataviewPrefs {
public:
  void Clear() { *this = TMemDataviewPrefs(); }
  void GetDatas(const TDataView &grid);
  /// Changes nothing before the first GetDatas.
  void SetDatas(TDataView &grid, TKeyView &keys) const;

private:
  struct TSorted {
    int Field;
    bool Descending;
  };
  bool isPresent_ = false;
  std::vector<TSorted> sorted_;
  std::vector<TRowId> marked_;
  int keyField_ = -1;
  KeySpec keySpec_;
  std::vector<std::string> keyValues_; // those shown; none for all
};
