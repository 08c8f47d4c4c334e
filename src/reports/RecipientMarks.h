// The recipients as the merge of results sees them: who has which key, and the marks in the columns of links. Somebody
// may stand in several rows: each of his hits on a link marks another row, until all have it.
#pragma once
#include "data/DataList.h"
#include "reports/Hits.h"
#include <cstdint>
#include <functional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// Tells the key by which hits name the person of a row. The key that the message was sent with stays with the row when
/// its address is mended later.
class TRowKeys {
public:
  explicit TRowKeys(const TDataList &list)
      : list_(list), md5_(list.GetFieldByContent(ContentKind::Md5)),
        email_(list.GetFieldByContent(ContentKind::Email)) {}
  std::optional<TRecipientKey> KeyOf(const TRow &row) const;

private:
  const TDataList &list_;
  int md5_, email_;
};

class TRecipientMarks {
public:
  /// The list keeps its order. Until this object goes, nobody else changes it. People with one of the keys `without` are
  /// as if they weren't in it. `reached` have received the message, and may have no rows.
  explicit TRecipientMarks(TDataList &list, const std::set<TRecipientKey> &without = {},
                           const std::vector<TRecipientKey> &reached = {});

  /// People are numbered in the order of their keys. -1 for somebody who isn't in the list.
  int32_t Find(const TRecipientKey &key) const;
  size_t Count() const { return people_.size() - 1; }
  const TRecipientKey &Key(size_t person) const { return people_[person].Key; }
  /// In the order of the list.
  std::span<const TRow> RowsOf(size_t person) const {
    return std::span(rows_).subspan(people_[person].FirstRow, people_[person + 1].FirstRow - people_[person].FirstRow);
  }

  /// Begin will soon be called for this person.
  void FetchAhead(size_t person) const {
    if (const auto rows = RowsOf(person); !rows.empty()) __builtin_prefetch(rows[0].TabLine().data());
  }
  /// Marks of one person are gathered between these two.
  void Begin(size_t person);
  /// `isReached`: the hit proves that the person has received the campaign; one on a test message doesn't.
  void Mark(int32_t link, bool isReached);
  /// Of the person's hits on the link, in all rows. The texts must stay until End.
  void SetDates(int32_t link, std::string_view first, std::string_view last);
  void End();
  std::string Address() const; // of the person begun; empty without a row

private:
  struct TPerson {
    TRecipientKey Key;
    uint32_t FirstRow; // in rows_
  };
  struct TMarkedRow {
    TRow Row;
    std::vector<std::string_view> Fields;
    bool Changed = false;
    std::string Line; // as it is written
  };
  int ColumnOf(int32_t link) const;
  void MakeTable();
  size_t PlaceOf(const TRecipientKey &key) const { return (key.First * 0x9E3779B97F4A7C15u) >> shift_; }

  TDataList &list_;
  int email_, sent_;
  std::vector<TPerson> people_; // one more at the end
  std::vector<TRow> rows_;      // by person
  struct TPlace {
    TRecipientKey Key;
    int32_t Person = -1; // a free place
  };
  std::vector<TPlace> table_; // people by a digest of their keys
  int shift_ = 0;
  std::vector<std::pair<int32_t, int>> columns_; // of links
  struct TDateColumns {
    int32_t Link;
    int First, Last;
  };
  std::vector<TDateColumns> dateColumns_;
  std::vector<TMarkedRow> marked_;
  size_t markedCount_ = 0;
};

/// Empties every column of these kinds, in all rows or in those that are meant.
void ClearColumns(TDataList &list, std::initializer_list<ContentKind> kinds,
                  const std::function<bool(const TRow &row)> &isMeant = {});
