/*
 * Recognizes people by the numbers that a list gives them, although their addresses have changed.
 * Add takes the rows of a list that have a key and hands their numbers to the known people;
 * MovedIn then looks for a column of a new list that agrees with these, and divides whoever has a
 * known number at another address by how surely he is the same. RowsAtTwoAddresses does without
 * that memory: it compares the rows of one list with each other.
 */
#include "recipients/NumberedPeople.h"
#include "campaign/ReachedPeople.h"
#include "recipients/Namesakes.h"
#include "recipients/PersonNumbers.h"
#include "recipients/SameValues.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cctype>
#include <map>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace {

/// Columns with one caption are the same.
TAutoUpdateListInfos InfosOf(const TDataList &list) {
  TAutoUpdateListInfos infos;
  for (int field = 0; field < list.GetfieldCount(); ++field)
    infos.Mapping.push_back({list.getFieldCaption(field), {list.getFieldCaption(field)}});
  return infos;
}

/// A birthday, a telephone, a street with its number.
bool HaveDetailInCommon(const TRow &one, const TRow &other, int numbers) {
  // A value needs six digits, or one digit beside a letter, and five characters in any case.
  // "3/4/1985" has six digits and counts, "12 Hill Road" has letters, but "04109" has only five
  // digits: a whole town shares it.
  constexpr size_t shortest = 5;
  constexpr int digitsOfOne = 6;
  const TFieldList &fields = one.Table().Fields();
  for (int field = 0; field < one.GetfieldCount(); ++field) {
    const std::string_view value = TrimView(one.GetField(field));
    const auto digits = std::ranges::count_if(value, [](char c) { return c >= '0' && c <= '9'; });
    const bool isDetail =
        digits >= digitsOfOne ||
        (digits > 0 && std::ranges::any_of(value, [](unsigned char c) { return std::isalpha(c) || c >= 0x80; }));
    // The column of numbers is left out, since the two rows were brought together by it and it
    // would prove nothing more.
    if (field == numbers || fields[field].IsOwn() || value.size() < shortest || !isDetail) continue;
    std::string compared, comparedOther;
    AppendCompared(compared, value);
    AppendCompared(comparedOther, TrimView(other.GetField(field)));
    if (compared == comparedOther) return true;
  }
  return false;
}

} // namespace

void TNumberedPeople::Add(const TDataList &list) {
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  TRowsOfTable people;
  for (const TRow row : list.Rows())
    if (!row.IsEmptyField(md5)) {
      people.Rows.push_back(row);
      people.Keys.push_back(row.GetField(md5));
    }
  const TAutoUpdateListInfos infos = InfosOf(list);
  const TFilledColumns filling(infos, list);
  std::vector<TNumbers> numbers = NumberColumnsOf(infos, 0, filling, people);
  // The first list finds nothing to be compared with. Later ones are compared before KnowNumbers
  // gets their numbers, while `people_` holds only the former ones.
  if (!IsEmpty()) FindProven(numbers, 0, people, people_);
  KnowNumbers(people_, numbers, filling, people);
}

std::vector<TMovedPerson> TNumberedPeople::MovedIn(const TDataList &now, std::vector<TMovedPerson> &perhaps,
                                                   std::vector<TMovedPerson> &successors) const {
  if (IsEmpty()) return {};
  const int email = now.GetFieldByContent(ContentKind::Email);
  std::vector<std::string> keys;
  TRowsOfTable people{.AreAnswer = true};
  for (const TRow row : now.Rows())
    if (IsEmail(row.GetField(email))) {
      keys.push_back(KeyOfAddress(row.GetField(email), now));
      people.Rows.push_back(row);
    }
  people.Keys.assign(keys.begin(), keys.end());
  const TAutoUpdateListInfos infos = InfosOf(now);
  const TFilledColumns filling(infos, now);
  std::vector<TNumbers> numbers = NumberColumnsOf(infos, 0, filling, people);
  const TNumbers *const proven = FindProven(numbers, 0, people, people_);
  std::vector<std::pair<size_t, const TRenewedPeople::TKnown *>> others; // with whose numbers they come
  // Without a proven column nobody is looked up, so that a list of quite other people ends here
  // with an empty result.
  for (size_t i = 0; proven && i < keys.size(); ++i)
    if (const auto *known = people_.Find((*proven)[i]); known && known->Key != keys[i]) others.emplace_back(i, known);
  if (others.empty()) return {};
  // These are views into `keys` and into the known people, so neither may change while they are in
  // use. Where an address has several rows, emplace keeps the first.
  std::unordered_map<std::string_view, size_t> named;
  for (size_t i = 0; i < keys.size(); ++i) named.emplace(keys[i], i);
  std::unordered_set<std::string_view> before;
  for (const auto &[number, known] : people_.Numbers()) before.insert(known.Key);
  TTellingValues telling;
  for (const TRow &row : people.Rows) telling.Add(filling, row);
  std::vector<TMovedPerson> moved;
  const auto areSame = [&](size_t i, const TRenewedPeople::TKnown &known) {
    return telling.AreSame(filling, people.Rows[i], (*proven)[i], known.Traits);
  };
  for (const auto &[i, known] : others) {
    const auto moves = [&, at = i, &key = known->Key] {
      return TMovedPerson{key, std::string(people.Rows[at].GetField(email))};
    };
    // The new address was already known as somebody's. Only a sure answer makes him a successor; a
    // doubtful one is dropped and doesn't get into `perhaps`.
    if (before.contains(keys[i])) {
      if (areSame(i, *known) == TTellingValues::Answer::Yes) successors.push_back(moves());
      continue;
    }
    const TTellingValues::Answer same = areSame(i, *known);
    // A successor may have his former address, or a namesake with a number of her own.
    if (const auto there = named.find(known->Key);
        there != named.end() && ((*proven)[there->second].empty() || (*proven)[there->second] == (*proven)[i]))
      if (const auto staying = areSame(there->second, *known);
          staying != TTellingValues::Answer::No && staying >= same) // else a relative has stayed there
        continue;
    // Who is surely somebody else gets into neither list, although he has the number.
    if (same != TTellingValues::Answer::No) (same == TTellingValues::Answer::Yes ? moved : perhaps).push_back(moves());
  }
  return moved;
}

std::vector<std::pair<TRow, TRow>> RowsAtTwoAddresses(const TDataList &list, const TIsRow &counts,
                                                      const TIsRow &isCurrent) {
  constexpr std::ptrdiff_t most = 10; // rows of one person; else the column has something else
  std::vector<std::pair<TRow, TRow>> found;
  // The first column counts whose content is not known otherwise and whose caption speaks of
  // numbers of people. Without one there is nothing to compare.
  int column = 0;
  while (column < list.GetfieldCount() &&
         (list.GetFieldContent(column) != ContentKind::None || !NumbersPeople(list.getFieldCaption(column))))
    ++column;
  if (column == list.GetfieldCount()) return found;
  std::vector<std::pair<size_t, int>> numbers; // digests and rows
  for (int row = 0; row < list.GetCount(); ++row)
    if (const std::string_view number = PlainNumber(list.Get(row).GetField(column)); !number.empty())
      numbers.emplace_back(std::hash<std::string_view>()(number), row);
  // Sorting puts equal digests side by side, so that one pass finds each group. Groups of two to
  // ten rows are looked at.
  std::ranges::sort(numbers);
  const int email = list.GetFieldByContent(ContentKind::Email);
  for (auto first = numbers.begin(), end = first; first != numbers.end(); first = end) {
    end = std::find_if(first, numbers.end(), [&](const auto &each) { return each.first != first->first; });
    if (end - first < 2 || end - first > most) continue;
    std::vector<TRow> rows;
    for (auto at = first; at != end; ++at) rows.push_back(list.Get(at->second));
    std::ranges::sort(rows, {}, &TRow::Id);         // somebody may have sorted the list
    std::map<std::string, std::vector<TRow>> known; // by address
    TRow present;
    bool isPresentCurrent = false;
    for (const TRow &row : rows)
      if (std::vector<TRow> &his = known[LowerText(TrimView(row.GetField(email)))]; counts(row)) {
        const bool isRowCurrent = isCurrent && isCurrent(row);
        // Only the first row that counts at an address can become the present one. With the
        // addresses a, b, a in the order of their ids it is the row of b, and the third row
        // doesn't take it back to a. Once a current row is found, only another current one
        // replaces it.
        if (his.empty() && isRowCurrent >= isPresentCurrent) {
          present = row;
          isPresentCurrent = isRowCurrent;
        }
        his.push_back(row);
      }
    // `isPresentCurrent` is true only if `isCurrent` was given, so it has to be asked first:
    // calling an empty std::function throws.
    const auto isSame = [&](const TRow &former) {
      return HaveSameNames(former, present) ||
             (isPresentCurrent && !isCurrent(former) && HaveDetailInCommon(former, present, column));
    };
    // Each former row makes a pair of its own, so somebody with two rows at his old address is
    // returned twice. If no row counts, the lists are empty and `present` isn't used.
    for (const auto &[address, formers] : known)
      for (const TRow &former : formers)
        if (address != LowerText(TrimView(present.GetField(email))) && isSame(former))
          found.emplace_back(former, present);
  }
  return found;
}
