#include "recipients/ListRefresh.h"
#include "base/Errors.h"
#include "campaign/RowAddress.h"
#include "recipients/RenewedPeople.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include <algorithm>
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
  }

  TDataList Run(std::string &renewed, TReachedPeople &reached) {
    for (size_t table = 0; table < tables_.size(); ++table)
      for (int row = 0; row < tables_[table].People.GetCount(); ++row) Take(table, row);
    for (TNamed &person : named_) // values have changed there: it is one of those that the others have left
      if (person.Old == None) person.Old = FindRow(person, false);
    TDataList list = old_;
    list.Clear();
    list.SetSplit('\t');
    TRenewedPeople now;
    CountTwins();
    for (const TNamed &person : named_) {
      const bool isInList = rows_.contains(person.Key);
      const bool wasInList = before_.IsKnown() ? before_.WasInList(person.Key, isInList) : completes_ && isInList;
      now.Add(person.Key, wasInList, person.Table);
      if (person.Address.empty() || !(before_.WasDeleted(person.Key, isInList) || WasDeletedTwin(person)))
        SetAddress(reached, list, list.AddLine(LineOf(person)), person.Address, PersonOfRow::Same);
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
    person.Old = FindRow(person, true);
    named_.push_back(std::move(person));
  }

  /// Of the rows with his key that nobody has taken yet the one that is most like the answer.
  int FindRow(const TNamed &person, bool isUnchanged) {
    const auto first = rows_.find(person.Key);
    if (first == rows_.end()) return None;
    const TFilling &filling = fillings_[person.Table];
    const TRow answer = tables_[person.Table].People.Get(person.Row);
    int found = None, most = isUnchanged ? filling.CountValues() - 1 : None;
    for (int row = first->second; row != None; row = next_[static_cast<size_t>(row)]) {
      if (isMet_[static_cast<size_t>(row)]) continue;
      if (const int equal = filling.CountEqual(old_.Get(row), answer); equal > most) found = row, most = equal;
    }
    if (found != None) isMet_[static_cast<size_t>(found)] = true;
    return found;
  }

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

  const std::string &LineOf(const TNamed &person) {
    const TFilling &filling = fillings_[person.Table];
    const TRow answer = tables_[person.Table].People.Get(person.Row);
    const auto first = rows_.find(person.Key);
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
                        TReachedPeople &reached) {
  return TListRefresh(old, tables, renewed).Run(renewed, reached);
}

std::string RenewedWith(const std::string &renewed, const TDataList &list, int first, const TAutoUpdateListInfos &infos,
                        size_t table) {
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  const TFilling filling(infos, list);
  std::unordered_set<std::string> own; // who stands there without a table
  TRenewedPeople named(renewed);
  for (int i = 0; i < list.GetCount(); ++i) {
    const TRow row = list.Get(i);
    const std::string key = row.IsEmptyField(md5) ? filling.KeyOfRow(row) : std::string(row.GetField(md5));
    if (i >= first) named.Add(key, own.contains(key), table);
    else if (!named.CameAlone(key)) own.insert(key);
  }
  return named.Text();
}
