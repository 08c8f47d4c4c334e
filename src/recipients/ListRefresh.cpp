#include "recipients/ListRefresh.h"
#include "base/Errors.h"
#include "campaign/RowAddress.h"
#include "recipients/RenewedPeople.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cctype>
#include <functional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace {

constexpr int None = -1;

/// The columns of a list, and for each of them the one of the request that fills it.
class TFilling {
public:
  TFilling(const TAutoUpdateListInfos &infos, const TDataList &list)
      : email_(list.GetFieldByContent(ContentKind::Email)), sources_(static_cast<size_t>(list.GetfieldCount()), None) {
    for (size_t column = 0; column < infos.Mapping.size(); ++column)
      for (const std::string &target : infos.Mapping[column].Targets)
        if (const int field = list.Fields().FindByCaption(target); field >= 0 && !list.Fields()[field].IsOwn())
          sources_[static_cast<size_t>(field)] = static_cast<int>(column);
  }
  /// The first that this column of the request fills.
  int FieldOf(int column) const {
    const auto field = std::ranges::find(sources_, column);
    return field == sources_.end() ? None : static_cast<int>(field - sources_.begin());
  }
  int operator[](int field) const { return sources_[static_cast<size_t>(field)]; }
  int Address() const { return email_ < 0 ? None : (*this)[email_]; }

  /// How many columns have the value that the answer has for them; the address isn't compared.
  int CountEqual(const TRow &row, const TRow &answer) const {
    int count = 0;
    for (int field = 0; field < Count(); ++field)
      count += IsValue(field) && row.GetField(field) == answer.GetField((*this)[field]);
    return count;
  }
  int CountValues() const {
    int count = 0;
    for (int field = 0; field < Count(); ++field) count += IsValue(field);
    return count;
  }
  /// Who has no address is known by all that his table says.
  std::string KeyOfRow(const TRow &row) const { return KeyOf(row, false); }
  std::string KeyOfAnswer(const TRow &answer) const { return KeyOf(answer, true); }

private:
  int Count() const { return static_cast<int>(sources_.size()); }
  bool IsValue(int field) const { return field != email_ && (*this)[field] != None; }
  std::string KeyOf(const TRow &row, bool isAnswer) const {
    std::string values;
    for (int field = 0; field < Count(); ++field)
      if (IsValue(field)) values.append(row.GetField(isAnswer ? (*this)[field] : field)) += '\t';
    return "~" + lowercaseStringToMd5(values);
  }

  int email_;
  std::vector<int> sources_;
};

/// A column that numbers people, by its name: "id", "kunden_id", "CustomerNo", "Numéro client". Numbers of houses, phones and
/// towns say nothing of a person.
bool NumbersPeople(std::string_view column) {
  std::string name;
  for (const char letter : FoldText(column))
    if (std::isalnum(static_cast<unsigned char>(letter))) name += letter;
  const auto has = [&](std::initializer_list<std::string_view> words, const auto &is) {
    return std::ranges::any_of(words, is);
  };
  const auto isPart = [&](std::string_view word) { return name.find(word) != name.npos; };
  if (has({"tel", "fax", "phone", "mobil", "handy", "post", "plz", "zip"}, isPart)) return false;
  if (has({"id", "uid", "uuid", "guid"}, [&](std::string_view word) { return name == word; })) return true;
  return has({"kunde", "client", "customer", "mitglied", "member", "membre", "miembro", "adherent", "socio", "abonn",
              "subscriber", "user", "benutzer", "utilisateur", "usuario", "contact", "kontakt", "person"},
             isPart) &&
         (has({"id", "nr", "no", "nummer", "number", "num", "numero"},
              [&](std::string_view word) { return name.ends_with(word); }) ||
          has({"id", "nr", "num"}, [&](std::string_view word) { return name.starts_with(word); }));
}

/// What each person has in the column that numbers them, as TRenewedPeople keeps it. Empty without such a column, and when two
/// have the same there.
struct TNumbers {
  int Column = None; // of the request
  std::vector<std::string> Digests = {};
};

/// Of the people from `first` on. `fieldOf` tells where a column of the request stands.
template <class TFieldOf>
TNumbers NumbersOf(const TAutoUpdateListInfos &infos, const TDataList &people, int first, const TFieldOf &fieldOf) {
  for (size_t column = 0; column < infos.Mapping.size(); ++column) {
    const std::string &name = infos.Mapping[column].Source;
    const int field = NumbersPeople(name) ? fieldOf(static_cast<int>(column)) : None;
    if (field == None) continue;
    TNumbers numbers{.Column = static_cast<int>(column)};
    for (int row = first; row < people.GetCount() && !people.Get(row).IsEmptyField(field); ++row)
      numbers.Digests.push_back(lowercaseStringToMd5(name + '\t' + std::string(people.Get(row).GetField(field))));
    const std::unordered_set<std::string_view> known(numbers.Digests.begin(), numbers.Digests.end());
    if (std::ssize(known) == people.GetCount() - first) return numbers;
  }
  return {};
}

class TListRefresh {
public:
  TListRefresh(const TDataList &old, std::span<const TFetchedTable> tables, std::string_view renewed)
      : old_(old), tables_(tables), before_(renewed), email_(old.GetFieldByContent(ContentKind::Email)),
        md5_(old.GetFieldByContent(ContentKind::Md5)), isMet_(static_cast<size_t>(old.GetCount())),
        next_(static_cast<size_t>(old.GetCount()), None) {
    for (const TFetchedTable &table : tables) {
      if (!table.People.GetCount()) throw ETovarelle(LocFormat("qsSQLNobodyThere", table.Infos.Table));
      fillings_.emplace_back(table.Infos, old);
      if (fillings_.back().Address() == None) throw ETovarelle(Loc("qsSQLNoAddresses"));
      completes_ |= table.Infos.Completion;
    }
    if (tables.size() == 1)
      numbers_ = NumbersOf(tables[0].Infos, tables[0].People, 0, [](int column) { return column; });
    for (int row = old.GetCount() - 1; row >= 0; --row) {
      const auto [first, isNew] = rows_.emplace(KeyOf(row), row);
      if (!isNew) next_[static_cast<size_t>(row)] = std::exchange(first->second, row);
    }
  }

  TDataList Run(std::string &renewed, TReachedPeople &reached, std::vector<TMovedPerson> &moved) {
    for (size_t table = 0; table < tables_.size(); ++table)
      for (int row = 0; row < tables_[table].People.GetCount(); ++row) Take(table, row);
    FindMoved();
    for (TNamed &person : named_) // values have changed there: it is one of those that the others have left
      if (person.Old == None) person.Old = FindRow(person, false);
    TDataList list = old_;
    list.Clear();
    list.SetSplit('\t');
    TRenewedPeople now;
    CountTwins();
    for (const TNamed &person : named_) {
      const bool isInList = rows_.contains(person.Before);
      const bool wasInList = before_.IsKnown() ? before_.WasInList(person.Before, isInList) : completes_ && isInList;
      std::string key = person.Key;
      if (person.Address.empty() || !(before_.WasDeleted(person.Before, isInList) || WasDeletedTwin(person))) {
        const TRow row = Add(person, list, reached);
        if (!row.IsEmptyField(md5_)) key = row.GetField(md5_);
        NoteMoved(person, moved);
      }
      now.Add(key, wasInList, person.Table);
      if (!numbers_.Digests.empty()) now.SetNumber(NumberOf(person), key);
    }
    for (int row = 0; row < old_.GetCount(); ++row)
      if (!isMet_[static_cast<size_t>(row)] && Stays(row)) list.AddLine(old_.Get(row).TabLine());
    renewed = now.Text();
    return list;
  }

private:
  struct TNamed {
    size_t Table;
    int Row, Old = None; // in its table, and in the list as it was
    std::string Address = {}, Key = {};
    std::string Before = {}; // the key by which he was known: another one when he has moved
  };

  std::string KeyOf(int row) const {
    const TRow person = old_.Get(row);
    if (!person.IsEmptyField(md5_)) return std::string(person.GetField(md5_));
    for (const TFilling &filling : fillings_)
      if (std::string key = filling.KeyOfRow(person); !before_.IsKnown() || before_.Has(key)) return key;
    return "";
  }

  void Take(size_t table, int row) {
    const TRow answer = tables_[table].People.Get(row);
    TNamed person{.Table = table, .Row = row};
    person.Address = CorrectEmail(answer.GetField(fillings_[table].Address()));
    person.Key = person.Address.empty() ? fillings_[table].KeyOfAnswer(answer) : KeyOfAddress(person.Address, old_);
    person.Before = person.Key;
    person.Old = FindRow(person, true);
    named_.push_back(std::move(person));
  }

  struct TFound {
    int Row = None, Equal = None; // so many of its values are as the answer has them
  };
  /// Of the rows with this key that nobody has taken yet the one that is most like the answer.
  TFound MostLike(const TNamed &person, const std::string &key, int least = 0) const {
    TFound found{.Equal = least - 1};
    const auto first = rows_.find(key);
    const TRow answer = tables_[person.Table].People.Get(person.Row);
    for (int row = first == rows_.end() ? None : first->second; row != None; row = next_[static_cast<size_t>(row)]) {
      if (isMet_[static_cast<size_t>(row)]) continue;
      if (const int equal = fillings_[person.Table].CountEqual(old_.Get(row), answer); equal > found.Equal)
        found = {row, equal};
    }
    return found;
  }
  int FindRow(const TNamed &person, bool isUnchanged) {
    const int found = MostLike(person, person.Key, isUnchanged ? fillings_[person.Table].CountValues() : 0).Row;
    if (found != None) isMet_[static_cast<size_t>(found)] = true;
    return found;
  }

  /// By their numbers. A table that is made anew each night may give them to others, and addresses go from one to another: so
  /// each row goes to whom it is most like, and the address counts as much as the number.
  void FindMoved() {
    struct TMatch {
      int Likeness, Row;
      TNamed *Person;
      const std::string *Before;
    };
    std::vector<TMatch> byAddress, matches;
    std::unordered_set<std::string_view> named;
    if (!numbers_.Digests.empty())
      for (const TNamed &person : named_) named.insert(person.Key);
    for (TNamed &person : named_) {
      if (person.Old != None || numbers_.Digests.empty()) continue;
      if (const TFound found = MostLike(person, person.Key); found.Row != None)
        byAddress.push_back({found.Equal + 1, found.Row, &person, &person.Key});
      const std::string &before = before_.KeyOfNumber(NumberOf(person));
      if (before.empty() || before == person.Key) continue;
      const int isValue = fillings_[0].FieldOf(numbers_.Column) != None, others = fillings_[0].CountValues() - isValue;
      if (const TFound found = MostLike(person, before, isValue + (others > 0)); found.Row != None)
        matches.push_back({found.Equal - isValue + 1, found.Row, &person, &before});
      else if (!rows_.contains(before) && !rows_.contains(person.Key) && !named.contains(before))
        person.Before = before; // he was deleted here
    }
    if (matches.empty()) return;
    matches.insert(matches.begin(), byAddress.begin(), byAddress.end());
    std::ranges::stable_sort(matches, std::ranges::greater(), &TMatch::Likeness);
    for (const TMatch &match : matches) {
      if (match.Person->Old != None || isMet_[static_cast<size_t>(match.Row)]) continue;
      match.Person->Old = match.Row;
      match.Person->Before = *match.Before;
      isMet_[static_cast<size_t>(match.Row)] = true;
    }
  }
  const std::string &NumberOf(const TNamed &person) const { return numbers_.Digests[static_cast<size_t>(person.Row)]; }

  /// Several people have one address, and fewer of them stand in the list.
  void CountTwins() {
    for (const TNamed &person : named_)
      if (person.Old == None && rows_.contains(person.Key)) twins_[person.Key] = 0;
    if (twins_.empty()) return;
    for (const TNamed &person : named_)
      if (const auto twin = twins_.find(person.Key); twin != twins_.end()) ++twin->second;
  }
  bool WasDeletedTwin(const TNamed &person) const {
    const auto twin = person.Old == None ? twins_.find(person.Key) : twins_.end();
    return twin != twins_.end() && twin->second <= before_.RowsOf(person.Key);
  }

  /// Who has got the campaign at his former address keeps its key, and so what is known of him. What has come back from there
  /// he didn't get.
  TRow Add(const TNamed &person, TDataList &list, TReachedPeople &reached) {
    const int sent = list.GetFieldByContent(ContentKind::Sent);
    const bool hasIt = person.Before != person.Key && reached.Has(person.Before) &&
                       (person.Old == None || ReadSentState(old_.Get(person.Old).GetField(sent)) != SentState::Bounced);
    const TRow row = list.AddLine(LineOf(person, hasIt ? person.Before : person.Key));
    if (hasIt) {
      row.SetField(md5_, person.Before);
      reached.Restore(row);
    }
    SetAddress(reached, list, row, person.Address, PersonOfRow::Same);
    return row;
  }

  void NoteMoved(const TNamed &person, std::vector<TMovedPerson> &moved) const {
    if (person.Before == person.Key || !IsEmail(person.Address)) return;
    const std::string former(person.Old == None ? person.Before : old_.Get(person.Old).GetField(email_));
    if ((IsEmail(former) || IsKeyOfAddress(former)) && !EqualNoCase(former, person.Address))
      moved.push_back({former, person.Address});
  }

  /// `known`: the key of which the program's own columns speak.
  const std::string &LineOf(const TNamed &person, const std::string &known) {
    const TFilling &filling = fillings_[person.Table];
    const TRow answer = tables_[person.Table].People.Get(person.Row);
    const auto first = rows_.find(known);
    const bool cameFromOther = before_.CameFromOther(person.Key, person.Table);
    line_.clear();
    for (int field = 0; field < old_.GetfieldCount(); ++field) {
      if (field) line_ += '\t';
      if (field == email_) line_ += person.Address;
      else if (filling[field] != None) line_ += answer.GetField(filling[field]);
      else if (old_.Fields()[field].IsOwn()) { // what is known of the address
        if (first != rows_.end()) line_ += old_.Get(first->second).GetField(field);
      } else if (person.Old != None && !(cameFromOther && IsFilled(field))) {
        line_ += old_.Get(person.Old).GetField(field);
      }
    }
    return line_;
  }

  bool IsFilled(int field) const {
    return std::ranges::any_of(fillings_, [field](const TFilling &filling) { return filling[field] != None; });
  }

  bool Stays(int row) const {
    const std::string key = KeyOf(row);
    if (!before_.IsKnown()) return completes_ || old_.Get(row).IsEmptyField(md5_);
    return !before_.CameAlone(key);
  }

  const TDataList &old_;
  const std::span<const TFetchedTable> tables_;
  const TRenewedPeople before_;
  const int email_, md5_;
  std::vector<TFilling> fillings_; // of each table
  TNumbers numbers_;               // of the people of a single table
  bool completes_ = false;
  std::unordered_map<std::string, int> rows_; // the first with this key
  std::vector<bool> isMet_;                   // somebody who is named now has filled this row before
  std::vector<int> next_;                     // the next row with the same key
  std::vector<TNamed> named_;
  std::unordered_map<std::string, int> twins_; // how many are named now
  std::string line_;
};

} // namespace

TDataList RefreshedList(const TDataList &old, std::span<const TFetchedTable> tables, std::string &renewed,
                        TReachedPeople &reached, std::vector<TMovedPerson> &moved) {
  return TListRefresh(old, tables, renewed).Run(renewed, reached, moved);
}

std::string RenewedWith(const std::string &renewed, const TDataList &list, int first, const TAutoUpdateListInfos &infos,
                        size_t table) {
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  const TFilling filling(infos, list);
  std::unordered_set<std::string> own; // who stands there without a table
  TRenewedPeople named(renewed);
  const TNumbers numbers =
      table == 0 ? NumbersOf(infos, list, first, [&](int column) { return filling.FieldOf(column); }) : TNumbers();
  for (int i = 0; i < list.GetCount(); ++i) {
    const TRow row = list.Get(i);
    const std::string key = row.IsEmptyField(md5) ? filling.KeyOfRow(row) : std::string(row.GetField(md5));
    if (i >= first) named.Add(key, own.contains(key), table);
    else if (!named.CameAlone(key)) own.insert(key);
    if (i >= first && !numbers.Digests.empty()) named.SetNumber(numbers.Digests[static_cast<size_t>(i - first)], key);
  }
  return named.Text();
}
