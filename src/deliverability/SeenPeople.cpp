#include "deliverability/SeenPeople.h"
#include "recipients/PersonNumbers.h"
#include "recipients/SameValues.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <bit>
#include <unordered_map>

namespace {

/// How the people of a list are known.
class TPeopleOfList {
public:
  explicit TPeopleOfList(const TDataList &list) {
    for (const ContentKind kind : {ContentKind::FirstName, ContentKind::LastName})
      if (const int field = list.GetFieldByContent(kind); field >= 0) names_.push_back(field);
    for (int field = 0; field < list.GetfieldCount(); ++field)
      if (list.GetFieldContent(field) == ContentKind::None && NumbersPeople(list.getFieldCaption(field)))
        telling_.push_back(field);
    for (const ContentKind kind : {ContentKind::City, ContentKind::BirthDate, ContentKind::Phone, ContentKind::Mobile,
                                   ContentKind::Address, ContentKind::Company}) // most lists have a town
      if (const int field = list.GetFieldByContent(kind); field >= 0) telling_.push_back(field);
  }

  /// A digest for his names, and for each thing that is known beside them.
  const std::vector<uint64_t> &Of(const TRow &row) {
    constexpr size_t enough = 6;
    found_.clear();
    anyNumber_ = 0;
    std::vector<std::string_view> names;
    for (const int field : names_) names.push_back(row.GetField(field));
    const std::vector<std::string> words = NameWords(names);
    if (words.size() < 2) return found_;
    const std::string all = Joined(words);
    const std::vector<std::string> firstNames = FirstNames(row, words);
    std::vector<uint64_t> further;                    // by each of his names: one of them may change
    found_.push_back(SeenPerson(all, SeenBy::Value)); // who moves home keeps no more
    for (const int field : telling_) {
      const std::string_view value = TrimView(row.GetField(field));
      if (value.empty() || found_.size() == enough) continue;
      const ContentKind kind = row.Table().GetFieldContent(field);
      if (!anyNumber_ && kind == ContentKind::None) {
        anyNumber_ = SeenPerson(all, SeenBy::AnyNumber);
        for (const std::string &word : words) further.push_back(SeenPerson(With(word, value), SeenBy::Number));
        continue;
      }
      if (kind == ContentKind::Phone || kind == ContentKind::Mobile) // who marries keeps it, and the first name
        for (const std::string &word : firstNames) further.push_back(SeenPerson(With(word, value), SeenBy::Value));
      else found_.push_back(SeenPerson(With(all, value), SeenBy::Value));
    }
    found_.insert(found_.end(), further.begin(), further.end());
    return found_;
  }
  /// Of the same row: that somebody of these names has a number; 0 without one.
  uint64_t AnyNumber() const { return anyNumber_; }

private:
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
  std::vector<uint64_t> found_;
  uint64_t anyNumber_ = 0;
};

/// Everybody in a list, and who has a number there.
struct TPeopleHere {
  std::vector<TSeenAddress> People;                // sorted
  std::unordered_map<uint64_t, uint64_t> Numbered; // couples share an address

  explicit TPeopleHere(const TDataList &list) {
    const int email = list.GetFieldByContent(ContentKind::Email);
    TPeopleOfList people(list);
    for (const TRow row : list.Rows()) {
      if (!IsEmail(row.GetField(email))) continue;
      const uint64_t address = SeenAddress(row.GetField(email));
      const std::vector<uint64_t> &known = people.Of(row);
      for (const uint64_t person : known) People.push_back({person, address});
      if (const uint64_t number = people.AnyNumber()) {
        People.push_back({number, address});
        for (const uint64_t person : known) Numbered.emplace(Both({person, address}), number);
      }
    }
    std::ranges::sort(People);
    People.erase(std::ranges::unique(People).begin(), People.end());
  }
  static uint64_t Both(const TSeenAddress &person) { return std::rotl(person.Person, 1) ^ person.Address; }
  uint64_t AnyNumberOf(const TSeenAddress &person) const {
    const auto found = Numbered.find(Both(person));
    return found == Numbered.end() ? 0 : found->second;
  }
};

} // namespace

TMetPeople MeetPeople(const TDataList &list, const std::vector<std::string> &asked, TSeenAddresses &seen) {
  std::unordered_map<uint64_t, std::string_view> saidNo, otherOf; // by address
  for (const std::string &who : asked) saidNo.emplace(SeenAddress(who), who);
  const TPeopleHere here(list);
  std::vector<TSeenAddress> added;
  for (auto first = here.People.begin(); first != here.People.end();) {
    const auto end = std::ranges::upper_bound(first, here.People.end(), first->Person, {}, &TSeenAddress::Person);
    const std::span<const TSeenAddress> known = seen.Of(first->Person);
    const SeenBy kind = KindOfSeen(first->Person);
    const bool areMany = end - first > TSeenAddresses::MostAlike || std::ssize(known) > TSeenAddresses::MostAlike;
    for (const TSeenAddress &person : std::ranges::subrange(first, end)) {
      const auto before = std::ranges::find(
          known, person.Address, [](const TSeenAddress &each) { return each.Address & ~TSeenAddresses::Beside; });
      const bool isKnown = before != known.end(), isMark = kind == SeenBy::AnyNumber;
      const uint64_t beside = known.empty() && end - first > 1 && !isMark ? TSeenAddresses::Beside : 0;
      if (!isKnown) added.push_back({person.Person, person.Address | beside});
      if (isMark || areMany || (isKnown && before->Address & TSeenAddresses::Beside) || saidNo.contains(person.Address))
        continue;
      const uint64_t number = kind == SeenBy::Number ? 0 : here.AnyNumberOf(person); // another one, if both have any
      for (const TSeenAddress &other : known)
        if (const auto no = saidNo.find(other.Address);
            no != saidNo.end() && !(number && seen.Has({number, other.Address})))
          otherOf.emplace(person.Address, no->second);
    }
    first = end;
  }
  std::ranges::sort(added);
  seen.Add(added);

  TMetPeople met{.AreNew = !added.empty()};
  const int email = list.GetFieldByContent(ContentKind::Email);
  if (!otherOf.empty())
    for (const TRow row : list.Rows())
      if (const auto other = otherOf.find(SeenAddress(row.GetField(email))); other != otherOf.end())
        met.Others.emplace(other->second, TrimView(row.GetField(email)));
  return met;
}
