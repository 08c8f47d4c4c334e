// Databases number their people: who has another address there is still known by his number.
#pragma once
#include "data/AutoUpdateListInfos.h"
#include "data/DataList.h"
#include "recipients/FilledColumns.h"
#include <limits>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

/// "Customer no.", "KdNr", "id".
bool NumbersPeople(std::string_view column);
/// A birthday, a telephone, a street with its house: points and sizes are the same for many, and so is a town. The plot "A-01"
/// goes to the next one with its number.
bool IsDetail(std::string_view value);

/// Rows of a list or an answer, and by which keys they are known.
struct TRowsOfTable {
  std::vector<TRow> Rows = {};
  std::vector<std::string_view> Keys = {};
  bool AreAnswer = false;
};

/// Of each row, as TRenewedPeople takes them; somebody may have none.
using TNumbers = std::vector<std::string>;

/// By what the table knows each of them beside his address: by the column that numbers its people. That has a name which says
/// so, or it is the first, as the key of a table is. One person may have several rows. Where no name says which column it is,
/// others follow that may be it by what they hold: see FindProven.
std::vector<TNumbers> NumberColumnsOf(const TAutoUpdateListInfos &infos, size_t table, const TFilledColumns &filling,
                                      const TRowsOfTable &people);
/// The same, and who has no number in the first is told from others by all his values, when they are several; a few namesakes
/// have a digit each behind these.
std::vector<TNumbers> NumbersOf(const TAutoUpdateListInfos &infos, size_t table, const TFilledColumns &filling,
                                const TRowsOfTable &people);

/// From now on these people are known by them. `people` are rows of the list.
void KnowNumbers(TRenewedPeople &known, const std::vector<TNumbers> &numbers, const TFilledColumns &filling,
                 const TRowsOfTable &people);

/// Those that still stand beside the same addresses, while points, orders and rows that are counted anew have changed for
/// somebody; none when there are no such. They get the form that they had before, since "Kundennr" may be "Customer no." next
/// month.
const TNumbers *FindProven(std::vector<TNumbers> &numbers, size_t table, const TRowsOfTable &people,
                           const TRenewedPeople &before);

/// Numbers are given to others when their people have gone. So the first or the last name must be the same, too; where a table
/// has no names, a value that few others have. Who marries and is called by a short name has neither: a birthday, a telephone or
/// a street that is the same tells that he may be the one.
class TTellingValues {
public:
  /// To be told of everybody whom the table names, once.
  void Add(const TFilledColumns &filled, const TRow &answer);
  enum class Answer { No, Perhaps, Yes };
  /// `traits`: of whoever had his `number`. Where nothing tells people apart, all has to be the same to be sure.
  Answer AreSame(const TFilledColumns &filled, const TRow &answer, std::string_view number,
                 std::string_view traits) const;

private:
  bool IsCommon(std::string_view value) const;
  bool ShareDetail(const TFilledColumns &filled, const TRow &answer, std::string_view number,
                   std::string_view traits) const;
  std::unordered_map<std::string, int> counts_; // by trait
  int people_ = 0;
};

/// Orders, points and amounts are others each time, and don't tell who somebody is. Which columns hold such values is seen from
/// those who have kept their addresses. Names count always, though people marry.
class TLastingColumns {
public:
  explicit TLastingColumns(const TFilledColumns &filled)
      : filled_(filled), changes_(filled.AreNames().size()), same_(changes_.size()) {}
  void AddUnchanged() { ++people_; }
  void AddChanged(const TRow &row, const TRow &answer);
  /// Where nobody else has ordered, dates and amounts are known by their form.
  void AddNewcomer(const TRow &answer);
  /// What was kept of somebody the last time, who is still named: columns may have been deleted or added since.
  void AddKept(const TRow &answer, std::string_view kept);
  /// When all these have been told.
  void FindPlaces();
  /// False when what was kept has the names in other columns: half of one tells nothing, and neither does a town.
  bool HaveNames() const;
  /// Of the traits that an answer gives him. `name`: the traits of his names' words, which count instead of their columns.
  std::string TraitsIn(std::string_view traits, std::string_view name) const;
  /// Of those that were kept the last time.
  std::string TraitsInKept(std::string_view kept, std::string_view name) const;

private:
  static constexpr size_t None = std::numeric_limits<size_t>::max();
  const TFilledColumns &filled_;
  std::vector<int64_t> changes_;
  std::vector<std::vector<int>> same_; // of each column, how often each place of what was kept had its value
  std::vector<size_t> places_;         // of each column, in what was kept; None for a new one
  int64_t people_ = 0;
};
