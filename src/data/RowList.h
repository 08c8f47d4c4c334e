// An ordered list of rows of one table, four bytes a row. The table has one that holds all its rows in their
// order; any other list refers to rows without owning them, so that it can be sorted and searched beside the
// table. Rows removed from the table stay in such lists as rows that are no more (see Row.h).
#pragma once
#include "data/Row.h"
#include <span>

/// One column of a sort. MarkField sorts by a flag of the rows.
struct TSortKey {
  static constexpr int MarkField = -2;
  int Field = 0;
  CompareType Type = CompareType::ByType;
  bool Descending = false;
  RowFlag Mark = RowFlag::Marked; // for MarkField
};

class TRowList {
public:
  explicit TRowList(TCustomDataList &table) : table_(&table) {}
  TRowList(const TRowList &) = delete;
  TRowList &operator=(const TRowList &) = delete;

  TCustomDataList &Table() const { return *table_; }
  int GetCount() const { return static_cast<int>(ids_.size()); }
  /// No row when out of range.
  TRow Get(int index) const;
  TRow operator[](int index) const { return TRow(*table_, ids_[static_cast<size_t>(index)]); }
  /// -1 when the row isn't here.
  int IndexOf(const TRow &row) const;

  class TIterator {
  public:
    TIterator(const TRowList &list, size_t index) : list_(&list), index_(index) {}
    TRow operator*() const { return (*list_)[static_cast<int>(index_)]; }
    TIterator &operator++() { return ++index_, *this; }
    bool operator!=(const TIterator &other) const { return index_ != other.index_; }

  private:
    const TRowList *list_;
    size_t index_;
  };
  TIterator begin() const { return {*this, 0}; }
  TIterator end() const { return {*this, ids_.size()}; }

  // Of lists that refer to rows.
  /// The same rows in the same order.
  void Assign(const TRowList &other);
  /// Those of its rows that have the flag.
  void AssignFlagged(const TRowList &other, RowFlag flag);
  /// The rows of the other list in the order that they have here, new ones at the end; in the other's while it is the same.
  void Follow(const TRowList &other);
  void Append(const TRow &row);
  void Clear();

  // These make rows of the table; a list that only refers to rows gets a reference to them too.
  TRow New();
  int Add(std::string_view line);
  /// At the end for -1.
  int Insert(int index, std::string_view line);
  /// Copies of the rows that have every flag of the mask. `map` names for each column of this table one of
  /// the source (see BuildFieldMapArray). Nothing is added when the numbers of columns differ.
  void AddRows(const TRowList &source, unsigned flagMask, std::span<const int> map);
  /// Removes every row flagged ToDelete, from the table when this is the table's own list.
  void PackToDelete();

  void BeginUpdate();
  void EndUpdate();

  void Sort(int field, CompareType type, bool ascending = true);
  void Sort(std::span<const TSortKey> keys);
  void SortByFields(std::span<const int> fields);
  /// The most frequent values first, equally frequent ones by value.
  void SortByFrequency(int field);
  void SortByChance();

  // On a list sorted by the field, plain. -1 when nothing is found.
  int Find(int field, std::string_view value, const KeySpec &spec = {}) const;
  bool FindExact(int field, std::string_view value, int &index) const;
  /// The first and last row equal to the value, or beginning with it for KeyKind::Begin.
  bool FindRange(int field, const KeySpec &spec, int &first, int &last, std::string_view value) const;
  /// The same between two rows given by the caller.
  bool FindRangeFromTo(int field, const KeySpec &spec, int &first, int &last, std::string_view value) const;
  /// The first place between the two where the value sorts.
  void FindToInsertInRange(int field, const KeySpec &spec, int &index, int first, int last,
                           std::string_view value) const;

private:
  friend class TCustomDataList;
  /// Its rows, of which none is left there.
  void TakeFrom(TRowList &other);
  bool OwnsRows() const;
  void Arrange(const std::vector<uint32_t> &order);
  int FirstNotBelow(int field, const KeySpec &spec, int first, int end, std::string_view sought, bool orEqual) const;

  TCustomDataList *table_;
  std::vector<TRowId> ids_;
  mutable std::vector<uint32_t> places_; // of each id, made when IndexOf first needs them
};
