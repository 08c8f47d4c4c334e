#include "recipients/Namesakes.h"
#include "data/ColumnPairs.h"
#include "data/RowsWhere.h"
#include "shared/Emails.h"
#include <algorithm>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace {

constexpr size_t MostAlike = 2; // "Mrs Smith": what more people have in common doesn't tell who somebody is

/// Rows whose people the other list doesn't have.
std::vector<TRow> OnlyIn(const TDataList &list, const TDataList &other) {
  const int md5 = list.GetFieldByContent(ContentKind::Md5), others = other.GetFieldByContent(ContentKind::Md5);
  std::unordered_set<std::string_view> keys(static_cast<size_t>(other.GetCount()));
  for (const TRow row : other.Rows()) keys.insert(row.GetField(others));
  return RowsWhere(list.Rows(),
                   [&](const TRow &row) { return !row.IsEmptyField(md5) && !keys.contains(row.GetField(md5)); });
}

/// What both lists say of people, but for their addresses, and for orders and points, which are others each month.
class TSharedValues {
public:
  TSharedValues(const TDataList &before, const TDataList &now) {
    const TColumnPairs pairs(before, now);
    for (const TColumnPairs::TPair &pair : pairs.Pairs())
      if (const ContentKind kind = before.GetFieldContent(pair.Target);
          pair.Source != TColumnPairs::Nothing && kind != ContentKind::Email)
        columns_.push_back(
            {pair.Target, pair.Source,
             kind == ContentKind::FirstName || kind == ContentKind::LastName || kind == ContentKind::Company});
    DropChanging(before, now);
  }
  bool HaveNames() const { return columns_.size() > 1 && std::ranges::any_of(columns_, &TColumn::IsName); }
  /// Empty without a name and something more.
  std::string OfBefore(const TRow &row) const { return Of(row, &TColumn::Before); }
  std::string OfNow(const TRow &row) const { return Of(row, &TColumn::Now); }

private:
  struct TColumn {
    int Before, Now;
    bool IsName;
  };

  /// Whoever has kept his address shows them.
  void DropChanging(const TDataList &before, const TDataList &now) {
    constexpr int enough = 10'000, few = 200; // one of so many moves to another town
    const int md5 = before.GetFieldByContent(ContentKind::Md5), md5Now = now.GetFieldByContent(ContentKind::Md5);
    std::unordered_map<std::string_view, TRow> people;
    for (int row = 0; row < std::min(before.GetCount(), enough); ++row)
      people.emplace(before.Get(row).GetField(md5), before.Get(row));
    std::vector<std::pair<TRow, TRow>> stayed;
    for (const TRow row : now.Rows())
      if (const auto known = people.find(row.GetField(md5Now)); known != people.end() && !known->first.empty())
        stayed.emplace_back(known->second, row);
    std::erase_if(columns_, [&](const TColumn &column) {
      const auto changed = std::ranges::count_if(stayed, [&](const auto &rows) {
        return rows.first.GetField(column.Before) != rows.second.GetField(column.Now);
      });
      return !column.IsName && changed * few > static_cast<ptrdiff_t>(stayed.size());
    });
  }

  std::string Of(const TRow &row, int TColumn::*field) const {
    std::string values;
    int filled = 0, names = 0;
    for (const TColumn &column : columns_) {
      const std::string_view value = row.GetField(column.*field);
      values.append(value) += '\t';
      filled += !value.empty();
      names += column.IsName && !value.empty();
    }
    return names > 0 && filled > 1 ? values : "";
  }

  std::vector<TColumn> columns_;
};

} // namespace

std::vector<TNamesake> NamesakesIn(const TDataList &before, const TDataList &now) {
  const TSharedValues shared(before, now);
  if (!shared.HaveNames()) return {};
  std::unordered_map<std::string, std::vector<TRow>> gone; // by their values
  for (const TRow row : OnlyIn(before, now))
    if (std::string values = shared.OfBefore(row); !values.empty()) gone[std::move(values)].push_back(row);
  std::vector<std::pair<TRow, std::string>> come;
  std::unordered_map<std::string, size_t> alike;
  const int address = now.GetFieldByContent(ContentKind::Email);
  if (!gone.empty())
    for (const TRow row : OnlyIn(now, before))
      if (std::string values = shared.OfNow(row); gone.contains(values) && IsEmail(row.GetField(address))) {
        alike.emplace(values, 0);
        come.emplace_back(row, std::move(values));
      }
  if (come.empty()) return {};
  for (const TRow row : RowsWhere(now.Rows(), [&](const TRow &each) { return alike.contains(shared.OfNow(each)); }))
    ++alike[shared.OfNow(row)];
  const int email = before.GetFieldByContent(ContentKind::Email), md5 = before.GetFieldByContent(ContentKind::Md5);
  std::vector<TNamesake> found;
  for (const auto &[person, values] : come)
    if (const std::vector<TRow> &former = gone[values]; alike[values] <= MostAlike && former.size() <= MostAlike)
      for (const TRow &row : former)
        found.push_back(
            {std::string(row.GetField(md5)), std::string(row.GetField(email)), std::string(person.GetField(address))});
  return found;
}
