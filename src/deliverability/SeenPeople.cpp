#include "deliverability/SeenPeople.h"
#include "data/SentState.h"
#include "recipients/Namesakes.h"
#include "recipients/PersonNumbers.h"
#include "recipients/SameValues.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <iterator>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace {

/// How the people of a list are known.
class TPeopleOfList {
public:
  explicit TPeopleOfList(const TDataList &list) : names_(ColumnsOfNames(list)) {
    for (int field = 0; field < list.GetfieldCount(); ++field)
      if (list.GetFieldContent(field) == ContentKind::None && NumbersPeople(list.getFieldCaption(field)))
        telling_.push_back(field);
    for (const ContentKind kind : {ContentKind::City, ContentKind::BirthDate, ContentKind::Phone, ContentKind::Mobile,
                                   ContentKind::Address, ContentKind::Company}) // most lists have a town
      if (const int field = list.GetFieldByContent(kind); field >= 0) telling_.push_back(field);
  }

  /// A digest for his names, and for each thing that is known beside them. Those come first by which he may be a namesake.
  const std::vector<uint64_t> &Of(const TRow &row) {
    constexpr size_t enough = 5;
    found_.clear();
    perhaps_.clear();
    anyNumber_ = 0;
    std::vector<std::string_view> names;
    for (const int field : names_) names.push_back(row.GetField(field));
    const std::vector<std::string> words = NameWords(names);
    if (words.size() < 2) return found_;
    const std::string all = Joined(words);
    const TNameParts parts = NameParts(row, names_);
    const std::vector<std::string> firstNames = NameWords({parts.First});
    std::vector<uint64_t> further;                      // by each of his names: one of them may change
    perhaps_.push_back(SeenPerson(all, SeenBy::Value)); // who moves home keeps no more
    std::vector<std::string> shorter = WithOneLastName(NameWords({parts.Last}), words);
    std::vector<std::string> plain;
    for (const std::string &word : words) plain.push_back(InPlainLetters(word));
    if (plain != words) {
      std::ranges::sort(plain);
      shorter.push_back(Joined(plain));
      perhaps_.push_back(SeenPerson(shorter.back(), SeenBy::Value));
    }
    for (const int field : telling_) {
      const std::string_view value = TrimView(row.GetField(field));
      if (value.empty() || found_.size() == enough) continue;
      const ContentKind kind = row.Table().GetFieldContent(field);
      if (!anyNumber_ && kind == ContentKind::None) {
        anyNumber_ = SeenPerson(all, SeenBy::AnyNumber);
        constexpr size_t running = 3; // digits: each list has a 39, and perhaps an Anna
        if (value.size() < running) further.push_back(SeenPerson(With(all, value), SeenBy::Number));
        else
          for (const std::string &word : words) further.push_back(SeenPerson(With(word, value), SeenBy::Number));
        continue;
      }
      if (kind == ContentKind::Phone || kind == ContentKind::Mobile) // who marries keeps it, and the first name
        for (const std::string &word : firstNames) further.push_back(SeenPerson(With(word, value), SeenBy::Value));
      else {
        found_.push_back(SeenPerson(With(all, value), SeenBy::Value));
        for (const std::string &names : shorter) perhaps_.push_back(SeenPerson(With(names, value), SeenBy::Value));
      }
    }
    found_.insert(found_.end(), further.begin(), further.end());
    found_.insert(found_.begin(), perhaps_.begin(), perhaps_.end());
    return found_;
  }
  /// Of the same row: how many those are.
  size_t CountPerhaps() const { return perhaps_.size(); }
  /// Of the same row: that somebody of these names has a number; 0 without one.
  uint64_t AnyNumber() const { return anyNumber_; }

private:
  /// "Garçon-Petit" was Garçon before she married.
  static std::vector<std::string> WithOneLastName(const std::vector<std::string> &lastNames,
                                                  const std::vector<std::string> &words) {
    std::vector<std::string> all;
    for (const std::string &last : lastNames) {
      std::vector<std::string> names;
      std::ranges::copy_if(words, std::back_inserter(names), [&](const std::string &word) {
        return word == last || !std::ranges::binary_search(lastNames, word);
      });
      if (names.size() > 1 && names.size() < words.size()) all.push_back(Joined(names));
    }
    return all;
  }
  /// "Jaeger" is "Jäger" in the list of a till, and "Mª" is María.
  static std::string InPlainLetters(std::string_view word) {
    std::string plain;
    for (size_t i = 0; i < word.size(); ++i) {
      const std::string_view two = word.substr(i, 2);
      const bool isOne = two == "ae" || two == "oe" || two == "ue" || two == "ss", isSharp = two == "ß";
      if (word[i] != '.') plain += isSharp ? 's' : word[i];
      i += isOne || isSharp;
    }
    return plain == "ma" ? "maria" : plain == "fco" ? "francisco" : plain;
  }
  static std::string Joined(const std::vector<std::string> &words) {
    std::string all;
    for (const std::string &word : words) all.append(word) += ' ';
    return all;
  }
  static std::string With(std::string names, std::string_view value) {
    AppendCompared(names += ' ', value);
    return names;
  }

  std::vector<int> names_, telling_;
  std::vector<uint64_t> found_, perhaps_;
  uint64_t anyNumber_ = 0;
};

/// Everybody in a list, and who has a number there.
struct TPeopleHere {
  std::vector<TSeenAddress> People;                    // sorted
  std::vector<std::pair<uint64_t, uint64_t>> Numbered; // address and AnyNumber, sorted: couples share an address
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
    }
    std::ranges::sort(People);
    People.erase(std::ranges::unique(People).begin(), People.end());
    std::ranges::sort(Numbered);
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
};

} // namespace

/// `alike`: by what somebody is known, and his other address, by the one that he has here.
static void AddAlike(const TDataList &list, const std::unordered_multimap<uint64_t, TSeenAddress> &alike,
                     std::vector<TAlikePerson> &found) {
  constexpr int small = 2000; // of so few people hardly two have the same names
  const int email = list.GetFieldByContent(ContentKind::Email);
  TPeopleOfList people(list);
  for (const TRow row : list.Rows()) {
    const auto [first, end] = alike.equal_range(SeenAddress(row.GetField(email)));
    if (first == end || IsSent(row)) continue;
    const std::vector<uint64_t> &known = people.Of(row);
    if (known.empty()) continue;
    const std::span<const uint64_t> telling =
        std::span(known).subspan(list.GetCount() > small ? people.CountPerhaps() : 0);
    for (const auto &[address, other] : std::ranges::subrange(first, end))
      if (std::ranges::find(telling, other.Person) != telling.end())
        found.push_back({std::string(TrimView(row.GetField(email))), other.Address});
  }
}

TMetPeople MeetPeople(const TDataList &list, const std::vector<std::string> &asked, TSeenAddresses &seen) {
  std::unordered_map<uint64_t, std::string_view> saidNo, otherOf; // by address
  std::unordered_multimap<uint64_t, TSeenAddress> alike;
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
        if (const uint64_t address = each.Address & ~TSeenAddresses::Beside; !here.Addresses.contains(address))
          numbered.insert(address);
    const bool areMany =
        TSeenAddresses::AreMany(kind, std::span(first, end), saidNo) || TSeenAddresses::AreMany(kind, known, saidNo);
    for (const TSeenAddress &person : std::ranges::subrange(first, end)) {
      const auto before = std::ranges::find(
          known, person.Address, [](const TSeenAddress &each) { return each.Address & ~TSeenAddresses::Beside; });
      const bool isKnown = before != known.end(), isMark = kind == SeenBy::AnyNumber;
      const uint64_t beside = known.empty() && end - first > 1 && !isMark ? TSeenAddresses::Beside : 0;
      if (!isKnown) added.push_back({person.Person, person.Address | beside});
      if (isMark || areMany || (isKnown && before->Address & TSeenAddresses::Beside) || saidNo.contains(person.Address))
        continue;
      for (const TSeenAddress &other : known) {
        if (other.Address == person.Address || other.Address & TSeenAddresses::Beside || here.HasOther(other)) continue;
        const auto no = saidNo.find(other.Address);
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
    if (!numbered.contains(other.Address)) alike.emplace(address, other);
  std::ranges::sort(added);
  seen.Add(added);

  TMetPeople met{.AreNew = !added.empty()};
  const int email = list.GetFieldByContent(ContentKind::Email);
  if (!otherOf.empty())
    for (const TRow row : list.Rows())
      if (const auto other = otherOf.find(SeenAddress(row.GetField(email))); other != otherOf.end())
        met.Others.emplace(other->second, TrimView(row.GetField(email)));
  if (!alike.empty()) AddAlike(list, alike, met.Alike);
  for (const TAlikePerson &person : met.Alike)
    if (const auto no = saidNo.find(person.Other); no != saidNo.end()) met.Others.emplace(no->second, person.Address);
  return met;
}
