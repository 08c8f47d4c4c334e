/*
 * Finds people of a former list who stand in a later one under another address, and compares the
 * names and details of rows to that end. NamesakesIn lets TSharedValues work out which columns
 * belong together, then pairs rows whose names and lasting values agree. Who finds nobody that way
 * goes on to MovedHome and then to CalledOtherwise, which accept weaker evidence. TakeMistyped
 * splits off those whose former address looks like a typing error. The other functions find
 * columns of names by their content, convert between whole and divided names, and judge whether
 * two rows are one person.
 */
#include "recipients/Namesakes.h"
#include "data/ColumnPairs.h"
#include "data/RowsWhere.h"
#include "recipients/NameForms.h"
#include "recipients/PersonNumbers.h"
#include "recipients/SameValues.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <cctype>
#include <functional>
#include <iterator>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace {

constexpr size_t MostAlike = 2; // "Mrs Smith": what more people have in common doesn't tell who somebody is
// Up to so many people of the former list may share a birthday or a telephone, and it still tells
// something. With a sixth it counts for nothing.
constexpr size_t MostInHousehold = 5;
constexpr int Few = 2000; // of so few people hardly two have the same names

std::string Compared(std::string_view value) {
  std::string compared;
  AppendCompared(compared, value);
  return compared;
}

/// However a list writes it: the day, the month and two digits of the year, in the order of their size. Empty for anything else,
/// and for a year that may stand for none, as in "01.01.1900".
std::string BirthdayIn(std::string_view value) {
  constexpr int century = 100;
  std::vector<int> parts;
  bool isInNumber = false;
  // Each run of digits becomes one part, of which the last two digits remain: 1985 goes through 19
  // and 98 to 85. "24.12.1985" and "1985-12-24" both end as "12.24.85". What follows a blank, such
  // as a time, is cut off.
  for (const char letter : value.substr(0, value.find(' '))) {
    const bool isDigit = letter >= '0' && letter <= '9';
    if (isDigit && !isInNumber) parts.push_back(0);
    if (isDigit) parts.back() = (parts.back() * 10 + letter - '0') % century;
    isInNumber = isDigit;
  }
  // The year 2000 leaves a 0, too, and so gives no birthday. Callers take the empty text as
  // unknown, neither as the same day nor as another.
  if (parts.size() != 3 || std::ranges::find(parts, 0) != parts.end()) return "";
  std::ranges::sort(parts);
  return std::to_string(parts[0]) + "." + std::to_string(parts[1]) + "." + std::to_string(parts[2]);
}

/// "carla.v@x.example" is somebody called Carla.
bool IsInAddress(std::string_view name, std::string_view address) {
  // Shorter words such as "de" would turn up in many accounts by chance. The size is counted in
  // bytes, before the word is folded.
  constexpr size_t shortest = 3;
  const std::string account = FoldText(address.substr(0, address.find('@')));
  return std::ranges::any_of(WordsOf(name), [&](std::string_view word) {
    return word.size() >= shortest && account.find(Compared(word)) != account.npos;
  });
}

/// Different values that may be names, and those twice that stand in the addresses: a town or a company doesn't. 0 when most
/// people share theirs or have none.
int CountTelling(const TDataList &list, int field, size_t fewestWords = 1) {
  constexpr int enough = 1000;
  const int count = std::min(list.GetCount(), enough), email = list.GetFieldByContent(ContentKind::Email);
  std::unordered_set<std::string> values;
  int inAddresses = 0;
  // The difference counts the rows that brought no new value. Once they are half of `count`, the
  // result can only be 0, so the rest needn't be read: of 1000 rows, 500 without a new value leave
  // at most 500 different ones, and more than half are needed.
  for (int row = 0; row < count && (row - static_cast<int>(values.size())) * 2 < count; ++row)
    if (const std::string_view value = list.Get(row).GetField(field);
        value.find_first_of("0123456789@") == value.npos && WordsOf(value).size() >= fewestWords &&
        values.insert(Compared(value)).second)
      inAddresses += email >= 0 && IsInAddress(value, list.Get(row).GetField(email));
  const auto telling = static_cast<int>(values.size());
  return telling * 2 > count ? telling + inAddresses : 0; // a small shop has namesakes, too
}

/// Of those whose captions tell nothing. -1 without one.
int ColumnOfNames(const TDataList &list, size_t fewestWords) {
  int names = -1, most = 0;
  // Only a larger count replaces the best one, so of two equal columns the first stays. A column
  // that CountTelling rates 0 can't be chosen.
  for (int field = 0; field < list.GetfieldCount(); ++field)
    if (const int count = list.GetFieldContent(field) == ContentKind::None ? CountTelling(list, field, fewestWords) : 0;
        count > most) {
      names = field;
      most = count;
    }
  return names;
}

/// What both lists say of people, but for their addresses, and for orders and points, which are others each month.
class TSharedValues {
public:
  // The steps build on each other. Names come first, as their columns are kept out of the other
  // pairs; `all_` is copied before DropChanging shortens `columns_`; the numbers are taken from
  // what is left; and PairNumbers comes last, because it looks at `all_` to see what is paired
  // already.
  TSharedValues(const TDataList &before, const TDataList &now, const std::vector<int> &typed)
      : names_{NamesOf(before), NamesOf(now)} {
    const TColumnPairs pairs(before, now);
    const TPeople stayed = Stayed(before, now);
    if (names_[Before].empty() && names_[Now].empty()) FindUnnamed(before, pairs, stayed);
    // Both directions are needed: the first call may find columns in the later list, and the
    // second uses them to find more in the former one.
    FindNames(stayed, Before, Now);
    FindNames(stayed, Now, Before);
    // What a list looks like by itself is asked only when the people in both can't help: nobody
    // has stayed, or this list has no names yet while the other has. What is found replaces the
    // columns known so far, and an empty answer leaves them.
    for (const TList list : {Before, Now})
      if (stayed.empty() || (names_[list].empty() && !names_[list == Before ? Now : Before].empty()))
        if (std::vector<int> fields = ColumnsOfNames(list == Before ? before : now); !fields.empty())
          names_[list] = std::move(fields);
    // In a pair `Source` is a column of the later list and `Target` one of the former, so they
    // change places for `Fields`. `typed` has columns of the later list. Names are left out here,
    // as they are compared apart, without regard to their order.
    for (const TColumnPairs::TPair &pair : pairs.Pairs())
      if (pair.Source != TColumnPairs::Nothing && before.GetFieldContent(pair.Target) != ContentKind::Email &&
          std::ranges::find(typed, pair.Source) == typed.end() &&
          std::ranges::find(names_[Before], pair.Target) == names_[Before].end() &&
          std::ranges::find(names_[Now], pair.Source) == names_[Now].end())
        columns_.push_back({{pair.Target, pair.Source},
                            before.GetFieldContent(pair.Target) == ContentKind::Company,
                            before.GetFieldContent(pair.Target) == ContentKind::BirthDate});
    // MovedHome and CalledOtherwise also use columns that change, such as a street. `numbers_` is
    // taken afterwards from the shortened list: a number that changes while people keep their
    // address says nothing about who they are.
    all_ = columns_;
    DropChanging(stayed);
    for (const TColumn &column : columns_)
      if (NumbersPeople(before.getFieldCaption(column.Fields[Before]))) numbers_.push_back(column);
    PairNumbers(before, now, stayed);
  }
  /// Two people, whatever else they share.
  bool HaveOtherNumbers(const TRow &former, const TRow &row) const {
    // A number that is blank on either side is no difference. With several columns of numbers one
    // is enough, so this and HaveSameNumber may both be true for the same two rows.
    return HaveNumbers(former, row, std::not_equal_to<>());
  }
  bool HaveSameNumber(const TRow &former, const TRow &row) const { return HaveNumbers(former, row, std::equal_to<>()); }
  bool HaveOtherBirthdays(const TRow &former, const TRow &row) const {
    // Days that can't be read on both sides are passed over, so "no" may also mean that nothing is
    // known.
    return std::ranges::any_of(all_, [&](const TColumn &column) {
      const std::string day = column.IsBirthday ? BirthdayIn(former.GetField(column.Fields[Before])) : "",
                        other = day.empty() ? "" : BirthdayIn(row.GetField(column.Fields[Now]));
      return !other.empty() && day != other;
    });
  }
  // A column of companies will do instead of names, since Of accepts a filled one as the name.
  bool HaveNames() const {
    return (!names_[Before].empty() && !names_[Now].empty()) || std::ranges::any_of(columns_, &TColumn::IsName);
  }
  /// Empty without a name and something more.
  std::string OfBefore(const TRow &row) const { return Of(row, Before); }
  std::string OfNow(const TRow &row) const { return Of(row, Now); }

  using TPeople = std::vector<std::array<TRow, 2>>;
  /// Who moves home has another address, street and town at once, and who has just bought something another date. He keeps his
  /// names, and something that few others have. Who marries keeps the first one, and a telephone, say.
  TPeople MovedHome(const TDataList &before, const std::vector<TRow> &gone, const std::vector<TRow> &come,
                    const TStays &stays) const {
    std::map<std::string, std::array<std::vector<TRow>, 2>> alike; // by their names
    // A single name such as "Anna" is too common to pair people by. Rows that are gone are kept
    // only under a name that somebody who has come bears, as no other can lead to a pair.
    for (const TRow &row : come)
      if (const std::vector<std::string> names = TellingNames(ValuesIn(row, Now)); names.size() > 1)
        alike[InOneWord(names)][Now].push_back(row);
    for (const TRow &row : gone)
      if (const auto known = alike.find(InOneWord(TellingNames(ValuesIn(row, Before)))); known != alike.end())
        known->second[Before].push_back(row);
    TPeople perhaps;
    // Each former row is paired with each new one, at most two by two, so four pairs. A larger
    // group is dropped as a whole, because nothing tells which of them belong together.
    const auto take = [&](const std::array<std::vector<TRow>, 2> &rows) {
      if (rows[Before].size() <= MostAlike && rows[Now].size() <= MostAlike)
        for (const TRow &former : rows[Before])
          for (const TRow &row : rows[Now]) perhaps.push_back({former, row});
    };
    for (const auto &[names, rows] : alike) take(rows);
    // `perhaps` has three stretches, and the index alone tells later why a pair is in it: the same
    // names up to here, the same names and postal code up to `ofNeighbours`, then the same first
    // name with a telephone or birthday. Whoever adds another search must keep them apart.
    const size_t ofSameNames = perhaps.size();
    const auto zip = std::ranges::find(
        all_, ContentKind::Zip, [&](const TColumn &column) { return before.GetFieldContent(column.Fields[Before]); });
    // Names borne by too many people get a second chance within one postal code. Six called "Ana
    // García" exceed the limit together, but the only one in her town can still be paired with the
    // only one there now.
    for (const auto &[names, rows] : alike)
      if (zip != all_.end()) TakeNeighbours(*zip, rows, take);
    const size_t ofNeighbours = perhaps.size();
    for (const TColumn &column : all_)
      TakeRenamed(
          column, &TNameParts::First, [](std::string_view value) { return IsOfOne(value, OfRenamed); }, gone, come,
          take);
    // Has to wait until `perhaps` is complete, since only values that its pairs share are counted.
    const TCounts common = CountCommon(before, perhaps);
    constexpr size_t few = 4; // of so many one may live in the same town; more are called "Mrs"
    const auto isFew = [&](size_t people) { return people * few <= size_t(before.GetCount()); };
    // Only for pairs of the second stretch. They have the same postal code and it isn't empty, so
    // CountCommon has an entry for it and `known` needs no check. In a list of 1000 up to 250
    // people may live there.
    const auto areNeighbours = [&](const std::array<TRow, 2> &rows) { // unless all live there
      const auto known = common[size_t(zip - all_.begin())].find(Compared(rows[Before].GetField(zip->Fields[Before])));
      return isFew(known->second);
    };
    // One value in common is enough if it is rare. A birthday, or anything with four digits, may
    // belong to five people at most, other values to a quarter of the list. For who has only the
    // first name in common, nothing counts but a birthday or six digits.
    const auto isSame = [&](const std::array<TRow, 2> &rows, bool isRenamed) {
      for (size_t i = 0; i < all_.size(); ++i)
        if (const std::string value = ValueOf(rows[Before], all_[i], Before); value == ValueOf(rows[Now], all_[i], Now))
          if (const auto known = common[i].find(value);
              known != common[i].end() && (!isRenamed || all_[i].IsBirthday || IsOfOne(value, OfRenamed)) &&
              (all_[i].IsBirthday || IsOfOne(value) ? known->second <= MostInHousehold : isFew(known->second)))
            return true;
      return false;
    };
    // In a small list the names alone are enough for those of whom `stays` holds. In a longer one,
    // or without `stays`, this is 0 and each pair needs something more.
    const size_t byName = stays && before.GetCount() <= Few ? ofSameNames : 0;
    TPeople moved;
    std::set<std::pair<int, int>> known; // several columns may say it
    // The pair is entered in `known` last, after the tests. Otherwise one that fails among the
    // same names would be barred from being taken as a neighbour further on.
    for (size_t i = 0; i < perhaps.size(); ++i)
      if (((i < byName && stays(perhaps[i][Before])) ||
           (i >= ofSameNames && i < ofNeighbours ? areNeighbours(perhaps[i])
                                                 : isSame(perhaps[i], i >= ofNeighbours))) &&
          known.emplace(perhaps[i][Before].Id(), perhaps[i][Now].Id()).second)
        moved.push_back(perhaps[i]);
    return moved;
  }

  /// Who is called by a short name keeps the last one, and a birthday, a telephone or a street: "Käthe Berg" is "Katharina Berg".
  /// So do relatives, who have numbers of their own, and whose birthdays alone tell when both stand there.
  TPeople CalledOtherwise(const TDataList &before, const std::vector<TRow> &gone, const std::vector<TRow> &come,
                          const TStays &stays) const {
    std::set<std::pair<int, int>> known;
    TPeople perhaps;
    // Two last names or two shared details bring up the same pair more than once, so each is noted
    // by its row numbers.
    const auto take = [&](const std::array<std::vector<TRow>, 2> &rows) {
      if (rows[Before].size() <= MostAlike && rows[Now].size() <= MostAlike)
        for (const TRow &former : rows[Before])
          for (const TRow &row : rows[Now])
            if (known.emplace(former.Id(), row.Id()).second) perhaps.push_back({former, row});
    };
    for (const TColumn &column : all_) TakeRenamed(column, &TNameParts::Last, IsDetail, gone, come, take);
    if (perhaps.empty()) return perhaps;
    const TCounts common = CountCommon(before, perhaps);
    // A pair stays as soon as one column speaks for it. If `stays` holds for the former row, or
    // the numbers differ, only a birthday can do that: relatives share a street and a telephone.
    std::erase_if(perhaps, [&](const std::array<TRow, 2> &rows) {
      const bool areApart = (stays && stays(rows[Before])) || HaveOtherNumbers(rows[Before], rows[Now]);
      for (size_t i = 0; i < all_.size(); ++i)
        if (const std::string_view value = rows[Before].GetField(all_[i].Fields[Before]);
            IsBirthday(all_[i], value) || (IsDetail(value) && !areApart))
          if (const auto people = common[i].find(ValueOf(rows[Before], all_[i], Before));
              people != common[i].end() && people->second <= MostInHousehold &&
              people->first == ValueOf(rows[Now], all_[i], Now))
            return false;
      return true;
    });
    return perhaps;
  }

private:
  static constexpr int OfRenamed = 6; // digits: a postal code is no telephone
  /// A birthday, a telephone, a number of a customer: "Mrs" isn't.
  static bool IsOfOne(std::string_view value, int digits = 4) {
    return std::ranges::count_if(value, [](char c) { return c >= '0' && c <= '9'; }) >= digits;
  }

  enum TList { Before, Now };
  struct TColumn {
    int Fields[2];
    bool IsName, IsBirthday;
  };

  static bool IsBirthday(const TColumn &column, std::string_view value) {
    return column.IsBirthday && !BirthdayIn(value).empty();
  }
  // Falls back to the written text where a birthday can't be read, so that equal entries still
  // agree. Counting and looking up both go through here; a key made in another way wouldn't be
  // found.
  static std::string ValueOf(const TRow &row, const TColumn &column, TList list) {
    const std::string_view value = row.GetField(column.Fields[list]);
    std::string birthday = column.IsBirthday ? BirthdayIn(value) : "";
    return birthday.empty() ? Compared(value) : birthday;
  }

  /// For each column how many have a value that two of these rows share.
  using TCounts = std::vector<std::unordered_map<std::string, size_t>>;
  // First the values that a pair shares are entered with 0, then one pass over the former list
  // counts them. So the maps stay as small as the pairs allow, and a value that isn't found is one
  // nobody shares. Empty ones aren't entered.
  TCounts CountCommon(const TDataList &before, const TPeople &perhaps) const {
    TCounts common(all_.size());
    for (const auto &[former, row] : perhaps)
      for (size_t i = 0; i < all_.size(); ++i)
        if (std::string value = ValueOf(former, all_[i], Before); !value.empty() && value == ValueOf(row, all_[i], Now))
          common[i].try_emplace(std::move(value));
    for (const TRow row : before.Rows())
      for (size_t i = 0; i < all_.size(); ++i)
        if (!common[i].empty())
          if (const auto known = common[i].find(ValueOf(row, all_[i], Before)); known != common[i].end())
            ++known->second;
    return common;
  }

  /// Of many who are called so, few live in one place.
  template <class TTake>
  static void TakeNeighbours(const TColumn &zip, const std::array<std::vector<TRow>, 2> &namesakes, const TTake &take) {
    // The limit of `take` now holds for each place by itself. Rows without a postal code are left
    // out, or they would all seem to live together.
    if (namesakes[Before].empty()) return;
    std::map<std::string, std::array<std::vector<TRow>, 2>> there;
    for (const TList list : {Now, Before})
      for (const TRow &row : namesakes[list])
        if (std::string place = Compared(row.GetField(zip.Fields[list])); !place.empty())
          there[std::move(place)][list].push_back(row);
    for (const auto &[place, rows] : there) take(rows);
  }

  /// Who have this name and a value here in common.
  template <class TTells, class TTake>
  void TakeRenamed(const TColumn &column, std::string_view TNameParts::*part, const TTells &tells,
                   const std::vector<TRow> &gone, const std::vector<TRow> &come, const TTake &take) const {
    // The key is one word of the name, a tab and the value, so somebody with two first names
    // stands under two keys and may be paired twice. The callers sort that out. New rows are
    // entered first, and former ones only join a key that exists.
    std::unordered_map<std::string, std::array<std::vector<TRow>, 2>> alike;
    const auto eachKey = [&](const TRow &row, TList list, const auto &use) {
      if (const std::string_view value = row.GetField(column.Fields[list]); tells(value) || IsBirthday(column, value))
        for (const std::string &name : NameWords({NameParts(row, names_[list]).*part}))
          use(name + "\t" + ValueOf(row, column, list));
    };
    for (const TRow &row : come) eachKey(row, Now, [&](const std::string &key) { alike[key][Now].push_back(row); });
    for (const TRow &row : gone)
      eachKey(row, Before, [&](const std::string &key) {
        if (const auto known = alike.find(key); known != alike.end()) known->second[Before].push_back(row);
      });
    for (const auto &[key, rows] : alike) take(rows);
  }

  /// By their captions.
  static std::vector<int> NamesOf(const TDataList &list) {
    std::vector<int> fields = list.Fields().OfNames();
    std::erase_if(fields, [&](int field) { return list.GetFieldContent(field) == ContentKind::None; });
    return fields;
  }

  // Pairs the rows of both lists that have the same address, by its digest. At most the first
  // 10,000 of the former list are used, which is enough to judge columns by. If a digest occurs
  // twice there, its first row counts, and an empty one pairs nobody.
  static TPeople Stayed(const TDataList &before, const TDataList &now) {
    constexpr int enough = 10'000;
    const int md5 = before.GetFieldByContent(ContentKind::Md5), md5Now = now.GetFieldByContent(ContentKind::Md5);
    std::unordered_map<std::string_view, TRow> people;
    for (int row = 0; row < std::min(before.GetCount(), enough); ++row)
      people.emplace(before.Get(row).GetField(md5), before.Get(row));
    TPeople stayed;
    for (const TRow row : now.Rows())
      if (const auto known = people.find(row.GetField(md5Now)); known != people.end() && !known->first.empty())
        stayed.push_back({known->second, row});
    return stayed;
  }

  /// Nobody can list what a column of names may be called: "Nombre y apellidos", "Contact". It has words, more different ones
  /// than any other column, and they stay with who keeps his address.
  void FindUnnamed(const TDataList &before, const TColumnPairs &pairs, const TPeople &stayed) {
    std::multimap<int, int, std::greater<>> fields; // by their different values
    for (int field = 0; field < before.GetfieldCount(); ++field)
      if (const int count = before.GetFieldContent(field) == ContentKind::None ? CountTelling(before, field) : 0)
        fields.emplace(count, field);
    // Tries the columns from the most different values down. The check at the top ends the search
    // before the next candidate would overwrite the one that fitted.
    for (const auto &[count, field] : fields) {
      if (!names_[Now].empty()) return;
      names_[Before] = {field};
      FindNames(stayed, Before, Now);
      // Without anybody in both lists there is nothing to test the names by, so the pairing of the
      // columns has to do.
      const auto pair = std::ranges::find(pairs.Pairs(), field, &TColumnPairs::TPair::Target);
      if (stayed.empty() && pair != pairs.Pairs().end() && pair->Source != TColumnPairs::Nothing)
        names_[Now] = {pair->Source};
    }
    // No candidate fitted, and the last one tried must not remain as a column of names.
    if (names_[Now].empty()) names_[Before].clear();
  }

  /// A column with the names that the other list has for whoever has kept his address holds names, whatever it is called.
  void FindNames(const TPeople &stayed, TList known, TList other) {
    if (names_[known].empty() || stayed.empty()) return;
    const int fields = stayed[0][other].Table().GetfieldCount();
    std::vector<size_t> unlike(static_cast<size_t>(fields));
    // A column is out once a tenth of the people disagree: with 500 people, the 50th is too many.
    // Columns that are out aren't split into words any more, which saves most of the work in wide
    // lists.
    const auto mayBe = [&](size_t field) { return unlike[field] * 10 < stayed.size(); };
    std::vector<std::string_view> values;
    for (const auto &rows : stayed) {
      const std::vector<std::string> names = NameWords(ValuesIn(rows[known], known));
      rows[other].GetFields(values);
      for (size_t field = 0; field < unlike.size(); ++field)
        if (mayBe(field)) {
          const std::vector<std::string> words = NameWords({values[field]});
          // Part of the name is enough, as a column of first names has only that. An empty field
          // counts against the column, or one that is nearly empty would pass for names. The
          // search needs both lists of words sorted.
          unlike[field] += words.empty() || !std::ranges::includes(names, words);
        }
    }
    for (int field = 0; field < fields; ++field)
      if (mayBe(static_cast<size_t>(field)) && std::ranges::find(names_[other], field) == names_[other].end())
        names_[other].push_back(field);
  }

  template <class TAre> bool HaveNumbers(const TRow &former, const TRow &row, const TAre &are) const {
    return std::ranges::any_of(numbers_, [&](const TColumn &column) {
      const std::string number = Compared(former.GetField(column.Fields[Before])),
                        other = Compared(row.GetField(column.Fields[Now]));
      return !number.empty() && !other.empty() && are(number, other);
    });
  }

  /// -1 without one, and when there are several.
  static int ColumnOfNumbers(const TDataList &list) {
    // A second column of numbers makes it unclear which one is meant, so none is better than a
    // wrong one.
    int found = -1;
    for (int field = 0; field < list.GetfieldCount(); ++field)
      if (!list.Fields()[field].IsOwn() && NumbersPeople(list.getFieldCaption(field)))
        if (std::exchange(found, field) >= 0) return -1;
    return found;
  }

  /// "N° abonné" is "Member no." for a colleague, unless somebody who stands in both lists has two numbers.
  void PairNumbers(const TDataList &before, const TDataList &now, const TPeople &stayed) {
    const int number = ColumnOfNumbers(before), other = ColumnOfNumbers(now);
    const auto isPaired = [&](const TColumn &column) {
      return column.Fields[Before] == number || column.Fields[Now] == other;
    };
    if (number < 0 || other < 0 || std::ranges::any_of(all_, isPaired)) return;
    // HaveOtherNumbers reads `numbers_`, so the pair has to be there while it is tried. It is
    // taken out again if one person who stayed has two different numbers.
    numbers_.push_back({{number, other}, false, false});
    if (std::ranges::any_of(stayed, [&](const auto &rows) { return HaveOtherNumbers(rows[Before], rows[Now]); }))
      numbers_.pop_back();
  }

  void DropChanging(const TPeople &stayed) {
    constexpr size_t few = 200; // one of so many moves to another town
    std::vector<size_t> changed(columns_.size());
    // A single change is always forgiven, which matters in small lists. Beyond that, more than one
    // in 200 is too many: of 1000 people five may differ, the sixth makes the column a changing
    // one.
    const auto isChanging = [&](size_t i) { return changed[i] > 1 && changed[i] * few > stayed.size(); };
    std::vector<std::string_view> before, now;
    for (const auto &rows : stayed) {
      if (HaveOtherNames(rows[Before], rows[Now]) || HaveOtherFirstNames(rows[Before], rows[Now]))
        continue; // somebody else has the address now
      rows[Before].GetFields(before);
      rows[Now].GetFields(now);
      for (size_t i = 0; i < columns_.size(); ++i) {
        const std::string_view former = before[static_cast<size_t>(columns_[i].Fields[Before])],
                               present = now[static_cast<size_t>(columns_[i].Fields[Now])];
        // Once a column is changing, it isn't compared further. Most values are equal to the
        // letter, so the costlier folding comes last.
        changed[i] += !isChanging(i) && former != present && Compared(former) != Compared(present);
      }
    }
    std::vector<TColumn> lasting;
    // Companies stay even if they change, because they may stand for the name.
    for (size_t i = 0; i < columns_.size(); ++i)
      if (columns_[i].IsName || !isChanging(i)) lasting.push_back(columns_[i]);
    columns_ = std::move(lasting);
  }

  std::vector<std::string_view> ValuesIn(const TRow &row, TList list) const {
    std::vector<std::string_view> names;
    for (const int field : names_[list]) names.push_back(row.GetField(field));
    return names;
  }

  // The same key for both lists: the names in one word, then each of `columns_` after a tab, in
  // the same order. Empty values keep their tab, so that a town can't be taken for a street. Each
  // word of the name counts as filled: "Anna Berg" is enough by itself, "Anna" needs another
  // value.
  std::string Of(const TRow &row, TList list) const {
    const std::vector<std::string> names = TellingNames(ValuesIn(row, list));
    std::string values = InOneWord(names);
    size_t filled = names.size();
    bool isNamed = !names.empty();
    std::vector<std::string_view> fields;
    row.GetFields(fields);
    for (const TColumn &column : columns_) {
      const std::string_view value = fields[static_cast<size_t>(column.Fields[list])];
      AppendCompared(values += '\t', value);
      filled += !value.empty();
      isNamed |= column.IsName && !value.empty();
    }
    return isNamed && filled > 1 ? values : "";
  }

  std::vector<int> names_[2];          // columns of each list
  std::vector<TColumn> columns_, all_; // those that stay the same while somebody keeps his address, and the others, too
  std::vector<TColumn> numbers_;       // of the former, those of people
};

} // namespace

/// Rows whose people the other list doesn't have, or only others at their address.
static std::vector<TRow> NewAtTheirAddress(const TDataList &list, const TDataList &other) {
  // Works in both directions: with the later list first it gives those who have come, with the
  // former one first those who have gone. If an address occurs twice in the other list, its first
  // row is the one compared.
  const int md5 = list.GetFieldByContent(ContentKind::Md5), others = other.GetFieldByContent(ContentKind::Md5);
  std::unordered_map<std::string_view, TRow> there(static_cast<size_t>(other.GetCount()));
  for (const TRow row : other.Rows()) there.emplace(row.GetField(others), row);
  // Spares most rows the costly comparison in IsSuccessorOf. A column that one of the lists lacks
  // counts as the same.
  const auto isSame = [&](const TRow &row, const TRow &former) { // most are, to the letter
    return std::ranges::all_of(std::array{ContentKind::FirstName, ContentKind::LastName}, [&](ContentKind kind) {
      const int field = list.GetFieldByContent(kind), before = other.GetFieldByContent(kind);
      return field < 0 || before < 0 || row.GetField(field) == former.GetField(before);
    });
  };
  return RowsWhere(list.Rows(), [&](const TRow &row) {
    if (row.IsEmptyField(md5)) return false;
    const auto former = there.find(row.GetField(md5));
    return former == there.end() || (!isSame(row, former->second) && IsSuccessorOf(row, former->second));
  });
}

// Takes the evidence from strong to weak, and each step works on what the one before has left.
// Without names in the lists, or without anybody new who has a valid address, there is nothing to
// find.
std::vector<TNamesake> NamesakesIn(const TDataList &before, const TDataList &now, const std::vector<int> &typed,
                                   const TStays &stays) {
  const TSharedValues shared(before, now, typed);
  if (!shared.HaveNames()) return {};
  std::vector<std::pair<TRow, std::string>> come;
  std::unordered_map<std::string, std::vector<TRow>> gone, alike; // of both lists, by their values
  const int address = now.GetFieldByContent(ContentKind::Email);
  for (const TRow row : NewAtTheirAddress(now, before))
    if (std::string values = shared.OfNow(row); !values.empty() && IsEmail(row.GetField(address))) {
      // Must stand before the next line, which moves `values` away.
      alike.try_emplace(values);
      come.emplace_back(row, std::move(values));
    }
  if (come.empty()) return {};
  // Counts everybody in the later list with these values, not only the new ones. Somebody who kept
  // his address is one more namesake and makes the match less certain.
  for (const TRow row : now.Rows())
    if (const auto known = alike.find(shared.OfNow(row)); known != alike.end()) known->second.push_back(row);
  const int md5 = before.GetFieldByContent(ContentKind::Md5), md5Now = now.GetFieldByContent(ContentKind::Md5);
  // A former row counts as gone unless the same person still has the same address. The rows under
  // the key already agree in their values, so comparing the digests is enough.
  for (const TRow row : before.Rows())
    if (const auto known = alike.find(shared.OfBefore(row)); known != alike.end() && !row.IsEmptyField(md5))
      // His address may belong to a successor.
      if (std::ranges::none_of(
              known->second, [&, key = row.GetField(md5)](const TRow &other) { return other.GetField(md5Now) == key; }))
        gone[known->first].push_back(row);
  const int email = before.GetFieldByContent(ContentKind::Email);
  std::vector<TNamesake> found;
  // Different numbers speak against a pair only where `stays` holds for the former row; others may
  // have been given a new one. The last value tells whether a number or a birthday confirms the
  // pair.
  const auto add = [&](const TRow &former, const TRow &person) {
    if (!stays || !stays(former) || !shared.HaveOtherNumbers(former, person))
      found.push_back({std::string(former.GetField(md5)), std::string(former.GetField(email)),
                       std::string(person.GetField(address)),
                       shared.HaveSameNumber(former, person) || HaveSameBirthday(former, person)});
  };
  std::vector<TRow> others;
  std::unordered_set<TRowId> known; // of those who have gone
  // Only who finds no former row at all goes on to the weaker searches. Who finds too many is
  // dropped here, as looser rules couldn't tell them apart either. The former rows are noted in
  // both cases.
  for (const auto &[person, values] : come) {
    const std::vector<TRow> &former = gone[values];
    for (const TRow &row : former) known.insert(row.Id());
    if (former.empty()) others.push_back(person);
    else if (alike[values].size() <= MostAlike && former.size() <= MostAlike)
      for (const TRow &row : former) add(row, person);
  }
  if (others.empty()) return found;
  std::vector<TRow> left = NewAtTheirAddress(before, now);
  std::unordered_set<TRowId> settled;
  // A pair whose birthdays differ isn't reported, but both still count as dealt with, so that
  // CalledOtherwise doesn't pair them with somebody else.
  const auto take = [&](const TSharedValues::TPeople &people) {
    for (const auto &[former, person] : people) {
      known.insert(former.Id());
      settled.insert(person.Id());
      if (!shared.HaveOtherBirthdays(former, person)) add(former, person);
    }
  };
  take(shared.MovedHome(before, left, others, stays));
  std::erase_if(left, [&](const TRow &row) { return known.contains(row.Id()); });
  std::erase_if(others, [&](const TRow &row) { return settled.contains(row.Id()); });
  take(shared.CalledOtherwise(before, left, others, stays));
  return found;
}

// Captions come first. Without any, a column is sought that has mostly two words or more. If there
// is one column that seldom has two words, it is taken for half of the name, and a column of
// single words may be the other half.
std::vector<int> ColumnsOfNames(const TDataList &list) {
  std::vector<int> fields = list.Fields().OfNames();
  const bool isHalf = fields.size() == 1 && !CountTelling(list, fields[0], 2); // first names, and "Family" beside them
  if (const int field = fields.empty() || isHalf ? ColumnOfNames(list, isHalf ? 1 : 2) : -1; field >= 0)
    fields.push_back(field);
  return fields;
}

/// "Lea Berg", "Dr. Ana de la Vega", "Berg, Lea".
static bool LooksLikeName(std::string_view value) {
  constexpr size_t mostWords = 5, longestPart = 3; // "von", "del"
  const std::vector<std::string> words = ParseTokens(value, " \t");
  // A longer word in small letters gives a text away: "Red garden chair" fails at "garden". The
  // cast is needed because a letter beyond ASCII may be a negative char, which std::ispunct
  // doesn't allow.
  return words.size() > 1 && words.size() <= mostWords && std::ranges::all_of(words, [](const std::string &word) {
           return LowerText(word) != word || word.size() <= longestPart || std::ispunct(static_cast<uint8_t>(word[0]));
         });
}

// Marks a column of whole names that no caption reveals. Old marks go first, so that none outlasts
// a change of the list, and nothing is marked where a first or last name has a column of its own.
void NoteNames(TDataList &list) {
  constexpr int enough = 1000;
  for (TFieldDef &field : list.Fields()) field.HasNames = {};
  if (list.GetFieldByContent(ContentKind::FirstName) >= 0 || list.GetFieldByContent(ContentKind::LastName) >= 0) return;
  const int column = ColumnOfNames(list, 2);
  int filled = 0, names = 0;
  for (int row = 0; column >= 0 && row < std::min(list.GetCount(), enough); ++row) {
    const std::string_view value = TrimView(list.Get(row).GetField(column));
    filled += !value.empty();
    names += LooksLikeName(value);
  }
  // Nine of ten filled fields must look like a name; empty ones don't count. `filled` is above 0
  // only if a column was found, so the index is valid.
  if (filled > 0 && names * 10 >= filled * 9) list.Fields()[column].HasNames = {true};
}

/// In the column are names such as "Berg, Lea": most have a first one that the other list knows.
static bool HasWholeNames(const TDataList &list, int column, const TDataList &other, int firstNames) {
  constexpr int enough = 1000, enoughNames = 10'000;
  std::unordered_set<std::string> known;
  // Takes rows spread over the whole list, as the beginning may be sorted: of 25,000 every third
  // is read. The 1 that is added keeps the step from being 0 in short lists.
  for (int row = 0; row < other.GetCount(); row += other.GetCount() / enoughNames + 1)
    for (std::string &word : NameWords({other.Get(row).GetField(firstNames)})) known.insert(std::move(word));
  int filled = 0, whole = 0;
  for (int row = 0; row < list.GetCount(); row += list.GetCount() / enough + 1) {
    const std::string_view name = list.Get(row).GetField(column);
    const std::vector<std::string> words = NameWords({DividedName(name).First});
    filled += !TrimView(name).empty();
    whole += std::ranges::any_of(words, [&](const std::string &word) { return known.contains(word); });
  }
  // More than half of the filled fields are needed, so an empty column gives "no".
  return whole * 2 > filled;
}

static bool AreDivided(const TDataList &list, const std::vector<int> &names) {
  return names.size() == 2 && list.GetFieldContent(names[0]) == ContentKind::FirstName &&
         list.GetFieldContent(names[1]) == ContentKind::LastName;
}

// True only if one list has a single column and the other has first and last names apart,
// whichever of the two it is. Two lists of the same form need no conversion.
bool AreNamesInOtherForm(const TDataList &list, const TDataList &other) {
  const std::vector<int> names = list.Fields().OfNames(), others = other.Fields().OfNames();
  if (names.size() == 1 && AreDivided(other, others)) return HasWholeNames(list, names[0], other, others[0]);
  return others.size() == 1 && AreDivided(list, names) && HasWholeNames(other, others[0], list, names[0]);
}

// Needs at least one column of names, as names[0] is read unchecked; AreNamesInOtherForm makes
// sure of it. Gives back the numbers of the new columns, and the values of the old ones stay as
// they are.
std::vector<int> AddNamesInOtherForm(TDataList &list) {
  const std::vector<int> names = list.Fields().OfNames();
  if (names.size() == 2) {
    const int whole = list.InsertColumn(-1, FieldType::Str, ContentKind::None, "");
    // Trimming removes the blank that is left when one of the two names is missing.
    for (const TRow row : list.Rows())
      row.SetField(whole, TrimView(std::string(row.GetField(names[0])).append(" ").append(row.GetField(names[1]))));
    return {whole};
  }
  // The old column gives up its content, so that a search for first or last names finds the new
  // ones.
  list.Fields()[names[0]].Content = ContentKind::None;
  const int first = list.InsertColumn(-1, FieldType::Str, ContentKind::FirstName, ""),
            last = list.InsertColumn(-1, FieldType::Str, ContentKind::LastName, "");
  for (const TRow row : list.Rows()) {
    // A copy, because the parts are views of the text, and the row is written to while they are in
    // use.
    const std::string name(row.GetField(names[0]));
    const TNameParts parts = DividedName(name);
    row.SetField(first, parts.First);
    row.SetField(last, parts.Last);
  }
  return {first, last};
}

static std::vector<std::string_view> NameValues(const TRow &row) {
  std::vector<std::string_view> names;
  for (const int field : row.Table().Fields().OfNames()) names.push_back(row.GetField(field));
  return names;
}

std::vector<std::string> NamesOfRow(const TRow &row) { return NameWords(NameValues(row)); }

std::vector<std::string> TellingNamesOf(const TRow &row) { return TellingNames(NameValues(row)); }

static TNameForms FormsOfRow(const TRow &row) {
  return NameForms(NameValues(row), NameParts(row, row.Table().Fields().OfNames()));
}

// Needs names on both sides; a row without any is nobody else. The forms are costly to build, so
// they are asked last, when no word agrees.
bool HaveOtherNames(const TRow &one, const TRow &other) {
  const std::vector<std::string> names = NamesOfRow(one), others = NamesOfRow(other);
  return !names.empty() && !others.empty() && !HaveWordInCommon(names, others) &&
         !MayBeOnePerson(FormsOfRow(one), FormsOfRow(other)); // "Jörg Müller" is "Joerg Mueller"
}

static std::vector<std::string> FirstNamesOf(const TRow &row) {
  return NameWords({NameParts(row, row.Table().Fields().OfNames()).First});
}

bool HaveOtherFirstNames(const TRow &one, const TRow &other) {
  const std::vector<std::string> names = FirstNamesOf(one), others = FirstNamesOf(other);
  return !names.empty() && !others.empty() && !MayBeOneName(names, others);
}

// Asks for the same word, while MayShareFirstName leaves it to MayBeOneName whether two different
// ones fit.
bool ShareFirstName(const TRow &one, const TRow &other) {
  return HaveWordInCommon(FirstNamesOf(one), FirstNamesOf(other));
}

bool MayShareFirstName(const TRow &one, const TRow &other) {
  return MayBeOneName(FirstNamesOf(one), FirstNamesOf(other));
}

// Names that contain all of the other's are no sign of somebody else: "Lea Berg" and "Lea Maria
// Berg" may be one person. The same goes for a row without names, as nothing is part of
// everything.
bool MayBeOthers(const TRow &one, const TRow &other) {
  const std::vector<std::string> names = NamesOfRow(one), others = NamesOfRow(other);
  return !std::ranges::includes(names, others) && !std::ranges::includes(others, names) &&
         !MayBeOnePerson(FormsOfRow(one), FormsOfRow(other));
}

// Each row is read by the columns of its own table, so the two may come from different lists.
// Without a readable day on both sides the answer is no.
bool HaveSameBirthday(const TRow &one, const TRow &other) {
  const int born = one.Table().GetFieldByContent(ContentKind::BirthDate),
            otherBorn = other.Table().GetFieldByContent(ContentKind::BirthDate);
  const std::string day = born < 0 || otherBorn < 0 ? "" : BirthdayIn(one.GetField(born));
  return !day.empty() && day == BirthdayIn(other.GetField(otherBorn));
}

bool HaveSameNames(const TRow &one, const TRow &other) {
  return !NamesOfRow(one).empty() && !NamesOfRow(other).empty() && !MayBeOthers(one, other);
}

/// Another customer number, or nothing that is the same. Who marries keeps hers, or at least a birthday or a telephone.
static bool HaveOtherDetails(const TRow &one, const TRow &other) {
  constexpr int fewestDigits = 6; // a postal code is shared by many
  const auto &list = one.Table();
  const std::vector<int> names = list.Fields().OfNames();
  bool haveSame = false, haveOthers = false, haveOtherNumbers = false;
  // Columns are matched by their captions, and only those filled on both sides are compared. If
  // there are none, the details don't count as different.
  for (int field = 0; field < list.GetfieldCount(); ++field) {
    if (list.Fields()[field].IsOwn() || list.GetFieldContent(field) == ContentKind::Email || one.IsEmptyField(field) ||
        std::ranges::find(names, field) != names.end())
      continue;
    const std::string caption = list.getFieldCaption(field);
    const int known = other.Table().Fields().FindByCaption(caption);
    if (known < 0 || other.IsEmptyField(known)) continue;
    const std::string value = Compared(one.GetField(field));
    const bool isSame = value == Compared(other.GetField(known)), isNumber = NumbersPeople(caption);
    // One equal number, or a value with six digits, settles it at once, even if another number
    // differed before.
    if (isSame &&
        (isNumber || std::ranges::count_if(value, [](char c) { return c >= '0' && c <= '9'; }) >= fewestDigits))
      return false;
    haveSame |= isSame;
    haveOthers |= !isSame;
    haveOtherNumbers |= !isSame && isNumber;
  }
  // With the same town but another street the details don't count as different, because something
  // is the same. Another number is enough in spite of that.
  return haveOtherNumbers || (haveOthers && !haveSame);
}

// "Anna Berg" after "Paul Vega" is somebody else by the names alone. "Anna Vega" after "Anna Berg"
// may have married, so her details have to differ as well.
bool IsSuccessorOf(const TRow &present, const TRow &former) {
  return MayBeOthers(present, former) && (!ShareFirstName(present, former) || HaveOtherDetails(present, former));
}

// Takes the mistyped ones out of `people` and returns them; both groups keep their order. An
// address that still stands in the later list is in use and so no typing error.
std::vector<TNamesake> TakeMistyped(std::vector<TNamesake> &people, const TDataList &now) {
  std::map<std::string, bool> isInUse; // by former address
  for (const TNamesake &person : people) isInUse[FoldText(person.Former)] = false;
  if (const int email = now.GetFieldByContent(ContentKind::Email); !people.empty() && email >= 0)
    for (const TRow row : now.Rows())
      if (const auto former = isInUse.find(FoldText(TrimView(row.GetField(email)))); former != isInUse.end())
        former->second = true;
  constexpr int most = 3; // else a company has renamed its domain, and the former one goes on for a while
  std::map<std::pair<std::string, std::string>, int> renamed;
  const auto domains = [](const TNamesake &person) {
    return std::pair(EmailDomain(person.Former), EmailDomain(person.Address));
  };
  // Counts how many people went from one domain to the same other one. Those who kept theirs
  // aren't entered, so the limit below doesn't touch them.
  for (const TNamesake &person : people)
    if (const auto both = domains(person); both.first != both.second) ++renamed[both];
  // True for those who stay in `people`. With four from one domain to another it is taken as
  // renamed and all four stay, however alike the addresses are; three may still be typing errors.
  const auto others = std::stable_partition(people.begin(), people.end(), [&](const TNamesake &person) {
    const auto found = renamed.find(domains(person));
    return isInUse[FoldText(person.Former)] || !IsMistyped(person.Former, person.Address) ||
           (found != renamed.end() && found->second > most);
  });
  std::vector<TNamesake> mistyped(others, people.end());
  people.erase(others, people.end());
  return mistyped;
}
