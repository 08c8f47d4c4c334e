// Two people have changed one list: what others have done to it since both had the same comes into the list that is open
// here, person by person. Who is the same person is told by the address. Rows that nobody else has changed stay as they
// are, with their marks.
//
//   const TListJoin join(asBothHadIt, campaign.Recipients, theirs); // changes nothing yet, may take long
//   join.TakeInto(campaign.Recipients, false);                      // the same table, untouched since
//
// Whom the campaign has reached is the matter of TReachedPeople, which also writes the sent column.
#pragma once
#include "data/DataList.h"
#include <string>
#include <vector>

class TListJoin {
public:
  TListJoin(const TDataList &before, const TDataList &mine, const TDataList &theirs);

  /// People whom both have changed, each otherwise: their addresses.
  const std::vector<std::string> &Disputed() const { return disputed_; }
  /// With `takesDisputed` those are as the others have them, else as they are here. True when the columns are others now.
  bool TakeInto(TDataList &mine, bool takesDisputed) const;

private:
  struct TColumn {
    int theirs, mine, before; // -1 for none
    bool isCounted;           // by the program
  };
  struct TCell {
    int row, field;
    std::string value;
  };
  struct TNewRow {
    int behind; // which row of this list; -1: the first
    std::string line;
  };
  struct TEdits {
    std::vector<TCell> cells;
    std::vector<int> gone;
    std::vector<TNewRow> added;
  };
  class TPeople;

  void MatchColumns();
  bool IsWritten(const TColumn &column) const;
  void Compare(const TPeople &before, const TPeople &own, const TPeople &others);
  void CompareRow(int their, int former, int own);
  bool IsEdited(const TRow &row, bool isMine, const TRow &former) const;
  std::string NewLine(const TRow &theirs) const;
  void Dispute(const TRow &row);

  const TDataList before_, mine_, theirs_; // they share the text
  std::vector<TColumn> columns_;
  std::vector<TFieldDef> newColumns_; // at the end of this list
  int ownColumns_;
  /// Columns stand where they stood, in their list and in this: then equal lines hold equal values.
  bool areTheirsInPlace_ = false, areMineInPlace_ = false;
  bool isWhole_ = false; // nothing was changed here, and theirs has other columns or other people altogether
  TEdits agreed_, claimed_;
  std::vector<std::string> disputed_;
};
