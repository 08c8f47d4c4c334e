#include "recipients/SeenPeople.h"
#include "recipients/PersonNumbers.h"
#include "recipients/SameValues.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <bit>
#include <cstring>
#include <unordered_map>
#include <unordered_set>

namespace {

constexpr std::ptrdiff_t MostAlike = 2; // "Anne Martin" of Paris may be many people

uint64_t Digest(std::string_view text) { // FNV-1a: the same on every machine
  uint64_t digest = 14695981039346656037u;
  for (const unsigned char letter : text) digest = (digest ^ letter) * 1099511628211u;
  return digest;
}

constexpr uint64_t Beside = 1; // another address of the same person, or namesake, was seen together with this one

uint64_t AddressDigest(std::string_view address) { return Digest(LowerText(TrimView(address))) & ~Beside; }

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

  struct TNumber {
    uint64_t Person = 0; // by his names and his number
    uint64_t Has = 0;    // that somebody of these names has one
  };
  /// A digest for each thing that is known beside the names.
  const std::vector<uint64_t> &Of(const TRow &row) {
    constexpr size_t enough = 5;
    found_.clear();
    number_ = {};
    std::vector<std::string_view> names;
    for (const int field : names_) names.push_back(row.GetField(field));
    const std::vector<std::string> words = NameWords(names);
    if (words.size() < 2) return found_;
    known_.clear();
    for (const std::string &word : words) known_.append(word) += ' ';
    const size_t nameEnd = known_.size();
    for (const int field : telling_) {
      const std::string_view value = TrimView(row.GetField(field));
      if (value.empty() || found_.size() == enough) continue;
      AppendCompared(known_, value);
      found_.push_back(Digest(known_));
      known_.resize(nameEnd);
      const bool isNumber = row.Table().GetFieldContent(field) == ContentKind::None;
      if (isNumber && !number_.Person) number_ = {found_.back(), Digest(known_ + "#")};
    }
    return found_;
  }
  /// Of the same row.
  const TNumber &Number() const { return number_; }

private:
  std::vector<int> names_, telling_;
  std::string known_;
  std::vector<uint64_t> found_;
  TNumber number_;
};

/// Everybody in a list, and the numbers by address.
struct TMetPeople {
  std::vector<TSeenPerson> People;                              // sorted
  std::unordered_map<uint64_t, TPeopleOfList::TNumber> Numbers; // couples share an address
  std::unordered_set<uint64_t> Marks;                           // that somebody of these names has a number

  explicit TMetPeople(const TDataList &list) {
    const int email = list.GetFieldByContent(ContentKind::Email);
    TPeopleOfList people(list);
    for (const TRow row : list.Rows()) {
      if (!IsEmail(row.GetField(email))) continue;
      const uint64_t address = AddressDigest(row.GetField(email));
      const std::vector<uint64_t> &known = people.Of(row);
      for (const uint64_t person : known) People.push_back({person, address});
      if (const TPeopleOfList::TNumber &number = people.Number(); number.Person) {
        People.push_back({number.Has, address});
        Marks.insert(number.Has);
        for (const uint64_t person : known) Numbers.emplace(Both({person, address}), number);
      }
    }
    std::ranges::sort(People);
    People.erase(std::ranges::unique(People).begin(), People.end());
  }
  static uint64_t Both(const TSeenPerson &person) { return std::rotl(person.Person, 1) ^ person.Address; }
  TPeopleOfList::TNumber NumberOf(const TSeenPerson &person) const {
    const auto found = Numbers.find(Both(person));
    return found == Numbers.end() ? TPeopleOfList::TNumber() : found->second;
  }
};

} // namespace

TSeenPeople::TSeenPeople(std::string_view stored) : seen_(stored.size() / sizeof(TSeenPerson)) {
  if (!seen_.empty()) std::memcpy(seen_.data(), stored.data(), seen_.size() * sizeof(TSeenPerson));
  if (!std::ranges::is_sorted(seen_)) seen_.clear(); // not ours
}

std::string TSeenPeople::Text() const {
  return {reinterpret_cast<const char *>(seen_.data()), seen_.size() * sizeof(TSeenPerson)};
}

std::set<std::pair<std::string, std::string>> TSeenPeople::Meet(const TDataList &list,
                                                                const std::vector<std::string> &asked) {
  std::unordered_map<uint64_t, std::string_view> saidNo, otherOf; // by address
  for (const std::string &address : asked) saidNo.emplace(AddressDigest(address), address);
  const TMetPeople met(list);
  std::vector<TSeenPerson> added;
  for (auto first = met.People.begin(); first != met.People.end();) {
    const auto end = std::ranges::upper_bound(first, met.People.end(), first->Person, {}, &TSeenPerson::Person);
    const auto known = std::ranges::equal_range(seen_, first->Person, {}, &TSeenPerson::Person);
    const bool areMany = end - first > MostAlike || std::ssize(known) > MostAlike;
    for (const TSeenPerson &person : std::ranges::subrange(first, end)) {
      const TPeopleOfList::TNumber number = met.NumberOf(person);
      const bool isMark = met.Marks.contains(person.Person);
      const auto before =
          std::ranges::find(known, person.Address, [](const TSeenPerson &each) { return each.Address & ~Beside; });
      const bool isKnown = before != known.end();
      if (!isKnown) added.push_back({person.Person, person.Address | (known.empty() && end - first > 1 && !isMark)});
      if (isMark || areMany || (isKnown && before->Address & Beside) || saidNo.contains(person.Address)) continue;
      const bool mayDiffer = number.Has && person.Person != number.Person; // he shares something else than the number
      for (const TSeenPerson &other : known)
        if (const auto no = saidNo.find(other.Address);
            no != saidNo.end() &&
            !(mayDiffer && std::ranges::binary_search(seen_, TSeenPerson{number.Has, other.Address})))
          otherOf.emplace(person.Address, no->second);
    }
    first = end;
  }
  hasChanged_ |= !added.empty();
  const auto before = static_cast<std::ptrdiff_t>(seen_.size());
  seen_.insert(seen_.end(), added.begin(), added.end());
  std::inplace_merge(seen_.begin(), seen_.begin() + before, seen_.end());

  std::set<std::pair<std::string, std::string>> found;
  const int email = list.GetFieldByContent(ContentKind::Email);
  if (!otherOf.empty())
    for (const TRow row : list.Rows())
      if (const auto other = otherOf.find(AddressDigest(row.GetField(email))); other != otherOf.end())
        found.emplace(other->second, TrimView(row.GetField(email)));
  return found;
}
