/*
 * Builds a campaign's list anew from the fetched tables and updates the text that remembers who
 * came from which of them. RefreshedList has TWhoIsWho match the people of the tables with the old
 * rows. TNewList::Make then writes a row for each of them unless he was deleted, and behind these
 * the old rows that nobody names but that stay. The remembered text is read first and replaced
 * last, while `reached`, `moved` and `gone` change on the way. The two functions at the end amend
 * the same text without a refresh: one swaps former keys for present ones, the other enters rows
 * that a table has just added.
 */
#include "recipients/ListRefresh.h"
#include "campaign/RowAddress.h"
#include "recipients/RecipientRules.h"
#include "recipients/SameValues.h"
#include "recipients/WhoIsWho.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace {

using TNamed = TWhoIsWho::TNamed;
constexpr int None = TWhoIsWho::None;

std::vector<TAutoUpdateListInfos> InfosOf(std::span<const TFetchedTable> tables) {
  std::vector<TAutoUpdateListInfos> infos;
  for (const TFetchedTable &table : tables) infos.push_back(table.Infos);
  return infos;
}

/// What the tables say of each, and what this program and its people know beside that.
class TNewList {
public:
  // Keeps references to the old list and to `who`, so both must outlive it. One table that
  // completes is enough for completes_, which reads infos_ and so must be declared behind it.
  TNewList(const TDataList &old, std::span<const TFetchedTable> tables, const TWhoIsWho &who)
      : old_(old), tables_(tables), infos_(InfosOf(tables)), who_(who), before_(who.Before()),
        email_(old.GetFieldByContent(ContentKind::Email)), md5_(old.GetFieldByContent(ContentKind::Md5)),
        others_(ColumnOfOthers(old)), completes_(std::ranges::any_of(infos_, &TAutoUpdateListInfos::Completion)) {}

  TDataList Make(std::string &renewed, TReachedPeople &reached, std::vector<TMovedPerson> &moved,
                 TUnnamedPeople &gone) {
    TDataList list = old_;
    list.Clear();
    // LineOf and TabLine join the fields with tabs, whatever separates them in the old list.
    list.SetSplit('\t');
    AddNames(list);
    TRenewedPeople now;
    std::unordered_set<std::string_view> formerKeys; // of people who have another one now
    // Has to come before the loop, because WasDeletedTwin reads these counts.
    CountTwins();
    for (const TNamed &person : who_.Named()) {
      const bool isInList = person.Old != None || IsInList(person.Before);
      // Without a remembered text nobody can tell who was there before the tables. Whoever is in
      // the list then counts as such if a table completes it, else as brought by the tables.
      const bool wasInList = before_.IsKnown() ? before_.WasInList(person.Before, isInList) : completes_ && isInList;
      const bool isDeletedTwin = WasDeletedTwin(person);
      std::string key = isDeletedTwin && HasIt(person, reached) ? person.Before : person.Key;
      const bool wasDeleted = before_.WasDeleted(person.Before, isInList) || isDeletedTwin || IsOneOfDeleted(person);
      const bool isOther = wasDeleted && !isDeletedTwin && IsAtAddressOfDeleted(person);
      if (isOther) gone.Alike.push_back(person.Address);
      // Deleted people get no row, but they still go into `now` below, so that they remain known.
      // Who has no address gets his row even so.
      if (person.Address.empty() || !wasDeleted || isOther) {
        const TRow row = Add(person, list, reached);
        // Add may have written the former key into the row, and `now` must speak of the key that
        // stands there.
        if (!row.IsEmptyField(md5_)) key = row.GetField(md5_);
        // A newcomer has no row, and neither the list nor the remembered text has his key. One
        // deleted candidate is enough to put him into Alike; only without one is it asked whether
        // he is nameless.
        if (person.Old == None && !IsInList(person.Key) && !before_.Has(person.Key)) {
          if (std::ranges::any_of(person.Perhaps, [this](const auto *known) { return IsDeleted(known->Key); }))
            gone.Alike.push_back(person.Address);
          else if (who_.IsNameless(person)) gone.Nameless.push_back(person.Address);
        }
        if (person.IsNumbered && person.IsNew)
          for (const auto *known : person.Perhaps) gone.Renumbered.push_back({known->Key, person.Address});
        // Only people with an old row get here, since HasIt is true for the others: that row
        // counts as a successor at the former address, so the message there wasn't his.
        if (person.Before != person.Key && reached.HasReceived(person.Before) && !HasIt(person, reached))
          gone.Unreached.push_back({person.Before, person.Address});
        NoteMoved(person, moved);
      }
      now.Add(key, wasInList, person.Table);
      const TRenewedPeople::TKnown known{key, who_.KnownOf(person).Text()};
      for (const std::string &number : person.Numbers) now.SetNumber(number, known);
      if (person.Before != key) formerKeys.insert(person.Before);
    }
    // Nameless newcomers matter only while somebody deleted has gone from the tables as well. This
    // is asked before AddFormer, while `now` holds only those who are named this time.
    if (!gone.Nameless.empty() && !before_.HasNamed([&](const std::string &key) {
          return IsDeleted(key) && !now.Has(key) && !formerKeys.contains(key);
        }))
      gone.Nameless.clear();
    now.AddFormer(before_, formerKeys);
    const TTypedColumns typed(old_, infos_);
    for (int row = 0; row < old_.GetCount(); ++row) {
      // An old row is met, stays, or is taken out. It is dropped without a word when `now` still
      // names its key, since that person hasn't left.
      if (who_.IsMet(row)) {
        ++gone.Before;
      } else if (const std::string beside = KeptBeside(row); !beside.empty() || Stays(row)) {
        list.AddLine(old_.Get(row).TabLine());
        if (!beside.empty()) now.Keep(beside);
        ++gone.Staying;
      } else if (const std::string key = who_.KeyOf(row); !now.IsNamed(key)) {
        now.TakeOut(key, typed.Of(old_.Get(row)));
        gone.Addresses.emplace_back(old_.Get(row).GetField(email_));
      }
    }
    gone.Before += gone.Addresses.size();
    renewed = now.Text();
    return list;
  }

private:
  /// Those columns of the tables that fill none here: of "first_name" and "last_name" the old "name" takes but one.
  void AddNames(TDataList &list) {
    for (size_t table = 0; table < infos_.size(); ++table) {
      const TDataList &people = who_.People(table);
      for (const int column : people.Fields().OfNames())
        if (who_.Fillings()[table].FieldOf(column) == None) {
          const bool isFirst = people.GetFieldContent(column) == ContentKind::FirstName;
          // LineOf appends values in the order of names_, so a column and its entry have to be
          // added together.
          list.InsertColumn(-1, FieldType::Str, isFirst ? ContentKind::FirstName : ContentKind::LastName, "");
          names_.emplace_back(table, column);
        }
    }
  }

  bool IsInList(const std::string &key) const { return who_.RowOf(key) != None; }
  bool IsDeleted(const std::string &key) const { return before_.WasDeleted(key, IsInList(key)); }
  /// Father and son were, and nobody can tell which of them he is.
  bool IsOneOfDeleted(const TNamed &person) const {
    // If one of two candidates is still there, this is false and he gets his row. The test for
    // emptiness is needed because all_of is true of nothing.
    return !person.IsNew && !person.Perhaps.empty() &&
           std::ranges::all_of(person.Perhaps, [this](const auto *known) { return IsDeleted(known->Key); });
  }

  /// Somebody else has it now, or had it since he left, by their names.
  bool IsAtAddressOfDeleted(const TNamed &person) {
    const std::vector<std::string> names =
        NameWords(who_.Fillings()[person.Table].NamesOfAnswer(who_.AnswerOf(person)));
    if (names.empty()) return false;
    if (known_.empty())
      for (const auto &[number, known] : before_.Numbers()) known_.emplace(known.Key, known.Traits);
    const auto [first, end] = known_.equal_range(person.Before);
    const auto isHe = [&](const auto &known) {
      return std::ranges::all_of(
          names, [&](const std::string &name) { return CountCommonTraits(TTraits(name).Text(), known.second) > 0; });
    };
    // Who hasn't moved is another only if nobody known there fits his names; who has moved, as
    // soon as one of them doesn't fit. With two known and one fitting, the first stays deleted and
    // the second gets a row.
    return first != end &&
           (person.Before == person.Key ? std::none_of(first, end, isHe) : !std::all_of(first, end, isHe));
  }

  /// Several people have one address, and fewer of them stand in the list: one at least, who has it still, or the same new one.
  void CountTwins() {
    const auto both = [](const TNamed &person) {
      return person.Before + '\t' + person.Key;
    }; // they may have moved together
    std::unordered_set<std::string> present;
    for (const TNamed &person : who_.Named())
      if (person.Old != None) present.insert(both(person));
    // Marks only addresses where somebody without a row shares both keys with one who has a row.
    // The last loop then counts everybody there, with or without a row.
    for (const TNamed &person : who_.Named())
      if (person.Old == None && IsInList(person.Before) && present.contains(both(person))) twins_[person.Before] = 0;
    if (twins_.empty()) return;
    for (const TNamed &person : who_.Named())
      if (const auto twin = twins_.find(person.Before); twin != twins_.end()) ++twin->second;
  }
  bool WasDeletedTwin(const TNamed &person) const {
    // With two rows remembered and two people named, the one without a row must have had one that
    // was deleted. With three named, one may be new, so nobody counts as deleted by this rule.
    const auto twin = person.Old == None ? twins_.find(person.Before) : twins_.end();
    return twin != twins_.end() && twin->second <= before_.RowsOf(person.Before);
  }

  /// At his former address, unless that was somebody else's then.
  bool HasIt(const TNamed &person, const TReachedPeople &reached) const {
    return person.Before != person.Key && reached.HasReceived(person.Before) &&
           (person.Old == None || !reached.IsSuccessor(person.Before, old_.Get(person.Old)));
  }

  /// The message at this address, which he shared. `row` is his now.
  bool WasForOthers(const TNamed &person, const std::string &key, const TRow &row, TReachedPeople &reached) const {
    // These are rows of the old list. If there are none, or one of them is a successor at this key
    // himself, the message isn't ascribed to them and `row` stays unmarked.
    const std::vector<int> others = who_.WhoseCopyWas(person, key);
    if (others.empty() ||
        std::ranges::any_of(others, [&](int other) { return reached.IsSuccessor(key, old_.Get(other)); }))
      return false;
    reached.NoteSuccessor(key, row); // else the next send takes him for one who has it
    return true;
  }

  /// Who has the campaign from his former address keeps its key, and so what is known of him.
  TRow Add(const TNamed &person, TDataList &list, TReachedPeople &reached) {
    const bool hasIt = HasIt(person, reached);
    const bool isShared = hasIt && who_.IsNamed(person.Before); // by whoever has his former address now
    // The program's own columns come from the former key, unless somebody else is named at that
    // address now. Then the key stays with that one, and only the sent column tells that this
    // person has the campaign.
    const TRow row = list.AddLine(LineOf(person, hasIt && !isShared ? person.Before : person.Key));
    if (isShared) {
      row.SetField(old_.GetFieldByContent(ContentKind::Sent), SentStateText(SentState::Sent));
    } else if (hasIt) {
      row.SetField(md5_, person.Before);
      reached.Restore(row);
    } else if (person.Old == None && person.Before == person.Key && reached.HasReceived(person.Key)) {
      WasForOthers(person, person.Key, row, reached); // it stays so when he moves, too
    } else if (!person.IsNew && std::ranges::all_of(person.Perhaps, [&](const auto *known) {
                 return reached.HasReceived(known->Key) && !WasForOthers(person, known->Key, row, reached);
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
    // The old row gives the address as it was written; without a row the key must do, if it is one
    // made of an address. A change of case alone is no move.
    const std::string former(person.Old == None ? person.Before : old_.Get(person.Old).GetField(email_));
    if ((IsEmail(former) || IsKeyOfAddress(former)) && !EqualNoCase(former, person.Address))
      moved.push_back({former, person.Address});
  }

  /// `known`: the key of which the program's own columns speak.
  const std::string &LineOf(const TNamed &person, const std::string &known) {
    const TFilledColumns &filling = who_.Fillings()[person.Table];
    const TRow answer = who_.AnswerOf(person);
    // This may be another row than his own: the program's columns follow the key, the typed ones
    // follow the person.
    const int first = who_.RowOf(known);
    const bool cameFromOther = before_.CameFromOther(person.Before, person.Table);
    const std::string_view typed = person.Old == None ? TypedFor(person) : "";
    const bool isSuccessor = who_.IsSuccessor(person);
    const std::vector<int> names = who_.KeepsNames(person) ? old_.Fields().OfNames() : std::vector<int>();
    const int others = tables_[person.Table].Others;
    const std::string_view beside = others < 0 ? "" : answer.GetField(others);
    line_.clear();
    // The first source that fits fills the field, so the order of the tests decides: names that
    // are to be kept win over the table, and the table wins over what stood in the old row.
    for (int field = 0; field < old_.GetfieldCount(); ++field) {
      if (field) line_ += '\t';
      if (field == email_) line_ += person.Address;
      else if (std::ranges::find(names, field) != names.end()) line_ += old_.Get(person.Old).GetField(field);
      else if (filling[field] != None) line_ += answer.GetField(filling[field]);
      else if (field == others_ && !beside.empty()) line_ += beside;
      else if (old_.Fields()[field].IsOwn()) { // what is known of the address
        if (first != None) line_ += old_.Get(first).GetField(field);
      } else if (person.Old == None) {
        line_ += ValueOf(typed, old_.getFieldCaption(field));
      } else if (!isSuccessor && !(cameFromOther && IsFilled(field))) {
        // What another table filled the last time is not his own addition, so it stays empty when
        // this table doesn't fill it. Nor does a successor take over what was typed for the one
        // before him.
        line_ += old_.Get(person.Old).GetField(field);
      }
    }
    // The tab is written for columns of other tables, too, else the values behind them would slip
    // to the left.
    for (const auto &[table, column] : names_) {
      line_ += '\t';
      if (table == person.Table) line_ += answer.GetField(column);
    }
    return line_;
  }

  /// For whom no row is left. Others may live behind the same address, or have his number now.
  std::string_view TypedFor(const TNamed &person) const {
    const bool isSure = person.Before == person.Key && !IsInList(person.Key);
    const TTraits traits = who_.TraitsOf(person);
    // If it is sure who he is, half of his traits suffice, rounded up; otherwise it takes more
    // than half. Of four traits that makes 2 or 3, of three traits 2 either way.
    return before_.TypedFor(person.Before, traits.Text(), isSure ? (traits.Count() + 1) / 2 : traits.Count() / 2 + 1);
  }
  static std::string_view ValueOf(std::string_view typed, std::string_view caption) {
    while (!typed.empty()) {
      const std::string_view name = TakeField(typed), value = TakeField(typed);
      if (name == caption) return value;
    }
    return "";
  }

  bool IsFilled(int field) const {
    return std::ranges::any_of(who_.Fillings(),
                               [field](const TFilledColumns &filling) { return filling[field] != None; });
  }

  /// The key of his own address, when somebody has added him there and the tables know him at a former one.
  std::string KeptBeside(int row) const {
    const std::string_view address = old_.Get(row).GetField(email_);
    std::string key = address.empty() ? "" : KeyOfAddress(address, old_);
    // A key that the tables name gets its row from them, so it isn't kept a second time.
    return key != who_.KeyOf(row) && before_.IsKeptBeside(key) && !who_.IsNamed(key) ? key : "";
  }

  bool Stays(int row) const {
    const std::string key = who_.KeyOf(row);
    // Without a remembered text all unmet rows stay if a table completes the list, else only those
    // without a key. With one, only those go who came by the tables alone.
    if (!before_.IsKnown()) return completes_ || old_.Get(row).IsEmptyField(md5_);
    return !before_.CameAlone(key);
  }

  const TDataList &old_;
  const std::span<const TFetchedTable> tables_;
  const std::vector<TAutoUpdateListInfos> infos_;
  const TWhoIsWho &who_;
  const TRenewedPeople &before_;
  const int email_, md5_, others_;
  const bool completes_;
  std::unordered_multimap<std::string_view, std::string_view> known_; // traits by key, once somebody asks
  std::unordered_map<std::string, int> twins_;                        // how many are named now
  std::vector<std::pair<size_t, int>> names_;                         // table and column of those behind the list's own
  std::string line_;
};

} // namespace

TDataList RefreshedList(const TDataList &old, std::span<const TFetchedTable> tables, std::string &renewed,
                        TReachedPeople &reached, std::vector<TMovedPerson> &moved, TUnnamedPeople &gone) {
  const TWhoIsWho who(old, tables, renewed);
  return TNewList(old, tables, who).Make(renewed, reached, moved, gone);
}

void ForgetFormerKeys(TDataList &list, std::string &renewed) {
  const std::vector<TRow> moved = RowsWithForeignKeys(list, false);
  if (moved.empty()) return;
  const int email = list.GetFieldByContent(ContentKind::Email), md5 = list.GetFieldByContent(ContentKind::Md5);
  std::vector<std::pair<std::string, std::string>> keys; // former and present ones
  for (const TRow &row : moved) {
    keys.emplace_back(row.GetField(md5), KeyOfAddress(row.GetField(email), list));
    row.SetField(md5, keys.back().second);
  }
  // Only now do all moved rows have their present keys, so a former key that is found here is
  // still used by another row.
  std::unordered_set<std::string_view> present;
  for (const TRow row : list.Rows()) present.insert(row.GetField(md5));
  TRenewedPeople people(renewed);
  for (const auto &[former, key] : keys)
    if (!people.IsKeptBeside(key)) people.Rename(former, key, present.contains(former));
  renewed = people.Text();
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
    // All rows before `first` pass here before the first Add, so CameAlone answers from the text
    // as it was given.
    if (i < first) {
      if (!named.CameAlone(key)) own.insert(key);
      continue;
    }
    named.Add(key, own.contains(key), table);
    people.Rows.push_back(row);
    keys.push_back(key);
  }
  people.Keys.assign(keys.begin(), keys.end());
  KnowNumbers(named, NumbersOf(infos, table, filling, people), filling, people);
  return named.Text();
}
