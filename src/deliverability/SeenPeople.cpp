#include "deliverability/SeenPeople.h"
#include "data/SentState.h"
#include "recipients/NameForms.h"
#include "recipients/Namesakes.h"
#include "recipients/PersonNumbers.h"
#include "recipients/SameValues.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <iterator>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace {

constexpr int Few = 2000; // of so few people hardly two have the same names
constexpr std::ptrdiff_t MostAskedAbout = 9;

uint64_t WithoutMark(const TSeenAddress &seen) { return seen.Address & ~TSeenAddresses::Beside; }

/// Of somebody with these names at an address, and of nobody else: neither is he found by it.
uint64_t OnlyAt(uint64_t address, uint64_t known) {
  return SeenPerson(std::to_string(known) + ' ' + std::to_string(address), SeenBy::Value);
}

/// "03/04/1950" and "1950-4-3" alike. Empty for other values, and for the 1 January that stands where nobody knows the day.
std::string DayOfBirth(std::string_view value) {
  constexpr size_t parts = 3;
  std::vector<int> numbers;
  for (const std::string &part : ParseTokens(value, " ./-T"))
    if (numbers.size() < parts) numbers.push_back(IsInCharSet(part, "0123456789") ? std::atoi(part.c_str()) % 100 : 0);
  if (numbers.size() < parts || std::ranges::count(numbers, 0) > 0 || std::ranges::count(numbers, 1) > 1) return "";
  std::ranges::sort(numbers);
  std::string day;
  for (const int number : numbers) day += std::to_string(number) + '/';
  return day;
}

/// How the people of a list are known.
class TPeopleOfList {
public:
  explicit TPeopleOfList(const TDataList &list)
      : names_(ColumnsOfNames(list)), birthDate_(list.GetFieldByContent(ContentKind::BirthDate)),
        areFew_(list.GetCount() <= Few) {
    for (int field = 0; field < list.GetfieldCount(); ++field)
      if (list.GetFieldContent(field) == ContentKind::None && NumbersPeople(list.getFieldCaption(field)))
        telling_.push_back(field);
    for (const ContentKind kind :
         {ContentKind::City, ContentKind::Zip, ContentKind::BirthDate, ContentKind::Phone, ContentKind::Mobile,
          ContentKind::Address, ContentKind::Company}) // most lists have a town
      if (const int field = list.GetFieldByContent(kind); field >= 0) telling_.push_back(field);
  }

  /// A digest for his names, and for each thing that is known beside them. Those come first by which he may be a namesake.
  const std::vector<uint64_t> &Of(const TRow &row) {
    constexpr int enough = 5;
    int values = 0;
    found_.clear();
    perhaps_.clear();
    anyNumber_ = born_ = bornThen_ = 0;
    std::vector<std::string_view> names;
    for (const int field : names_) names.push_back(row.GetField(field));
    const TNameParts parts = NameParts(row, names_);
    const TNameForms forms = NameForms(names, parts);
    if (forms.Whole.empty()) return found_;
    if (const std::string day = birthDate_ < 0 ? "" : DayOfBirth(row.GetField(birthDate_)); !day.empty()) {
      born_ = SeenPerson(forms.Initial + " born", SeenBy::Value);
      bornThen_ = SeenPerson(forms.Initial + " born " + day, SeenBy::Value);
    }
    std::vector<uint64_t> further;              // by each of his names: one of them may change
    for (const std::string &form : forms.Whole) // who moves home keeps no more
      perhaps_.push_back(SeenPerson(form, SeenBy::Value));
    if (areFew_)
      for (const std::string &form : forms.Short) perhaps_.push_back(SeenPerson(form, SeenBy::Short));
    for (const int field : telling_) {
      const std::string_view value = TrimView(row.GetField(field));
      if (value.empty() || values == enough) continue;
      const ContentKind kind = row.Table().GetFieldContent(field);
      if (!anyNumber_ && kind == ContentKind::None) {
        anyNumber_ = SeenPerson(forms.Initial, SeenBy::AnyNumber);
        constexpr size_t running = 3; // digits: each list has a 39, and perhaps an Anna
        for (const std::string &name : value.size() < running ? forms.Whole : NameWords(names))
          further.push_back(SeenPerson(With(name, value), SeenBy::Number));
        continue;
      }
      if (kind == ContentKind::Phone || kind == ContentKind::Mobile) { // who marries keeps it, and the first name
        const std::vector<std::string> firstNames = NameWords({parts.First});
        for (const std::string &name : firstNames) further.push_back(SeenPerson(With(name, value), SeenBy::Value));
        if (values > 0) continue;
      }
      for (const std::string &form : forms.Whole) found_.push_back(SeenPerson(With(form, value), SeenBy::Value));
      if (values++ == 0) // there may be many
        for (const std::string &form : forms.Short) found_.push_back(SeenPerson(With(form, value), SeenBy::Short));
    }
    found_.insert(found_.end(), further.begin(), further.end());
    found_.insert(found_.begin(), perhaps_.begin(), perhaps_.end());
    return found_;
  }
  /// Of the same row: how many those are.
  size_t CountPerhaps() const { return perhaps_.size(); }
  /// Of the same row: that somebody of these names has a number; 0 without one.
  uint64_t AnyNumber() const { return anyNumber_; }
  /// Of the same row: that somebody of these names has a birthday, and which; 0 without one.
  uint64_t Born() const { return born_; }
  uint64_t BornThen() const { return bornThen_; }

private:
  static std::string With(std::string names, std::string_view value) {
    AppendCompared(names += ' ', value);
    return names;
  }

  std::vector<int> names_, telling_;
  int birthDate_;
  bool areFew_;
  std::vector<uint64_t> found_, perhaps_;
  uint64_t anyNumber_ = 0, born_ = 0, bornThen_ = 0;
};

/// Everybody in a list, and who has a number there.
struct TPeopleHere {
  std::vector<TSeenAddress> People;                    // sorted
  std::vector<std::pair<uint64_t, uint64_t>> Numbered; // address and AnyNumber, sorted: couples share an address
  struct TBirth {
    uint64_t Address, Born, BornThen;
  };
  std::vector<TBirth> Births; // sorted by addresses
  std::unordered_set<uint64_t> Addresses;

  explicit TPeopleHere(const TDataList &list) {
    const int email = list.GetFieldByContent(ContentKind::Email);
    TPeopleOfList people(list);
    for (const TRow row : list.Rows()) {
      if (!IsEmail(row.GetField(email))) continue;
      const uint64_t address = SeenAddress(row.GetField(email));
      Addresses.insert(address);
      const std::vector<uint64_t> &known = people.Of(row);
      for (const uint64_t person : known) People.push_back({person, address});
      if (const uint64_t number = people.AnyNumber()) {
        People.push_back({number, address});
        Numbered.emplace_back(address, number);
      }
      if (people.Born()) {
        Births.push_back({address, people.Born(), people.BornThen()});
        for (const uint64_t known : {people.Born(), people.BornThen()})
          People.push_back({OnlyAt(address, known), address});
      }
    }
    std::ranges::sort(People);
    People.erase(std::ranges::unique(People).begin(), People.end());
    std::ranges::sort(Numbered);
    std::ranges::sort(Births, {}, &TBirth::Address);
  }
  std::span<const TSeenAddress> Of(uint64_t person) const {
    return std::ranges::equal_range(People, person, {}, &TSeenAddress::Person);
  }
  /// Somebody else stands there now: a database may number its people anew.
  bool HasOther(const TSeenAddress &seen) const {
    return Addresses.contains(seen.Address) && !std::ranges::binary_search(People, seen);
  }
  /// Somebody of this address has a number there, too.
  bool IsNumberedAt(uint64_t address, uint64_t other, const TSeenAddresses &seen) const {
    const auto all = std::ranges::equal_range(Numbered, address, {}, &std::pair<uint64_t, uint64_t>::first);
    return std::ranges::any_of(all, [&](const auto &each) { return seen.Has({each.second, other}); });
  }
  /// Who has the names of somebody at the other address has another birthday: father and son.
  bool IsBornOnOtherDay(uint64_t address, uint64_t other, const TSeenAddresses &seen) const {
    const auto all = std::ranges::equal_range(Births, address, {}, &TBirth::Address);
    const auto has = [&](uint64_t known) { return seen.Has({OnlyAt(other, known), other}); };
    return std::ranges::any_of(all, [&](const TBirth &birth) { return has(birth.Born); }) &&
           std::ranges::none_of(all, [&](const TBirth &birth) { return has(birth.BornThen); });
  }
};

} // namespace

using TAlikeByAddress = std::unordered_multimap<uint64_t, TSeenAddress>;

/// `alike`: by what somebody is known, and his other address, by the one that he has here.
static void AddAlike(const TDataList &list, const TAlikeByAddress &alike, bool areRenumbered,
                     std::vector<TAlikePerson> &found) {
  if (alike.empty()) return;
  const int email = list.GetFieldByContent(ContentKind::Email);
  const bool isShort = list.GetCount() <= Few;
  TPeopleOfList people(list);
  std::unordered_set<uint64_t> described; // of whom the list says more than the names
  for (int row = 0; isShort && row < list.GetCount(); ++row)
    if (people.Of(list.Get(row)).size() > people.CountPerhaps())
      described.insert(SeenAddress(list.Get(row).GetField(email)));
  for (const TRow row : list.Rows()) {
    const auto [first, end] = alike.equal_range(SeenAddress(row.GetField(email)));
    if (first == end || IsSent(row)) continue;
    const std::vector<uint64_t> &known = people.Of(row);
    if (known.empty()) continue;
    const auto names = known.begin() + static_cast<std::ptrdiff_t>(people.CountPerhaps());
    for (const auto &[address, other] : std::ranges::subrange(first, end)) {
      // Two who stand here side by side, and have nothing but the names in common, are two.
      const bool areNamesEnough = isShort && (names == known.end() || !described.contains(other.Address));
      if (std::find(areNamesEnough ? known.begin() : names, known.end(), other.Person) != known.end())
        found.push_back({std::string(TrimView(row.GetField(email))), other.Address, areRenumbered});
    }
  }
}

TMetPeople MeetPeople(const TDataList &list, const std::vector<std::string> &asked, TSeenAddresses &seen) {
  std::unordered_map<uint64_t, std::string_view> saidNo, otherOf; // by address
  TAlikeByAddress alike, anew;
  std::vector<std::pair<uint64_t, TSeenAddress>> renumbered; // have another number than there
  std::unordered_set<uint64_t> numbered;                     // former addresses of those whose numbers stand here
  for (const std::string &who : asked) saidNo.emplace(SeenAddress(who), who);
  const TPeopleHere here(list);
  std::vector<TSeenAddress> added;
  for (auto first = here.People.begin(); first != here.People.end();) {
    const auto end = std::ranges::upper_bound(first, here.People.end(), first->Person, {}, &TSeenAddress::Person);
    const std::span<const TSeenAddress> known = seen.Of(first->Person);
    const SeenBy kind = KindOfSeen(first->Person);
    if (kind == SeenBy::Number)
      for (const TSeenAddress &each : known)
        if (const uint64_t address = WithoutMark(each); !here.Addresses.contains(address)) numbered.insert(address);
    const bool isMark = kind == SeenBy::AnyNumber, isShort = kind == SeenBy::Short;
    const auto areMany = [&](std::span<const TSeenAddress> people) {
      return TSeenAddresses::AreMany(kind, people, saidNo);
    };
    // Who may be the same: those of the same whole name, and the others of whom one name is short for the other.
    std::vector<TSeenAddress> perhaps, refusing;
    // Of more namesakes only those who have said no: a question costs less than a message against that.
    const bool areManyHere = !isMark && areMany({first, end});
    const auto add = [&](std::span<const TSeenAddress> people) {
      if (!areManyHere && !areMany(people)) perhaps.insert(perhaps.end(), people.begin(), people.end());
      else if (std::ssize(people) <= MostAskedAbout && end - first <= MostAskedAbout)
        std::ranges::copy_if(people, std::back_inserter(refusing),
                             [&](const TSeenAddress &each) { return saidNo.contains(WithoutMark(each)); });
    };
    const uint64_t otherForm = InOtherForm(first->Person);
    const std::span<const TSeenAddress> inOtherForm =
        isShort || kind == SeenBy::Value ? seen.Of(otherForm) : std::span<const TSeenAddress>();
    const auto isBeside = [](const TSeenAddress &each) { return (each.Address & TSeenAddresses::Beside) != 0; };
    if (!isMark && !(isShort && std::ranges::any_of(known, isBeside))) {
      if (!isShort) add(known);
      add(inOtherForm);
    }
    const auto besideThem = isShort ? std::ssize(here.Of(otherForm)) : end - first - 1;
    const bool areNew = (isShort ? inOtherForm : known).empty();
    for (const TSeenAddress &person : std::ranges::subrange(first, end)) {
      const auto before = std::ranges::find(known, person.Address, WithoutMark);
      const bool isKnown = before != known.end();
      const uint64_t beside = areNew && besideThem > 0 && !isMark ? TSeenAddresses::Beside : 0;
      if (!isKnown) added.push_back({person.Person, person.Address | beside});
      if ((isKnown && isBeside(*before)) || saidNo.contains(person.Address)) continue;
      for (const TSeenAddress &other : refusing)
        if (!isKnown && WithoutMark(other) != person.Address && !here.Addresses.contains(WithoutMark(other)) &&
            !here.IsNumberedAt(person.Address, WithoutMark(other), seen))
          alike.emplace(person.Address, TSeenAddress{person.Person, WithoutMark(other)});
      for (const TSeenAddress &other : perhaps) {
        if (other.Address == person.Address || isBeside(other) || here.HasOther(other)) continue;
        const auto no = saidNo.find(other.Address);
        if (no == saidNo.end() && here.IsBornOnOtherDay(person.Address, other.Address, seen)) continue;
        if (kind != SeenBy::Number && here.IsNumberedAt(person.Address, other.Address, seen)) { // another one, then
          if (!here.Addresses.contains(other.Address))
            renumbered.emplace_back(person.Address, TSeenAddress{person.Person, other.Address});
          continue;
        }
        alike.emplace(person.Address, TSeenAddress{person.Person, other.Address});
        if (no != saidNo.end()) otherOf.emplace(person.Address, no->second);
      }
    }
    first = end;
  }
  for (const auto &[address, other] : renumbered) // without the former one he may have been registered anew
    if (!numbered.contains(other.Address)) anew.emplace(address, other);
  std::ranges::sort(added);
  seen.Add(added);

  TMetPeople met{.AreNew = !added.empty()};
  const int email = list.GetFieldByContent(ContentKind::Email);
  if (!otherOf.empty())
    for (const TRow row : list.Rows())
      if (const auto other = otherOf.find(SeenAddress(row.GetField(email))); other != otherOf.end())
        met.Others.emplace(other->second, TrimView(row.GetField(email)));
  AddAlike(list, alike, false, met.Alike);
  AddAlike(list, anew, true, met.Alike);
  for (const TAlikePerson &person : met.Alike)
    if (const auto no = saidNo.find(person.Other); no != saidNo.end()) met.Others.emplace(no->second, person.Address);
  return met;
}
