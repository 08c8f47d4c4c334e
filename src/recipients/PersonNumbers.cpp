/*
 * Gives the people of a table numbers by which they can be recognised when their address has
 * changed. A number is made from a column that seems to number people or, failing that, from a
 * person's own values, and it carries the table and a mark of the column. NumbersOf builds them,
 * KnowNumbers stores them with the person, and FindProven compares new ones with those stored
 * before. The two classes at the end weigh the doubtful cases: they gather counts over many people
 * first, and their answers rest on these counts.
 */
#include "recipients/PersonNumbers.h"
#include "data/DataContents.h"
#include "data/TabFields.h"
#include "recipients/RenewedPeople.h"
#include "recipients/SameValues.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/DateReader.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cctype>
#include <initializer_list>
#include <limits>
#include <unordered_map>
#include <unordered_set>

namespace {

// The masks are uint32_t, and a shift by 32 would be undefined in C++.
constexpr size_t MostColumns = 32; // a bit for each

// Others rules a column out by its name. People spares it the look at the form of its values,
// while Unknown leaves the decision to them.
enum class Numbers { Others, People, Unknown };
/// What a column numbers, by its name: "id", "KdNr", "CustomerNo", "Numéro client". Numbers of phones and towns say nothing of
/// a person.
Numbers WhatIsNumbered(std::string_view column) {
  // Letters and digits are all that is kept, so "Customer #" is compared as "customernr": it
  // contains "cust" and ends with "nr".
  std::string name;
  const std::string written = Replace(Replace(Replace(std::string(column), "°", "r"), "º", "r"), "#", "nr");
  for (const char letter : FoldText(written)) // "N° client", "Customer #"
    if (std::isalnum(static_cast<unsigned char>(letter))) name += letter;
  const auto has = [&](std::initializer_list<std::string_view> words, const auto &is) {
    return std::ranges::any_of(words, is);
  };
  const auto isPart = [&](std::string_view word) { return name.find(word) != name.npos; };
  const auto isAll = [&](std::string_view word) { return name == word; };
  // Has to come before the words for people: "Contact phone no" contains "contact" and ends with
  // "no", but numbers telephones.
  if (TDataContents::FromHeader(name) != ContentKind::None ||
      has({"tel", "fax", "phone", "mobil", "handy", "post", "plz", "zip", "country"}, isPart))
    return Numbers::Others;
  if (has({"id", "uid", "uuid", "guid", "account", "matricule"}, isAll)) return Numbers::People;
  // A word for people isn't enough, one for a number must stand at either end. "no" isn't among
  // the beginnings, because "Nom client" begins with it too; the few names that are meant are
  // listed whole.
  const bool isOfPeople = has({"kunde",       "kd",       "client",  "cust",    "mitglied",   "member",  "membre",
                               "miembro",     "adherent", "socio",   "abonn",   "subscriber", "user",    "benutzer",
                               "utilisateur", "usuario",  "contact", "kontakt", "person",     "account", "konto"},
                              isPart) &&
                          (has({"id", "nr", "no", "nummer", "number", "num", "numero", "key", "code", "codigo", "ref"},
                               [&](std::string_view word) { return name.ends_with(word); }) ||
                           has({"id", "nr", "num", "code", "codigo", "ref"},
                               [&](std::string_view word) { return name.starts_with(word); }) ||
                           has({"noclient", "nocliente", "noadherent", "nomembre", "nosocio"}, isAll));
  return isOfPeople ? Numbers::People : Numbers::Unknown;
}

/// Neither a name nor a date or an amount.
bool LooksLikeNumber(std::string_view value) {
  // "A-1027" passes, "Anne" has no digit, and "12.50" has a sign that isn't allowed. Empty values
  // pass, since not everybody needs a number. "2026-12-24" passes as well, which is why AreDates
  // is asked separately.
  const auto isDigit = [](unsigned char letter) { return std::isdigit(letter); };
  const auto isOther = [](unsigned char letter) { return !std::isalnum(letter) && letter != '-' && letter != '_'; };
  return value.empty() || (std::ranges::any_of(value, isDigit) && std::ranges::none_of(value, isOther));
}

/// "1045.50", "1.045,50"
bool IsAmount(std::string_view value) {
  constexpr size_t cents = 2;
  const size_t point = value.find_last_of(".,");
  if (point == value.npos || value.size() - point - 1 > cents) return false;
  // The same sign twice makes no amount, so "01.02.03" is none, while "1.045,50" has a point
  // before its comma. "1.045" has three digits behind the point and is none either.
  return std::ranges::all_of(value.substr(0, point), [&](unsigned char letter) {
    return std::isdigit(letter) || (letter != value[point] && (letter == '.' || letter == ','));
  });
}

std::string_view TraitAt(std::string_view traits, size_t place) {
  // Traits stand one after the other in equal widths. A place past the end reads as None, so
  // strings of different lengths can be compared.
  return place < traits.size() / TTraits::Letters ? traits.substr(place * TTraits::Letters, TTraits::Letters)
                                                  : TTraits::None;
}

/// Leaves out those that stand with several people. False when fewer than these are left, which shows soon.
bool DropShared(std::vector<std::string_view> &numbers, const std::vector<std::string_view> &keys, size_t fewest) {
  constexpr size_t shared = std::numeric_limits<size_t>::max();
  std::unordered_map<std::string_view, size_t> first;
  size_t left = numbers.size(); // at most
  for (size_t i = 0; i < numbers.size() && left >= fewest; ++i) {
    // Holds the row where a number stood first, or `shared` once a second person has it. Rows with
    // the same key are one person and don't count as sharing.
    size_t &known = first.emplace(numbers[i], numbers[i].empty() ? shared : i).first->second;
    if (known != shared && keys[known] == keys[i]) continue;
    known = shared;
    // The first row of a shared number isn't subtracted here. With A, A, B and an empty value for
    // four people, `left` ends at 2 although only B remains; the count at the end of the method
    // finds that.
    --left;
  }
  if (left < fewest) return false;
  for (std::string_view &number : numbers)
    if (first[number] == shared) number = "";
  return static_cast<size_t>(std::ranges::count(numbers, "")) + fewest <= numbers.size();
}

std::string Digest(const std::string &text) { return lowercaseStringToMd5(text).substr(0, 13); }

/// Others may have their form: "2026-12-24".
bool AreDates(const std::vector<std::string_view> &values) {
  // A value without a dash speaks against dates even if it could be read as one, and a single such
  // value is enough to keep the column.
  return std::ranges::all_of(values, [](std::string_view value) {
    return value.empty() || (value.find('-') != value.npos && TDateReader().Read(value));
  });
}

/// And the words of those that have several.
std::vector<std::string_view> WithWords(std::vector<std::string_view> values) {
  // The count is taken beforehand, as the vector grows in the loop and the added words needn't be
  // split again.
  for (size_t i = 0, count = values.size(); i < count; ++i)
    if (const auto words = WordsOf(values[i]); words.size() > 1)
      values.insert(values.end(), words.begin(), words.end());
  return values;
}

/// "Anne Martin" is also known where each of her names has a column.
bool IsKnown(std::string_view value, std::string_view traits) {
  if (CountCommonTraits(TTraits(value).Text(), traits)) return true;
  TTraits all;
  // All words must be known and there must be several: of "Anne Martin" a known "Anne" alone is
  // one of two and proves nothing.
  for (const std::string_view word : WordsOf(value)) all.Add(word);
  const int count = all.Count();
  return count > 1 && CountCommonTraits(all.Text(), traits) == count;
}

/// The numbers of a table by the columns in which they have stood, whatever the names of these.
class TKnownColumns {
public:
  TKnownColumns(const TRenewedPeople &before, size_t table, const std::vector<std::string_view> &keys)
      : before_(before), keys_(keys), here_(keys.size()) {
    std::unordered_map<std::string_view, uint32_t> people; // a bit for each column in which they have one
    for (const auto &[number, person] : before.Numbers()) {
      // Numbers made from values have no column, and the characters read below would be taken for
      // one.
      if (!number.starts_with(TRenewedPeople::NumberIn(table, "")) || TRenewedPeople::IsOfValues(number)) continue;
      const std::string_view column = std::string_view(number).substr(1, TTraits::Letters);
      // The column's mark follows the one character of the table. The views point into the numbers
      // of `before`, which therefore has to outlive this object unchanged. Columns beyond the
      // limit get no bit and are never compared.
      size_t place = static_cast<size_t>(std::ranges::find(columns_, column) - columns_.begin());
      if (place == columns_.size() && place < MostColumns) columns_.push_back(column);
      if (place < MostColumns) people[person.Key] |= 1u << place;
    }
    for (size_t i = 0; i < keys.size(); ++i)
      if (const auto known = people.find(keys[i]); known != people.end()) here_[i] = known->second;
  }

  /// Gives the numbers the form that they have had there: in the column that has the same beside the same addresses, and has
  /// most of them. How many people are known by them; 0 when there is no such column.
  int Find(TNumbers &numbers) const {
    int mostKnown = 0;
    TNumbers found;
    for (size_t column = 0; column < columns_.size(); ++column) {
      if (!IsSame(numbers, column)) continue;
      // Works on a copy, because Rename overwrites the mark in place and `numbers` must stay as
      // they are when no column is proven.
      TNumbers renamed = numbers;
      int known = 0;
      for (std::string &number : renamed)
        if (IsNumber(number)) known += before_.Find(Rename(number, column)) != nullptr;
      if (known <= mostKnown) continue;
      mostKnown = known;
      found = std::move(renamed);
    }
    if (mostKnown) numbers = std::move(found);
    return mostKnown;
  }

private:
  static bool IsNumber(const std::string &number) { return !number.empty() && !TRenewedPeople::IsOfValues(number); }
  // Exchanges the mark of the column and leaves the table before it and the digest behind it, so
  // that a renamed column can still lead to the old numbers.
  std::string &Rename(std::string &number, size_t column) const {
    return number.replace(1, TTraits::Letters, columns_[column]);
  }

  bool IsSame(const TNumbers &numbers, size_t column) const {
    constexpr size_t fewest = 3, most = 100; // of so many people one may have the number of another one
    constexpr size_t few = 3; // for each newcomer at an address that somebody had before, or who shares one
    // NumberColumnsOf gives columns that are named after people the mark of an empty text, which
    // is recognised here.
    const bool numbersPeople = columns_[column] == TTraits("").Text(); // as its name says
    const size_t least = numbersPeople ? few : most;
    size_t stayed = 0, same = 0, unknown = 0;
    std::string number;
    // Stops early: `stayed` can't exceed the number of rows, so with more contradictions than this
    // the last condition can't be met any more.
    for (size_t i = 0; i < numbers.size() && (stayed - same) * least <= numbers.size(); ++i) {
      // Only rows whose address had a number in this column before can confirm or contradict it.
      if (!(here_[i] >> column & 1) || !IsNumber(numbers[i])) continue;
      const TRenewedPeople::TKnown *const person = before_.Find(Rename(number = numbers[i], column));
      if (!person) ++unknown;
      else ++stayed, same += person->Key == keys_[i];
    }
    // In a column named after people, 9 of 12 may stay the same, as 3 * 3 <= 12, with up to 3
    // unknown numbers beside them. In any other column a single contradiction needs at least 100
    // known numbers to be forgiven.
    return same >= fewest && (stayed - same) * least <= stayed && unknown * least <= same;
  }

  const TRenewedPeople &before_;
  const std::vector<std::string_view> &keys_;
  std::vector<std::string_view> columns_;
  std::vector<uint32_t> here_; // of each row
};

/// One column after the other: a wide list would take minutes if each were looked for from the beginning of its rows.
class TColumnByColumn {
public:
  explicit TColumnByColumn(const std::vector<TRow> &rows) : rows_(rows), rests_(rows.size()) { Begin(); }
  std::vector<std::string_view> Read(int field) {
    // Going back means starting anew from the beginning of the lines, so ascending fields are the
    // cheap order.
    if (field < at_) Begin();
    std::vector<std::string_view> values;
    values.reserve(rests_.size());
    for (std::string_view &rest : rests_) {
      const std::string_view value = FieldOfLine(rest, field - at_);
      // The rest begins with the value just read and not behind it, so the same field can be read
      // again with a distance of 0.
      rest = value.data() ? std::string_view(value.data(), rest.data() + rest.size()) : std::string_view();
      values.push_back(value);
    }
    at_ = field;
    return values;
  }

private:
  void Begin() {
    at_ = 0;
    std::ranges::transform(rows_, rests_.begin(), &TRow::TabLine);
  }
  const std::vector<TRow> &rows_;
  std::vector<std::string_view> rests_; // from this field on
  int at_ = 0;
};

/// Whoever has none yet.
void NumberByValues(TNumbers &numbers, size_t table, const TFilledColumns &filling, const TRowsOfTable &people) {
  constexpr size_t mostNamesakes = 9;
  std::unordered_map<std::string, std::vector<std::string_view>> namesakes; // their keys, by their values
  std::vector<size_t> unnumbered;
  for (size_t i = 0; i < numbers.size(); ++i) {
    const TRow &row = people.Rows[i];
    if (!numbers[i].empty()) continue;
    const TTraits traits = people.AreAnswer ? filling.TraitsOfAnswer(row) : filling.TraitsOfRow(row);
    // One value or a single name would fit too many people; these stay without a number.
    if (traits.Count() < 2 &&
        NameWords(people.AreAnswer ? filling.NamesOfAnswer(row) : filling.NamesOfRow(row)).size() < 2)
      continue;
    // For now this is the bare digest, by which people with equal values are gathered; the second
    // loop turns it into the number.
    numbers[i] = Digest(people.AreAnswer ? filling.KeyOfAnswer(row) : filling.KeyOfRow(row));
    unnumbered.push_back(i);
    std::vector<std::string_view> &keys = namesakes[numbers[i]];
    // One key more than allowed is kept, which is enough to tell the second loop that there are
    // too many.
    if (keys.size() <= mostNamesakes && std::ranges::find(keys, people.Keys[i]) == keys.end())
      keys.push_back(people.Keys[i]);
  }
  for (const size_t i : unnumbered) {
    const std::vector<std::string_view> &keys = namesakes[numbers[i]];
    const auto place = std::ranges::find(keys, people.Keys[i]) - keys.begin();
    // The place among namesakes tells them apart and fits one digit, as at most 9 are numbered.
    // With a tenth all of them lose their number. Rows with the same key share a place.
    numbers[i] = keys.size() > mostNamesakes
                     ? ""
                     : TRenewedPeople::NumberIn(table, "~" + numbers[i] + static_cast<char>('0' + place));
  }
}

} // namespace

bool IsDetail(std::string_view value) {
  constexpr int fewestDigits = 6;
  constexpr size_t shortestStreet = 3;
  const auto digits = std::ranges::count_if(value, [](unsigned char letter) { return std::isdigit(letter); });
  // "0612345678" is a detail, and "1045.50" has six digits too but is an amount. With fewer digits
  // it takes several words, as in "12 rue Haute"; "12 B" has no word of three letters.
  if (digits >= fewestDigits) return !IsAmount(value);
  return digits > 0 && value.find(' ') != value.npos &&
         std::ranges::any_of(WordsOf(value), [](std::string_view word) { return word.size() >= shortestStreet; });
}

bool NumbersPeople(std::string_view column) { return WhatIsNumbered(column) == Numbers::People; }

std::vector<TNumbers> NumberColumnsOf(const TAutoUpdateListInfos &infos, size_t table, const TFilledColumns &filling,
                                      const TRowsOfTable &people) {
  const size_t count = people.Rows.size();
  // The first element belongs to the table's first column and stays empty if that numbers nobody,
  // so callers may rely on it being there.
  std::vector<TNumbers> found{TNumbers(count)};
  TColumnByColumn columns(people.Rows);
  for (size_t column = 0; column < infos.Mapping.size(); ++column) {
    const int source = static_cast<int>(column), target = filling.FieldOf(source);
    const std::string &name = infos.Mapping[column].Source;
    const Numbers what = WhatIsNumbered(name);
    // When the limit is reached, columns of unknown meaning are passed over, but one named after
    // people may still come and replace them all.
    if (target == TFilledColumns::None || source == filling.Address() || what == Numbers::Others ||
        (what == Numbers::Unknown && found.size() == MostColumns))
      continue;
    // An answer has the columns of the source, whereas rows of the list have them where the
    // filling puts them.
    std::vector<std::string_view> values = columns.Read(people.AreAnswer ? source : target);
    std::ranges::transform(values, values.begin(), PlainNumber);
    if (what == Numbers::Unknown && (!std::ranges::all_of(values, LooksLikeNumber) || AreDates(values))) continue;
    const bool isSure = what == Numbers::People || column == 0;
    const size_t filled = count - static_cast<size_t>(std::ranges::count(values, "")), half = count / 2 + 1;
    // More than half of the rows must keep a number of their own. A column that is neither first
    // nor named after people also needs nine tenths of its filled values: of 100 rows with 80
    // filled that is 72 instead of 51.
    if (!DropShared(values, people.Keys, isSure ? half : std::max(half, filled - filled / 10))) continue;
    TNumbers numbers(count);
    // Without the name in it, the number stays the same when such a column is renamed, say from
    // "KdNr" to "Customer #".
    const TTraits kind(what == Numbers::People ? "" : name);
    for (size_t i = 0; i < count; ++i)
      if (!values[i].empty())
        numbers[i] = TRenewedPeople::NumberIn(table, kind.Text() + Digest(std::string(values[i])));
    // Such a column settles the matter, and the candidates found before it are dropped.
    if (what == Numbers::People) return {std::move(numbers)};
    if (column == 0) found[0] = std::move(numbers);
    else found.push_back(std::move(numbers));
  }
  return found;
}

std::vector<TNumbers> NumbersOf(const TAutoUpdateListInfos &infos, size_t table, const TFilledColumns &filling,
                                const TRowsOfTable &people) {
  std::vector<TNumbers> numbers = NumberColumnsOf(infos, table, filling, people);
  // Those made from values fill the gaps of the first element; the other columns keep theirs.
  NumberByValues(numbers[0], table, filling, people);
  return numbers;
}

void KnowNumbers(TRenewedPeople &known, const std::vector<TNumbers> &numbers, const TFilledColumns &filling,
                 const TRowsOfTable &people) {
  for (size_t i = 0; i < people.Rows.size(); ++i) {
    TRenewedPeople::TKnown person;
    for (const TNumbers &each : numbers) {
      if (each[i].empty()) continue;
      // Built once for a row and only if it has a number; all its numbers then lead to the same
      // key and traits.
      if (person.Key.empty()) person = {std::string(people.Keys[i]), filling.KnownOfRow(people.Rows[i]).Text()};
      known.SetNumber(each[i], person);
    }
  }
}

const TNumbers *FindProven(std::vector<TNumbers> &numbers, size_t table, const TRowsOfTable &people,
                           const TRenewedPeople &before) {
  const TKnownColumns columns(before, table, people.Keys);
  const TNumbers *proven = nullptr;
  int mostKnown = 0;
  for (TNumbers &each : numbers) {
    const int known = columns.Find(each);
    // Once the first column is proven no other replaces it, even if it knows more people. The
    // result points into `numbers` and is null when no column is proven.
    if (known <= mostKnown || proven == &numbers[0]) continue;
    mostKnown = known;
    proven = &each;
  }
  return proven;
}

void TTellingValues::Add(const TFilledColumns &filled, const TRow &answer) {
  ++people_;
  // Whole values and their words are both counted, so a frequent first name is noticed within full
  // names. Short numbers are left out, while telephones and streets count.
  for (const std::string_view value : WithWords(filled.ValuesOfAnswer(answer)))
    if (!LooksLikeNumber(value) || IsDetail(value)) ++counts_[TTraits(value).Text()];
}

bool TTellingValues::IsCommon(std::string_view value) const {
  const auto known = counts_.find(TTraits(value).Text());
  // Up to 149 people the limit is 2, so a value is common from the third time on; with 500 people
  // it is 10.
  return known != counts_.end() && known->second > std::max(2, people_ / 50);
}

bool TTellingValues::ShareDetail(const TFilledColumns &filled, const TRow &answer, std::string_view number,
                                 std::string_view traits) const {
  return std::ranges::any_of(filled.ValuesOfAnswer(answer), [&](std::string_view value) {
    // A detail from which the number itself was made is no further evidence, hence the comparison
    // with its digest.
    return IsDetail(value) && !IsTitle(value) && CountCommonTraits(TTraits(value).Text(), traits) > 0 &&
           !IsCommon(value) && !number.ends_with(Digest(std::string(PlainNumber(value))));
  });
}

TTellingValues::Answer TTellingValues::AreSame(const TFilledColumns &filled, const TRow &answer,
                                               std::string_view number, std::string_view traits) const {
  const std::vector<std::string_view> names = filled.NamesOfAnswer(answer);
  const auto isKnown = [&](std::string_view value) { return IsKnown(value, traits); };
  if (std::ranges::any_of(names, isKnown)) return Answer::Yes;
  // Several names are telling by themselves, and then only they are compared; otherwise all values
  // of the answer are.
  bool areTelling = names.size() > 1;
  for (const std::string_view value : WithWords(areTelling ? names : filled.ValuesOfAnswer(answer))) {
    if (LooksLikeNumber(value) || IsTitle(value) || IsCommon(value)) continue;
    if (isKnown(value)) return Answer::Yes;
    areTelling = true;
  }
  // Something telling was there and none of it is known, which means somebody else, unless a rare
  // telephone or street agrees.
  if (areTelling) return ShareDetail(filled, answer, number, traits) ? Answer::Perhaps : Answer::No;
  const TTraits all = filled.TraitsOfAnswer(answer);
  return CountCommonTraits(all.Text(), traits) == all.Count() ? Answer::Yes : Answer::Perhaps;
}

void TLastingColumns::AddChanged(const TRow &row, const TRow &answer) {
  const std::string before = filled_.TraitsOfRow(row).Text(), now = filled_.TraitsOfAnswer(answer).Text();
  const auto isOther = [&](size_t i) { return TraitAt(before, i) != TraitAt(now, i); };
  const std::vector<bool> areNames = filled_.AreNames();
  bool hasNames = false, hasSameName = false;
  for (size_t i = 0; i < areNames.size(); ++i)
    if (areNames[i]) {
      hasNames = true;
      hasSameName |= !isOther(i);
    }
  // If no name column is the same, the differences say nothing about how often people change a
  // value, and they would spoil the counts.
  if (hasNames && !hasSameName) return; // somebody else has the address now
  ++people_;
  for (size_t i = 0; i < changes_.size(); ++i) changes_[i] += isOther(i);
}

void TLastingColumns::AddNewcomer(const TRow &answer) {
  const std::vector<std::string_view> values = filled_.ValuesOfAnswer(answer);
  const auto isLetter = [](unsigned char letter) { return std::isalpha(letter) || letter >= 0x80; };
  // One more than `people_` is above the limit in TraitsIn even where `few` is 1. AddChanged
  // raises `people_`, so it has to be done before this. Bytes from 0x80 on count as letters, for
  // the sake of accented ones.
  for (size_t i = 0; i < values.size(); ++i)
    if (!LooksLikeNumber(values[i]) && std::ranges::none_of(values[i], isLetter)) changes_[i] = people_ + 1;
}

void TLastingColumns::AddKept(const TRow &answer, std::string_view kept) {
  const std::string now = filled_.TraitsOfAnswer(answer).Text();
  const size_t places = kept.size() / TTraits::Letters;
  for (size_t column = 0; column < same_.size(); ++column) {
    const std::string_view trait = TraitAt(now, column);
    // Empty values would agree with each other and make unrelated columns look the same.
    if (trait == TTraits::None) continue;
    same_[column].resize(std::max(same_[column].size(), places));
    for (size_t place = 0; place < places; ++place) same_[column][place] += TraitAt(kept, place) == trait;
  }
}

void TLastingColumns::FindPlaces() {
  places_.clear();
  for (const std::vector<int> &same : same_) {
    const size_t column = places_.size();
    const auto most = std::ranges::max_element(same);
    // Without any comparison, or when its own place is among the best, a column stays where it is:
    // counts of 0, 7, 7 give column 2 its own place and column 0 place 1. If nothing agreed it
    // gets None.
    const bool isThere = most == same.end() || (column < same.size() && same[column] == *most && *most > 0);
    places_.push_back(isThere ? column : *most ? static_cast<size_t>(most - same.begin()) : None);
  }
}

bool TLastingColumns::HaveNames() const {
  const std::vector<bool> areNames = filled_.AreNames();
  for (size_t i = 0; i < areNames.size(); ++i)
    if (areNames[i] && places_[i] == None) return false;
  return true;
}

std::string TLastingColumns::TraitsInKept(std::string_view kept, std::string_view name) const {
  std::string traits;
  // Puts the kept traits into today's order of columns, by which TraitsIn reads them. FindPlaces
  // must have run before.
  for (size_t column = 0; column < changes_.size(); ++column) traits += TraitAt(kept, places_[column]);
  return TraitsIn(traits, name);
}

std::string TLastingColumns::TraitsIn(std::string_view traits, std::string_view name) const {
  const std::vector<bool> areNames = filled_.AreNames();
  const bool hasNames = !name.empty() || std::ranges::find(areNames, true) != areNames.end();
  // With names, a column lasts if at most one in 200 changed it: 5 of 1000 do, 6 don't. The wide
  // type keeps the product from overflowing.
  const int64_t few = hasNames ? 200 : 1; // one of so many moves to another town; else any column may be the name
  std::string lasting(name), all(name);
  for (size_t i = 0; i < changes_.size(); ++i) {
    // A given `name` already stands in front, so the name columns aren't added a second time.
    if (places_[i] == None || (areNames[i] && !name.empty())) continue;
    all += TraitAt(traits, i);
    if (areNames[i] || changes_[i] * few <= people_) lasting += TraitAt(traits, i);
  }
  // A single lasting trait would fit too many people, so then the changeable ones are taken as
  // well.
  return lasting.size() < 2 * TTraits::Letters ? all : lasting;
}
