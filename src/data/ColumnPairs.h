// Which column of another list fills which column of this one, before its rows are added: what the person sees and
// changes in TFormAddDests.
//
// Columns are known by their place, since two of them may have one name. A pair without a target makes a new column.
#pragma once
#include "data/CustomDataList.h"
#include <string>
#include <vector>

class TColumnPairs {
public:
  static constexpr int New = -1, Nothing = -1;
  struct TPair {
    int Target = New;     // a column of this list
    int Source = Nothing; // a column of the other one
    bool operator==(const TPair &) const = default;
  };

  /// Both lists must outlive this. The program's own columns take no part.
  TColumnPairs(const TCustomDataList &target, const TCustomDataList &source);
  const TCustomDataList &Target() const { return target_; }
  const TCustomDataList &Source() const { return source_; }
  const std::vector<TPair> &Pairs() const { return pairs_; }
  bool NeedsAddress = false; // nobody is to come in without one
  /// The pairs bring the addresses of the people, or needn't.
  bool AllNeededFieldsAssociated() const;

  /// The column of the same name, also "Customer-No." for "customer_number"; where there is none, that of the same
  /// content.
  void AutoMatchingSourceToTargetFields();
  /// What fills a column of this list needs no new one; those stand behind it.
  void Choose(int pair, int source);
  /// What can be chosen for the pair; without `all` only what no other pair has.
  std::vector<int> Choices(int pair, bool all = true) const;

  /// Columns of the other list that nobody has chosen.
  std::vector<int> Unused() const;
  /// A new column, filled by nothing yet. The index of the pair.
  int AddOneCol();
  /// A new column for each unused one. How many.
  int AddAllCols();
  /// False for a column that the list has already.
  bool DelDestCol(int pair);

  /// Nothing would be filled.
  bool IsEmpty() const;
  /// Makes the new columns in the target, which may be changed only now, and gives for each of its columns the one of
  /// the other list, or Nothing.
  std::vector<int> MakeColumns(TCustomDataList &target);

private:
  const TCustomDataList &target_, &source_;
  std::vector<TPair> pairs_;
};
