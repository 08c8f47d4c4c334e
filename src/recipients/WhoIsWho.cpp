#include "recipients/WhoIsWho.h"
#include "base/Errors.h"
#include "campaign/RowAddress.h"
#include "data/RowsWhere.h"
#include "recipients/NameForms.h"
#include "recipients/Namesakes.h"
#include "recipients/SameValues.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cctype>
#include <functional>
#include <set>
#include <utility>

namespace {

constexpr size_t MostNamesakes = 9; // nobody can tell more of them apart

/// "Anna Berg", "Berg, Anna". Empty for half a name, which many have.
std::string WholeName(const TRow &row) {
  const std::vector<std::string> names = TellingNamesOf(row);
  return names.size() > 1 ? InOneWord(names) : "";
}

/// Names by the traits of their words. They are found in all that was kept of somebody, in whatever columns they stood there.
class TNames {
public:
  void Add(const std::string &name) {
    if (name.empty()) return;
    firsts_.insert(name.substr(0, TTraits::Letters));
    names_[name.substr(0, 2 * TTraits::Letters)].insert(name);
  }
  std::vector<std::string> In(std::string_view kept) const {
    std::vector<std::string_view> traits;
    for (size_t at = 0; at + TTraits::Letters <= kept.size(); at += TTraits::Letters)
      traits.push_back(kept.substr(at, TTraits::Letters));
    std::ranges::sort(traits);
    traits.erase(std::unique(traits.begin(), traits.end()), traits.end());
    std::vector<std::string> found;
    for (auto first = traits.begin(); first != traits.end(); ++first)
      for (auto second = firsts_.contains(std::string(*first)) ? first + 1 : traits.end(); second != traits.end();
           ++second)
        if (const auto names = names_.find(std::string(*first).append(*second)); names != names_.end())
          for (const std::string &name : names->second)
            if (CountCommonTraits(name, kept) * TTraits::Letters == name.size()) found.push_back(name);
    return found;
  }

private:
  std::unordered_set<std::string> firsts_;
  std::unordered_map<std::string, std::unordered_set<std::string>> names_; // by their first two words
};

} // namespace

TWhoIsWho::TWhoIsWho(const TDataList &old, std::span<const TFetchedTable> tables, std::string_view renewed)
    : old_(old), tables_(tables), before_(renewed), email_(old.GetFieldByContent(ContentKind::Email)),
      md5_(old.GetFieldByContent(ContentKind::Md5)), names_(old.Fields().OfNames()),
      next_(static_cast<size_t>(old.GetCount()), None), isMet_(static_cast<size_t>(old.GetCount())) {
  people_.reserve(tables.size());
  for (const TFetchedTable &table : tables) {
    if (!table.People.GetCount()) throw ETovarelle(LocFormat("qsSQLNobodyThere", table.Infos.Table));
    fillings_.emplace_back(table.Infos, old);
    if (fillings_.back().Address() == None) throw ETovarelle(Loc("qsSQLNoAddresses"));
    TakeNames(table.People);
    DivideNames();
  }
  for (int row = old.GetCount() - 1; row >= 0; --row) {
    const auto [first, isNew] = rows_.emplace(KeyOf(row), row);
    if (!isNew) next_[static_cast<size_t>(row)] = std::exchange(first->second, row);
  }
  if (before_.Numbers().empty()) LearnNumbers();
  for (size_t table = 0; table < tables_.size(); ++table)
    for (int row = 0; row < tables_[table].People.GetCount(); ++row) Take(table, row);
  NumberThem();
  FindMoved();
  for (TNamed &person : named_) // values have changed there: it is one of those that the others have left
    if (person.Old == None) person.Old = FindRow(person, false);
}

void TWhoIsWho::TakeNames(const TDataList &table) {
  TDataList &people = people_.emplace_back(table);
  const auto eachUnknown = [&](const auto &use) { // what fills a column of names has names
    for (const int field : names_)
      if (const int source = fillings_.back()[field];
          source != None && people.GetFieldContent(source) == ContentKind::None)
        use(people.Fields()[source], old_.Fields()[field]);
  };
  eachUnknown([](TFieldDef &source, const TFieldDef &field) { source.Content = field.Content; });
  NoteNames(people);
  eachUnknown([](TFieldDef &source, const TFieldDef &) { source.HasNames = {true}; });
}

void TWhoIsWho::DivideNames() {
  TDataList &people = people_.back();
  TFilledColumns &filling = fillings_.back();
  const std::vector<int> columns = people.Fields().OfNames();
  const auto isFilled = [&](int field) { return std::ranges::find(columns, filling[field]) != columns.end(); };
  areDivided_.push_back(std::ranges::any_of(names_, isFilled) && AreNamesInOtherForm(people, old_));
  if (!areDivided_.back()) return;
  const std::vector<int> divided = AddNamesInOtherForm(people);
  for (size_t i = 0; i < divided.size(); ++i) filling.Fill(names_[i], divided[i]);
}

int TWhoIsWho::RowOf(const std::string &key) const {
  const auto row = rows_.find(key);
  return row == rows_.end() ? None : row->second;
}

void TWhoIsWho::LearnNumbers() {
  std::vector<std::string> keys;
  for (int row = 0; row < old_.GetCount(); ++row) keys.push_back(KeyOf(row));
  for (size_t table = 0; table < tables_.size(); ++table) {
    TRowsOfTable people;
    for (int row = 0; row < old_.GetCount(); ++row)
      if (const std::string &key = keys[static_cast<size_t>(row)]; before_.CameFrom(key, table)) {
        people.Rows.push_back(old_.Get(row));
        people.Keys.push_back(key);
      }
    KnowNumbers(before_, NumbersOf(tables_[table].Infos, table, fillings_[table], people), fillings_[table], people);
  }
}

void TWhoIsWho::NumberThem() {
  for (size_t table = 0, first = 0; table < tables_.size(); ++table) {
    TRowsOfTable people{.AreAnswer = true};
    for (size_t i = first; i < named_.size() && named_[i].Table == table; ++i) {
      people.Rows.push_back(AnswerOf(named_[i]));
      people.Keys.push_back(named_[i].Key);
    }
    std::vector<TNumbers> numbers = NumbersOf(tables_[table].Infos, table, fillings_[table], people);
    const TNumbers *const proven = FindProven(numbers, table, people, before_);
    for (size_t i = 0; i < people.Rows.size(); ++i) {
      TNamed &person = named_[first++];
      person.Number = (proven && !(*proven)[i].empty() ? *proven : numbers[0])[i];
      for (const TNumbers &each : numbers)
        if (!each[i].empty()) person.Numbers.push_back(each[i]);
    }
    areOthers_.push_back(HaveOtherNumbers(table));
    for (size_t i = first - people.Rows.size(); i < first; ++i)
      named_[i].IsNumbered = !named_[i].Number.empty() && !IsKnownByValues(named_[i].Number, table);
  }
}

bool TWhoIsWho::HaveOtherNumbers(size_t table) {
  size_t stayed = 0, same = 0;
  bool isCalledSo = true, haveNumbers = false;
  for (const TNamed &person : named_) {
    if (person.Table != table || person.Number.empty()) continue;
    haveNumbers |= !TRenewedPeople::IsOfValues(person.Number);
    if (!before_.Has(person.Key)) continue;
    const TRenewedPeople::TKnown *const known = before_.Find(person.Number);
    ++stayed;
    isCalledSo = TRenewedPeople::IsCalledNumber(person.Number);
    same += known && (known->Key == person.Key || AreSame(person, *known) == TTellingValues::Answer::Yes);
  }
  constexpr size_t few = 10; // of so many one may have got another number; points are others for more
  return !haveNumbers || same * 2 < stayed || (!isCalledSo && (stayed - same) * few > stayed);
}

TTellingValues::Answer TWhoIsWho::AreSame(const TNamed &person, const TRenewedPeople::TKnown &known) {
  if (telling_.empty()) {
    telling_.resize(tables_.size());
    TKeys counted;
    for (const TNamed &each : named_)
      if (counted.insert(each.Key).second) telling_[each.Table].Add(fillings_[each.Table], AnswerOf(each));
  }
  return telling_[person.Table].AreSame(fillings_[person.Table], AnswerOf(person), person.Number, known.Traits);
}

std::string TWhoIsWho::KeyOf(int row) const {
  const TRow person = old_.Get(row);
  if (!person.IsEmptyField(md5_)) return std::string(person.GetField(md5_));
  for (const TFilledColumns &filling : fillings_)
    if (std::string key = filling.KeyOfRow(person); !before_.IsKnown() || before_.Has(key)) return key;
  return "";
}

void TWhoIsWho::Take(size_t table, int row) {
  const TRow answer = people_[table].Get(row);
  TNamed person{.Table = table, .Row = row};
  person.Address = CorrectEmail(answer.GetField(fillings_[table].Address()));
  person.Key = person.Address.empty() ? fillings_[table].KeyOfAnswer(answer) : KeyOfAddress(person.Address, old_);
  person.Before = person.Key;
  person.Old = FindRow(person, true);
  named_.push_back(std::move(person));
}

TWhoIsWho::TFound TWhoIsWho::MostLike(const TNamed &person, const std::string &key, int least) const {
  TFound found{.Equal = least - 1};
  const auto first = rows_.find(key);
  const TRow answer = AnswerOf(person);
  const bool isShared =
      first != rows_.end() && (next_[static_cast<size_t>(first->second)] != None || byKey_.count(key) > 1);
  const auto countEqual = [&](int row) { // the names may stand in other columns than before
    const int equal = fillings_[person.Table].CountEqual(old_.Get(row), answer);
    return isShared && HasNamesOf(person, row) ? equal + static_cast<int>(names_.size()) : equal;
  };
  for (int row = first == rows_.end() ? None : first->second; row != None; row = next_[static_cast<size_t>(row)]) {
    if (isMet_[static_cast<size_t>(row)]) continue;
    if (const int equal = countEqual(row); equal > found.Equal) found = {row, equal};
  }
  return found;
}

int TWhoIsWho::FindRow(const TNamed &person, bool isUnchanged) {
  const int found = MostLike(person, person.Before, isUnchanged ? fillings_[person.Table].CountValues() : 0).Row;
  if (found != None) isMet_[static_cast<size_t>(found)] = true;
  return found;
}

bool TWhoIsWho::WasSilenced(int row) const {
  return before_.IsKnown() && !IsEmail(old_.Get(row).GetField(email_)) && !before_.Has(KeyOf(row));
}

std::unordered_map<std::string, std::string> TWhoIsWho::KeptKeys() const {
  std::unordered_map<std::string, std::string> kept;
  for (int row = 0; row < old_.GetCount(); ++row) {
    const std::string_view address = old_.Get(row).GetField(email_);
    if (isMet_[static_cast<size_t>(row)] || address.empty()) continue;
    if (std::string now = KeyOfAddress(address, old_); !rows_.contains(now)) kept.emplace(std::move(now), KeyOf(row));
  }
  return kept;
}

bool TWhoIsWho::IsSuccessor(const TNamed &person) const {
  if (person.Old == None || HasNamesOf(person, person.Old)) return false;
  const TRow row = AnswerOf(person), former = old_.Get(person.Old);
  if (!MayBeOthers(row, former)) return false;
  if (!person.IsNumbered) return !MayShareFirstName(row, former);
  const TRenewedPeople::TKnown *const known = before_.Find(person.Number);
  return !known || known->Key != person.Before;
}

std::vector<int> TWhoIsWho::WhoseCopyWas(const TNamed &person, const std::string &key) const {
  const TRow answer = AnswerOf(person);
  std::vector<int> others;
  for (int row = RowOf(key); row != None; row = next_[static_cast<size_t>(row)]) {
    if (!MayBeOthers(answer, old_.Get(row)) || MayShareFirstName(answer, old_.Get(row))) return {};
    others.push_back(row);
  }
  const auto [first, end] = byKey_.equal_range(person.Key);
  const bool haveMoved =
      person.Key != key && std::any_of(first, end, [&key](const auto &other) { return other.second->Before == key; });
  return haveMoved || before_.RowsOf(key) <= static_cast<int>(others.size()) ? std::vector<int>() : others;
}

bool TWhoIsWho::HasNamesOf(const TNamed &person, int row) const {
  const TRow answer = AnswerOf(person), former = old_.Get(row);
  const auto isSame = [&](int field) { // most are, to the letter
    const int source = fillings_[person.Table][field];
    return source != None && answer.GetField(source) == former.GetField(field);
  };
  return std::ranges::all_of(names_, isSame) || InOneWord(TellingNamesOf(answer)) == InOneWord(TellingNamesOf(former));
}

bool TWhoIsWho::HaveOtherValues(const TNamed &person, int row) const {
  const TRow answer = AnswerOf(person), former = old_.Get(row);
  const auto isLetter = [](unsigned char letter) { return std::isalpha(letter) || letter >= 0x80; };
  bool areOthers = false;
  for (int field = 0; field < old_.GetfieldCount(); ++field) {
    const int source = fillings_[person.Table][field];
    if (source == None || field == email_ || std::ranges::find(names_, field) != names_.end()) continue;
    const std::string_view before = former.GetField(field), now = answer.GetField(source);
    if (std::ranges::none_of(before, isLetter) || std::ranges::none_of(now, isLetter) || IsTitle(now)) continue;
    if (TTraits(before).Text() == TTraits(now).Text()) return false;
    areOthers = true;
  }
  return areOthers;
}

void TWhoIsWho::TakeRowsByName() {
  const auto hadThem = [this](const TNamed &person) {
    for (int row = RowOf(person.Key); row != None; row = next_[static_cast<size_t>(row)])
      if (HasNamesOf(person, row)) return true;
    return false;
  };
  struct TNamesakes {
    std::unordered_set<std::string> Come = {}, Gone = {}; // keys
    std::vector<int> Rows = {};                           // of those who have gone
  };
  std::unordered_map<std::string, TNamesakes> names;
  std::vector<std::pair<TNamed *, const TNamesakes *>> newcomers;
  for (TNamed &person : named_)
    if (person.Old == None && !person.IsNumbered && !hadThem(person))
      if (const std::string name = WholeName(AnswerOf(person)); !name.empty()) {
        TNamesakes &namesakes = names[name];
        namesakes.Come.insert(person.Key);
        newcomers.emplace_back(&person, &namesakes);
      }
  if (newcomers.empty()) return;
  const std::vector<TRow> alike =
      RowsWhere(old_.Rows(), [&](const TRow &row) { return names.contains(WholeName(row)); });
  auto next = alike.begin();
  for (int row = 0; next != alike.end(); ++row) {
    if (old_.Get(row).Id() != next->Id()) continue;
    TNamesakes &namesakes = names[WholeName(*next++)];
    const std::string key = KeyOf(row);
    const auto [first, end] = byKey_.equal_range(key);
    const auto isHis = [&](const auto &other) { return HasNamesOf(*other.second, row); };
    if (isMet_[static_cast<size_t>(row)] || WasSilenced(row) || std::any_of(first, end, isHis)) continue;
    namesakes.Gone.insert(key);
    namesakes.Rows.push_back(row);
  }
  for (const auto &[person, namesakes] : newcomers) {
    const auto &[come, gone, rows] = *namesakes;
    if (gone.size() != 1 || come.size() != 1 || HaveOtherValues(*person, rows[0])) continue;
    person->Before = *gone.begin();
    person->Old = FindRow(*person, false);
  }
}

const TRenewedPeople::TKnown *TWhoIsWho::KnownAs(TNamed &person) {
  if (!person.IsNumbered) return OnlyNamesake(person);
  const TRenewedPeople::TKnown *const known = before_.Find(person.Number);
  if (!known || known->Key == person.Key) return nullptr;
  const TTellingValues::Answer same = AreSame(person, *known);
  if (same == TTellingValues::Answer::Perhaps && !before_.Has(person.Key)) person.Perhaps = {known};
  return same == TTellingValues::Answer::Yes ? known : nullptr;
}

void TWhoIsWho::FindNamesakes() {
  const auto isNamedIn = [this](size_t table, const std::string &key, const std::string &values) {
    const auto [first, end] = byKey_.equal_range(key);
    return std::any_of(first, end, [&](const auto &other) { // else a successor has his former address
      return other.second->Table == table && LastingOf(*other.second) == values;
    });
  };
  std::vector<const TNamed *> newcomers;
  std::unordered_set<std::string_view> knownKeys; // where they have come to
  TNames names;
  for (const TNamed &person : named_)
    if (person.Old == None && IsKnownByValues(person.Number, person.Table) &&
        (!person.Number.empty() || !fillings_[person.Table].NamesOfAnswer(AnswerOf(person)).empty())) {
      newcomers.push_back(&person);
      names.Add(NameOf(person));
      if (before_.Has(person.Key)) knownKeys.insert(person.Key);
    }
  if (newcomers.empty()) return;
  for (const TFilledColumns &filling : fillings_) lasting_.emplace_back(filling);
  for (const TNamed &person : named_)
    if (person.Old != None) lasting_[person.Table].AddUnchanged();
    else if (const auto row = rows_.find(person.Key); row != rows_.end())
      lasting_[person.Table].AddChanged(old_.Get(row->second), AnswerOf(person));
  for (const TNamed *person : newcomers)
    if (!knownKeys.contains(person->Key)) lasting_[person->Table].AddNewcomer(AnswerOf(*person));
  FindColumns();
  std::unordered_set<std::string> stayed; // keys and values: only their orders, say, are others
  for (size_t table = 0; table < tables_.size(); ++table)
    for (const auto &[number, known] : before_.Numbers()) {
      if (!IsKnownByValues(number, table) || !number.starts_with(TRenewedPeople::NumberIn(table, ""))) continue;
      std::vector<std::string> his = names.In(known.Traits);
      if (lasting_[table].HaveNames() && before_.IsNamed(known.Key)) his.emplace_back(); // half a name tells less
      for (const std::string &name : his) {
        const std::string values = TRenewedPeople::NumberIn(table, lasting_[table].TraitsInKept(known.Traits, name));
        if (knownKeys.contains(known.Key)) stayed.insert(known.Key + values);
        if (isNamedIn(table, known.Key, values)) continue;
        auto &alike = gone_[values];
        const auto isSame = [&key = known.Key](const auto *other) { return other->Key == key; }; // in several rows
        if (alike.size() <= MostNamesakes && std::ranges::none_of(alike, isSame)) alike.push_back(&known);
      }
    }
  for (const TNamed *person : newcomers)
    if (const std::string values = LastingOf(*person);
        (lasting_[person->Table].HaveNames() || !NameOf(*person).empty()) && !stayed.contains(person->Key + values))
      newcomers_[values].insert(person->Key);
}

void TWhoIsWho::FindColumns() {
  constexpr size_t enough = 500;
  std::unordered_map<std::string_view, const TNamed *> stayed;
  for (const TNamed &person : named_)
    if ((person.Old != None || before_.Has(person.Key)) && stayed.size() < enough) stayed.emplace(person.Key, &person);
  for (const auto &[number, known] : before_.Numbers()) {
    const auto person = stayed.find(known.Key);
    if (person == stayed.end() || !number.starts_with(TRenewedPeople::NumberIn(person->second->Table, ""))) continue;
    lasting_[person->second->Table].AddKept(AnswerOf(*person->second), known.Traits);
    stayed.erase(person); // he may have several numbers
  }
  for (TLastingColumns &columns : lasting_) columns.FindPlaces();
}

std::string TWhoIsWho::LastingOf(const TNamed &person) const {
  return TRenewedPeople::NumberIn(person.Table,
                                  lasting_[person.Table].TraitsIn(TraitsOf(person).Text(), NameOf(person)));
}

std::string TWhoIsWho::NameOf(const TNamed &person) const {
  std::set<std::string> traits;
  for (const std::string &word : NameWords(fillings_[person.Table].NamesOfAnswer(AnswerOf(person))))
    traits.insert(TTraits(word).Text());
  std::string name;
  for (const std::string &trait : traits) name += trait;
  return traits.size() > 1 ? name : "";
}

const TRenewedPeople::TKnown *TWhoIsWho::OnlyNamesake(TNamed &person) {
  if (newcomers_.empty()) return nullptr;
  const std::string values = LastingOf(person);
  const auto gone = gone_.find(values);
  const auto alike = newcomers_.find(values);
  if (gone == gone_.end() || gone->second.size() > MostNamesakes || alike == newcomers_.end() ||
      !alike->second.contains(person.Key))
    return nullptr;
  const bool isNew = alike->second.size() > gone->second.size();
  if (!before_.Has(person.Key)) {
    person.Perhaps = gone->second;
    person.IsNew = isNew;
  }
  return gone->second.size() == 1 && !isNew ? gone->second[0] : nullptr;
}

/// Another table doesn't know yet that he has moved: he stands at both addresses, and has what he got at the former one. The next
/// send asks where he wants it.
void TWhoIsWho::IsAtBoth(TNamed &person, const TRenewedPeople::TKnown &known) {
  person.Perhaps = {&known};
  person.IsNew = false;
}

/// By his former address, in other tables alone.
bool TWhoIsWho::IsStillNamed(const TNamed &person, const TRenewedPeople::TKnown &known) {
  const auto [first, end] = byKey_.equal_range(known.Key);
  return first != end && std::all_of(first, end, [&](const auto &other) {
           return other.second->Table != person.Table && AreSame(*other.second, known) == TTellingValues::Answer::Yes;
         });
}

void TWhoIsWho::FindMoved() {
  struct TMatch {
    int Likeness, Row;
    TNamed *Person;
    const std::string *Before;
  };
  std::vector<TMatch> byAddress, matches;
  byKey_.reserve(named_.size());
  for (const TNamed &person : named_) byKey_.emplace(person.Key, &person);
  TakeRowsByName();
  FindNamesakes();
  const std::unordered_map<std::string, std::string> kept = KeptKeys();
  for (TNamed &person : named_) {
    if (person.Old != None || person.Before != person.Key) continue;
    if (const TFound found = MostLike(person, person.Key); found.Row != None)
      byAddress.push_back({found.Equal + 1, found.Row, &person, &person.Key});
    if (const auto here = kept.find(person.Key); here != kept.end())
      if (const TFound found = MostLike(person, here->second); found.Row != None)
        matches.push_back({found.Equal + 1, found.Row, &person, &here->second});
    const TRenewedPeople::TKnown *const known = KnownAs(person);
    if (!known) continue;
    if (const TFound found = MostLike(person, known->Key); found.Row != None)
      matches.push_back({found.Equal, found.Row, &person, &known->Key});
    else if (!before_.Has(person.Key) && !rows_.contains(person.Key)) {
      const bool isInList = rows_.contains(known->Key);
      const bool isHimself = IsStillNamed(person, *known);
      const bool isNumbered = !IsKnownByValues(person.Number, person.Table);
      if (isInList && (isHimself || isNumbered)) IsAtBoth(person, *known); // or a successor is there
      else if (!isInList && (isHimself || isNumbered || !byKey_.contains(known->Key)))
        person.Before = known->Key; // he was deleted here, or has come back
    }
  }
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
  for (const TMatch &match : matches) { // the row is his, but another table names him there
    TNamed &person = *match.Person;
    if (person.Old != None || match.Before == &person.Key || person.Before != person.Key || before_.Has(person.Key))
      continue;
    const bool isNumbered =
        !IsKnownByValues(person.Number, person.Table); // the one at his former address is a namesake
    if (const TRenewedPeople::TKnown *const known = KnownAs(person);
        known && (isNumbered || IsStillNamed(person, *known)))
      IsAtBoth(person, *known);
  }
  for (TNamed &person : named_) // his other rows
    if (const auto other = person.Old == None ? moved.find(person.Number) : moved.end(); other != moved.end())
      person.Before = *other->second;
}
