/*
 * Gives each person of a list one number and the rows that belong to it, and writes marks and
 * dates into these rows. The constructor sorts rows and reached people by key and builds a hash
 * table, by which Find gets from a key to the number. Begin then loads the rows of one person into
 * buffers, Mark and SetDates change only the buffers, and End writes the changed rows back. The
 * buffers are shared, so one person must be ended before the next is begun.
 */
#include "reports/RecipientMarks.h"
#include "campaign/ReachedPeople.h"
#include "data/SentState.h"
#include "shared/Strings.h"
#include <algorithm>
#include <bit>

std::optional<TRecipientKey> TRowKeys::KeyOf(const TRow &row) const {
  // A key stored in the row goes before one made from the address. With neither, the row belongs
  // to nobody and can't be found by a hit.
  if (const auto key = TRecipientKey::From(row.GetField(md5_))) return key;
  if (email_ < 0 || row.IsEmptyField(email_)) return {};
  return TRecipientKey::From(KeyOfAddress(row.GetField(email_), list_));
}

TRecipientMarks::TRecipientMarks(TDataList &list, const std::set<TRecipientKey> &without,
                                 const std::vector<TRecipientKey> &reached)
    : list_(list), email_(list.GetFieldByContent(ContentKind::Email)),
      sent_(list.GetFieldByContent(ContentKind::Sent)) {
  for (int column = 0; column < list.GetfieldCount(); ++column)
    if (const std::string caption = list.getFieldCaption(column);
        list.GetFieldContent(column) == ContentKind::TrackedLink && IsMinusDigit(caption)) {
      const auto link = static_cast<int32_t>(converttoint(caption));
      columns_.emplace_back(link, column);
      dateColumns_.push_back({link, list.Fields().FindByCaption("FirstDate[" + caption + "]"),
                              list.Fields().FindByCaption("LastDate[" + caption + "]")});
    }
  struct TKeyedRow {
    TRecipientKey key;
    uint32_t index;
    auto operator<=>(const TKeyedRow &) const = default;
  };
  // Greater than any index of a row, so it sorts behind the person's real rows.
  constexpr uint32_t NoRow = UINT32_MAX;
  std::vector<TKeyedRow> keyed;
  keyed.reserve(static_cast<size_t>(list.GetCount()));
  const TRowKeys keys(list);
  for (int index = 0; index < list.GetCount(); ++index)
    if (const auto key = keys.KeyOf(list.Get(index)); key && !without.contains(*key))
      keyed.push_back({*key, static_cast<uint32_t>(index)});
  for (const TRecipientKey &key : reached)
    if (!without.contains(key)) keyed.push_back({key, NoRow});
  // By key, then by index: so the rows of one person stay in the order of the list.
  std::ranges::sort(keyed);
  rows_.reserve(keyed.size());
  // If rows 0 to 2 have the keys B, A, B and C was only reached, `rows_` gets the rows 1, 0, 2,
  // and A, B and C start at 0, 1 and 3. C has no rows, since the end is 3 as well.
  for (const TKeyedRow &row : keyed) {
    if (people_.empty() || people_.back().Key != row.key)
      people_.push_back({row.key, static_cast<uint32_t>(rows_.size())});
    if (row.index != NoRow) rows_.push_back(list.Get(static_cast<int>(row.index)));
  }
  // Closes the range of the last person, so that `person + 1` can be read for everybody. Count
  // leaves it out.
  people_.push_back({{}, static_cast<uint32_t>(rows_.size())});
  MakeTable();
}

void TRecipientMarks::MakeTable() {
  // A power of two, at least twice the number of entries, so that places stay free and a search
  // ends. Ten people and the closing entry make 22, rounded up to 32; the shift is then 59, which
  // leaves the upper five bits of the digest as a place from 0 to 31.
  const size_t size = std::bit_ceil(std::max<size_t>(people_.size() * 2, 16));
  shift_ = 64 - std::countr_zero(size);
  table_.assign(size, {});
  for (size_t person = 0; person < Count(); ++person) {
    // When the place is taken, the next free one serves, starting over at the front after the
    // last.
    size_t place = PlaceOf(people_[person].Key);
    while (table_[place].Person >= 0) place = (place + 1) & (size - 1);
    table_[place] = {people_[person].Key, static_cast<int32_t>(person)};
  }
}

int32_t TRecipientMarks::Find(const TRecipientKey &key) const {
  for (size_t place = PlaceOf(key);; place = (place + 1) & (table_.size() - 1)) {
    const TPlace &found = table_[place];
    // A free place ends the search, and its -1 is already the answer for somebody unknown.
    if (found.Person < 0 || found.Key == key) return found.Person;
  }
}

int TRecipientMarks::ColumnOf(int32_t link) const {
  const auto found = std::ranges::find(columns_, link, &std::pair<int32_t, int>::first);
  return found == columns_.end() ? -1 : found->second;
}

void TRecipientMarks::Begin(size_t person) {
  const size_t first = people_[person].FirstRow;
  markedCount_ = people_[person + 1].FirstRow - first;
  // The buffers only grow and are used again for the next person; `markedCount_` tells how many of
  // them are valid now.
  if (marked_.size() < markedCount_) marked_.resize(markedCount_);
  for (size_t i = 0; i < markedCount_; ++i) {
    marked_[i].Row = rows_[first + i];
    marked_[i].Row.GetFields(marked_[i].Fields);
    marked_[i].Changed = false;
  }
}

void TRecipientMarks::Mark(int32_t link, bool isReached) {
  const int column = ColumnOf(link);
  if (column < 0) return;
  for (size_t i = 0; i < markedCount_; ++i) {
    TMarkedRow &row = marked_[i];
    std::string_view &mark = row.Fields[static_cast<size_t>(column)];
    // This row has its mark already, so the hit goes to the next one. When all rows have it,
    // nothing changes.
    if (mark == "1") continue;
    mark = "1";
    row.Changed = true;
    // Who bounced or complained stays known as such.
    if (isReached && sent_ >= 0 && ReadSentState(row.Fields[static_cast<size_t>(sent_)]) == SentState::NotSent)
      row.Fields[static_cast<size_t>(sent_)] = SentStateText(SentState::Sent);
    return;
  }
}

void TRecipientMarks::SetDates(int32_t link, std::string_view first, std::string_view last) {
  for (const auto &[known, firstColumn, lastColumn] : dateColumns_) {
    if (known != link) continue;
    for (size_t i = 0; i < markedCount_; ++i) {
      if (firstColumn >= 0) marked_[i].Fields[static_cast<size_t>(firstColumn)] = first;
      if (lastColumn >= 0) marked_[i].Fields[static_cast<size_t>(lastColumn)] = last;
      marked_[i].Changed = true;
    }
  }
}

std::string TRecipientMarks::Address() const {
  return email_ < 0 || markedCount_ == 0 ? "" : std::string(marked_[0].Fields[static_cast<size_t>(email_)]);
}

void TRecipientMarks::End() {
  // A change of the table moves the text that all fields point to: so all lines are made first.
  for (size_t i = 0; i < markedCount_; ++i) {
    if (!marked_[i].Changed) continue;
    marked_[i].Line.clear();
    for (const std::string_view field : marked_[i].Fields) (marked_[i].Line += field) += '\t';
    // Takes off the tab behind the last field, which would otherwise add an empty one.
    marked_[i].Line.pop_back();
  }
  for (size_t i = 0; i < markedCount_; ++i)
    if (marked_[i].Changed) marked_[i].Row.SetLine(marked_[i].Line);
}

void ClearColumns(TDataList &list, std::initializer_list<ContentKind> kinds,
                  const std::function<bool(const TRow &row)> &isMeant) {
  std::vector<int> columns;
  for (int column = 0; column < list.GetfieldCount(); ++column)
    if (list.Fields()[column].InContent(kinds)) columns.push_back(column);
  list.BeginUpdate();
  // Without `isMeant` all rows are meant. Cells that are empty already aren't written.
  for (const TRow row : list.Rows())
    if (!isMeant || isMeant(row))
      for (const int column : columns)
        if (!row.IsEmptyField(column)) row.SetField(column, "");
  list.EndUpdate();
}
