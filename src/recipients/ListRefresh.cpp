#include "recipients/ListRefresh.h"
#include "base/Errors.h"
#include "campaign/RowAddress.h"
#include "recipients/FilledColumns.h"
#include "recipients/PersonNumbers.h"
#include "recipients/RenewedPeople.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <functional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace {

constexpr int None = TFilledColumns::None; // no row, either
constexpr size_t MostNamesakes = 9;        // nobody can tell more of them apart

std::vector<TAutoUpdateListInfos> InfosOf(std::span<const TFetchedTable> tables) {
  std::vector<TAutoUpdateListInfos> infos;
  for (const TFetchedTable &table : tables) infos.push_back(table.Infos);
  return infos;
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
    for (int row = old.GetCount() - 1; row >= 0; --row) {
      const auto [first, isNew] = rows_.emplace(KeyOf(row), row);
      if (!isNew) next_[static_cast<size_t>(row)] = std::exchange(first->second, row);
    }
    if (before_.Numbers().empty()) LearnNumbers();
  }

  TDataList Run(std::string &renewed, TReachedPeople &reached, std::vector<TMovedPerson> &moved) {
    for (size_t table = 0; table < tables_.size(); ++table)
      for (int row = 0; row < tables_[table].People.GetCount(); ++row) Take(table, row);
    NumberThem();
    FindMoved();
    for (TNamed &person : named_) // values have changed there: it is one of those that the others have left
      if (person.Old == None) person.Old = FindRow(person, false);
    TDataList list = old_;
    list.Clear();
    list.SetSplit('\t');
    TRenewedPeople now;
    std::unordered_set<std::string_view> formerKeys; // of people who have another one now
    CountTwins();
    for (const TNamed &person : named_) {
      const bool isInList = rows_.contains(person.Before);
      const bool wasInList = before_.IsKnown() ? before_.WasInList(person.Before, isInList) : completes_ && isInList;
      const bool isDeletedTwin = WasDeletedTwin(person);
      std::string key = isDeletedTwin && HasIt(person, reached) ? person.Before : person.Key;
      if (person.Address.empty() || !(before_.WasDeleted(person.Before, isInList) || isDeletedTwin)) {
        const TRow row = Add(person, list, reached);
        if (!row.IsEmptyField(md5_)) key = row.GetField(md5_);
        NoteMoved(person, moved);
      }
      now.Add(key, wasInList, person.Table);
      if (!person.Number.empty()) now.SetNumber(person.Number, {key, TraitsOf(person).Text()});
      if (person.Before != key) formerKeys.insert(person.Before);
    }
    now.AddFormer(before_, formerKeys);
    const TTypedColumns typed(old_, InfosOf(tables_));
    for (int row = 0; row < old_.GetCount(); ++row) {
      if (isMet_[static_cast<size_t>(row)]) continue;
      if (Stays(row)) list.AddLine(old_.Get(row).TabLine());
      else if (const std::string key = KeyOf(row); !now.IsNamed(key)) now.TakeOut(key, typed.Of(old_.Get(row)));
    }
    renewed = now.Text();
    return list;
  }

private:
  struct TNamed {
    size_t Table;
    int Row, Old = None; // in its table, and in the list as it was
    std::string Address = {}, Key = {};
    std::string Before = {}; // the key by which he was known: another one when he has moved
    std::string Number = {}; // of NumbersOf
    std::vector<const TRenewedPeople::TKnown *> Perhaps = {}; // he is one of these, and nobody can tell which
    bool IsNew = true;                                        // or none of them
  };

  /// Older programs knew none: those in the list say whom the tables have named.
  void LearnNumbers() {
    std::vector<std::string> keys;
    for (int row = 0; row < old_.GetCount(); ++row) keys.push_back(KeyOf(row));
    for (size_t table = 0; table < tables_.size(); ++table) {
      TRowsOfTable people;
      for (int row = 0; row < old_.GetCount(); ++row)
        if (const std::string &key = keys[static_cast<size_t>(row)]; before_.CameFrom(key, table)) {
          people.Rows.push_back(old_.Get(row));
          people.Keys.push_back(key);
        }
      const std::vector<std::string> numbers = NumbersOf(tables_[table].Infos, table, fillings_[table], people);
      for (size_t i = 0; i < numbers.size(); ++i)
        if (!numbers[i].empty())
          before_.SetNumber(numbers[i],
                            {std::string(people.Keys[i]), fillings_[table].TraitsOfRow(people.Rows[i]).Text()});
    }
  }

  void NumberThem() {
    for (size_t table = 0, first = 0; table < tables_.size(); ++table) {
      TRowsOfTable people{.AreAnswer = true};
      for (size_t i = first; i < named_.size() && named_[i].Table == table; ++i) {
        people.Rows.push_back(AnswerOf(named_[i]));
        people.Keys.push_back(named_[i].Key);
      }
      for (std::string &number : NumbersOf(tables_[table].Infos, table, fillings_[table], people))
        named_[first++].Number = std::move(number);
    }
  }
  TRow AnswerOf(const TNamed &person) const { return tables_[person.Table].People.Get(person.Row); }
  TTraits TraitsOf(const TNamed &person) const { return fillings_[person.Table].TraitsOfAnswer(AnswerOf(person)); }

  std::string KeyOf(int row) const {
    const TRow person = old_.Get(row);
    if (!person.IsEmptyField(md5_)) return std::string(person.GetField(md5_));
    for (const TFilledColumns &filling : fillings_)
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
    const int found = MostLike(person, person.Before, isUnchanged ? fillings_[person.Table].CountValues() : 0).Row;
    if (found != None) isMet_[static_cast<size_t>(found)] = true;
    return found;
  }

  /// Who had the campaign before he moved stands at his address under his former key: by the keys of their addresses.
  std::unordered_map<std::string, std::string> KeptKeys() const {
    std::unordered_map<std::string, std::string> kept;
    for (int row = 0; row < old_.GetCount(); ++row) {
      const std::string_view address = old_.Get(row).GetField(email_);
      if (isMet_[static_cast<size_t>(row)] || address.empty()) continue;
      if (std::string now = KeyOfAddress(address, old_); !rows_.contains(now)) kept.emplace(std::move(now), KeyOf(row));
    }
    return kept;
  }

  using TKeys = std::unordered_set<std::string_view>;
  /// By his number, when he had another address before.
  const TRenewedPeople::TKnown *KnownAs(TNamed &person) {
    if (TRenewedPeople::IsOfValues(person.Number)) return OnlyNamesake(person);
    const TRenewedPeople::TKnown *const known = before_.Find(person.Number);
    if (!known || known->Key == person.Key) return nullptr;
    if (telling_.empty()) {
      telling_.resize(tables_.size());
      TKeys counted;
      for (const TNamed &each : named_)
        if (counted.insert(each.Key).second) telling_[each.Table].Add(fillings_[each.Table], AnswerOf(each));
    }
    return telling_[person.Table].AreSame(fillings_[person.Table], AnswerOf(person), known->Traits) ? known : nullptr;
  }
  /// Who has come with an address that nobody knows, and who isn't named any more, in tables without numbers.
  void FindNamesakes(const TKeys &named) {
    std::vector<const TNamed *> newcomers;
    for (const TNamed &person : named_)
      if (person.Old == None && TRenewedPeople::IsOfValues(person.Number) && !before_.Has(person.Key))
        newcomers.push_back(&person);
    if (newcomers.empty()) return;
    for (const TFilledColumns &filling : fillings_) lasting_.emplace_back(filling);
    for (const TNamed &person : named_)
      if (person.Old != None) lasting_[person.Table].AddUnchanged();
      else if (const auto row = rows_.find(person.Key); row != rows_.end())
        lasting_[person.Table].AddChanged(old_.Get(row->second), AnswerOf(person));
    for (const TNamed *person : newcomers) lasting_[person->Table].AddNewcomer(AnswerOf(*person));
    for (const TNamed *person : newcomers) newcomers_[LastingOf(*person)].insert(person->Key);
    for (size_t table = 0; table < tables_.size(); ++table)
      for (const auto &[number, known] : before_.Numbers()) {
        if (!TRenewedPeople::IsOfValues(number) || !number.starts_with(TRenewedPeople::NumberIn(table, "")) ||
            named.contains(known.Key))
          continue;
        auto &alike = gone_[TRenewedPeople::NumberIn(table, lasting_[table].TraitsIn(known.Traits))];
        const auto isSame = [&known](const auto *other) { return other->Key == known.Key; }; // in several rows
        if (alike.size() <= MostNamesakes && std::ranges::none_of(alike, isSame)) alike.push_back(&known);
      }
  }
  std::string LastingOf(const TNamed &person) const {
    return TRenewedPeople::NumberIn(person.Table, lasting_[person.Table].TraitsIn(TraitsOf(person).Text()));
  }

  /// The one who has gone with the same values, when nobody else has come who has them.
  const TRenewedPeople::TKnown *OnlyNamesake(TNamed &person) {
    if (before_.Has(person.Key)) return nullptr;
    const std::string values = LastingOf(person);
    const auto gone = gone_.find(values);
    if (gone == gone_.end() || gone->second.size() > MostNamesakes) return nullptr;
    person.Perhaps = gone->second;
    person.IsNew = newcomers_[values].size() > person.Perhaps.size();
    return person.Perhaps.size() == 1 && !person.IsNew ? person.Perhaps[0] : nullptr;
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
    TKeys named;
    for (const TNamed &person : named_) named.insert(person.Key);
    FindNamesakes(named);
    const std::unordered_map<std::string, std::string> kept = KeptKeys();
    for (TNamed &person : named_) {
      if (person.Old != None) continue;
      if (const TFound found = MostLike(person, person.Key); found.Row != None)
        byAddress.push_back({found.Equal + 1, found.Row, &person, &person.Key});
      if (const auto here = kept.find(person.Key); here != kept.end())
        if (const TFound found = MostLike(person, here->second); found.Row != None)
          matches.push_back({found.Equal + 1, found.Row, &person, &here->second});
      const TRenewedPeople::TKnown *const known = KnownAs(person);
      if (!known) continue;
      if (const TFound found = MostLike(person, known->Key); found.Row != None)
        matches.push_back({found.Equal, found.Row, &person, &known->Key});
      else if (!rows_.contains(known->Key) && !before_.Has(person.Key) && !rows_.contains(person.Key) &&
               !named.contains(known->Key)) // he was deleted here, or has come back
        person.Before = known->Key;
    }
    if (matches.empty()) return;
    matches.insert(matches.begin(), byAddress.begin(), byAddress.end());
    std::ranges::stable_sort(matches, std::ranges::greater(), &TMatch::Likeness);
    std::unordered_map<std::string_view, const std::string *> moved; // by number
    for (const TMatch &match : matches) {
      if (match.Person->Old != None || isMet_[static_cast<size_t>(match.Row)]) continue;
      match.Person->Old = match.Row;
      match.Person->Before = *match.Before;
      isMet_[static_cast<size_t>(match.Row)] = true;
      if (match.Before != &match.Person->Key && !match.Person->Number.empty())
        moved.emplace(match.Person->Number, match.Before);
    }
    for (TNamed &person : named_) // his other rows
      if (const auto other = person.Old == None ? moved.find(person.Number) : moved.end(); other != moved.end())
        person.Before = *other->second;
  }

  /// Several people have one address, and fewer of them stand in the list.
  void CountTwins() {
    for (const TNamed &person : named_)
      if (person.Old == None && rows_.contains(person.Before)) twins_[person.Before] = 0;
    if (twins_.empty()) return;
    for (const TNamed &person : named_)
      if (const auto twin = twins_.find(person.Before); twin != twins_.end()) ++twin->second;
  }
  bool WasDeletedTwin(const TNamed &person) const {
    const auto twin = person.Old == None ? twins_.find(person.Before) : twins_.end();
    return twin != twins_.end() && twin->second <= before_.RowsOf(person.Before);
  }

  /// At his former address.
  static bool HasIt(const TNamed &person, const TReachedPeople &reached) {
    return person.Before != person.Key && reached.HasReceived(person.Before);
  }

  /// Who has the campaign from his former address keeps its key, and so what is known of him.
  TRow Add(const TNamed &person, TDataList &list, TReachedPeople &reached) {
    const bool hasIt = HasIt(person, reached);
    const TRow row = list.AddLine(LineOf(person, hasIt ? person.Before : person.Key));
    if (hasIt) {
      row.SetField(md5_, person.Before);
      reached.Restore(row);
    } else if (!person.IsNew && std::ranges::all_of(person.Perhaps, [&](const auto *known) {
                 return reached.HasReceived(known->Key);
               })) {
      row.SetField(old_.GetFieldByContent(ContentKind::Sent), SentStateText(SentState::Sent));
    }
    SetAddress(reached, list, row, person.Address, PersonOfRow::Same);
    return row;
  }

  void NoteMoved(const TNamed &person, std::vector<TMovedPerson> &moved) const {
    if (!IsEmail(person.Address)) return;
    if (person.Before == person.Key) {
      for (const auto *known : person.Perhaps) moved.push_back({known->Key, person.Address});
      return;
    }
    const std::string former(person.Old == None ? person.Before : old_.Get(person.Old).GetField(email_));
    if ((IsEmail(former) || IsKeyOfAddress(former)) && !EqualNoCase(former, person.Address))
      moved.push_back({former, person.Address});
  }

  /// `known`: the key of which the program's own columns speak.
  const std::string &LineOf(const TNamed &person, const std::string &known) {
    const TFilledColumns &filling = fillings_[person.Table];
    const TRow answer = tables_[person.Table].People.Get(person.Row);
    const auto first = rows_.find(known);
    const bool cameFromOther = before_.CameFromOther(person.Before, person.Table);
    const std::string_view typed = person.Old == None ? TypedFor(person) : "";
    line_.clear();
    for (int field = 0; field < old_.GetfieldCount(); ++field) {
      if (field) line_ += '\t';
      if (field == email_) line_ += person.Address;
      else if (filling[field] != None) line_ += answer.GetField(filling[field]);
      else if (old_.Fields()[field].IsOwn()) { // what is known of the address
        if (first != rows_.end()) line_ += old_.Get(first->second).GetField(field);
      } else if (person.Old == None) {
        line_ += ValueOf(typed, old_.getFieldCaption(field));
      } else if (!(cameFromOther && IsFilled(field))) {
        line_ += old_.Get(person.Old).GetField(field);
      }
    }
    return line_;
  }

  /// For whom no row is left. Others may live behind the same address, or have his number now.
  std::string_view TypedFor(const TNamed &person) const {
    const bool isSure = person.Before == person.Key && !rows_.contains(person.Key);
    const TTraits traits = TraitsOf(person);
    return before_.TypedFor(person.Before, traits.Text(), isSure ? 0 : traits.Count() / 2 + 1);
  }
  static std::string_view ValueOf(std::string_view typed, std::string_view caption) {
    while (!typed.empty()) {
      const std::string_view name = TakeField(typed), value = TakeField(typed);
      if (name == caption) return value;
    }
    return "";
  }

  bool IsFilled(int field) const {
    return std::ranges::any_of(fillings_, [field](const TFilledColumns &filling) { return filling[field] != None; });
  }

  bool Stays(int row) const {
    const std::string key = KeyOf(row);
    if (!before_.IsKnown()) return completes_ || old_.Get(row).IsEmptyField(md5_);
    return !before_.CameAlone(key);
  }

  const TDataList &old_;
  const std::span<const TFetchedTable> tables_;
  TRenewedPeople before_;
  const int email_, md5_;
  std::vector<TFilledColumns> fillings_; // of each table
  std::vector<TTellingValues> telling_;  // the same, once somebody asks
  // Of people without numbers, by the values that last: see FindNamesakes.
  std::vector<TLastingColumns> lasting_;
  std::unordered_map<std::string, TKeys> newcomers_;
  std::unordered_map<std::string, std::vector<const TRenewedPeople::TKnown *>> gone_;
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
  const TFilledColumns filling(infos, list);
  std::unordered_set<std::string> own; // who stands there without a table
  TRenewedPeople named(renewed);
  std::vector<std::string> keys;
  TRowsOfTable people;
  for (int i = 0; i < list.GetCount(); ++i) {
    const TRow row = list.Get(i);
    const std::string key = row.IsEmptyField(md5) ? filling.KeyOfRow(row) : std::string(row.GetField(md5));
    if (i < first) {
      if (!named.CameAlone(key)) own.insert(key);
      continue;
    }
    named.Add(key, own.contains(key), table);
    people.Rows.push_back(row);
    keys.push_back(key);
  }
  people.Keys.assign(keys.begin(), keys.end());
  const std::vector<std::string> numbers = NumbersOf(infos, table, filling, people);
  for (size_t i = 0; i < numbers.size(); ++i)
    if (!numbers[i].empty()) named.SetNumber(numbers[i], {keys[i], filling.TraitsOfRow(people.Rows[i]).Text()});
  return named.Text();
}
