#include "recipients/SeenPeople.h"
#include "recipients/PersonNumbers.h"
#include "recipients/SameValues.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cstring>
#include <unordered_map>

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

  struct TKnownBy {
    std::vector<uint64_t> Things; // a digest for each that is known beside the names
    uint64_t Number = 0;          // the one of these that has his number
    uint64_t Numbered = 0;        // that he has one
  };
  const TKnownBy &Of(const TRow &row) {
    constexpr size_t enough = 5;
    found_ = {};
    words_.clear();
    for (const int field : names_)
      for (const std::string_view word : WordsOf(row.GetField(field)))
        if (!IsTitle(word)) AppendCompared(words_.emplace_back(), word);
    if (words_.size() < 2) return found_;
    std::ranges::sort(words_);
    known_.clear();
    for (const std::string &word : words_) known_.append(word) += ' ';
    const size_t names = known_.size();
    for (const int field : telling_) {
      const std::string_view value = TrimView(row.GetField(field));
      if (value.empty() || found_.Things.size() == enough) continue;
      AppendCompared(known_, value);
      found_.Things.push_back(Digest(known_));
      known_.resize(names);
      if (row.Table().GetFieldContent(field) != ContentKind::None || found_.Number) continue;
      found_.Number = found_.Things.back();
      found_.Numbered = Digest(known_ + "#");
    }
    return found_;
  }

private:
  std::vector<int> names_, telling_;
  std::vector<std::string> words_;
  std::string known_;
  TKnownBy found_;
};

} // namespace

TSeenPeople::TSeenPeople(std::string_view stored) : seen_(stored.size() / sizeof(TSeen)) {
  if (!seen_.empty()) std::memcpy(seen_.data(), stored.data(), seen_.size() * sizeof(TSeen));
  if (!std::ranges::is_sorted(seen_)) seen_.clear(); // not ours
}

std::string TSeenPeople::Text() const {
  return {reinterpret_cast<const char *>(seen_.data()), seen_.size() * sizeof(TSeen)};
}

std::set<std::pair<std::string, std::string>> TSeenPeople::Meet(const TDataList &list,
                                                                const std::vector<std::string> &blocked) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  TPeopleOfList people(list);
  std::vector<TSeen> met;
  std::unordered_map<uint64_t, std::pair<uint64_t, uint64_t>> numbers; // by address: TKnownBy's Number and Numbered
  for (const TRow row : list.Rows()) {
    if (!IsEmail(row.GetField(email))) continue;
    const TPeopleOfList::TKnownBy &known = people.Of(row);
    const uint64_t address = AddressDigest(row.GetField(email));
    for (const uint64_t person : known.Things) met.push_back({person, address});
    if (!known.Number) continue;
    met.push_back({known.Numbered, address});
    numbers.emplace(address, std::pair(known.Number, known.Numbered));
  }
  std::ranges::sort(met);
  met.erase(std::ranges::unique(met).begin(), met.end());

  std::unordered_map<uint64_t, std::string_view> saidNo;
  for (const std::string &address : blocked) saidNo.emplace(AddressDigest(address), address);
  std::unordered_map<uint64_t, std::string_view> formerOf;
  std::vector<TSeen> added;
  for (auto first = met.begin(); first != met.end();) {
    const auto end =
        std::ranges::find_if(first, met.end(), [&](const TSeen &other) { return other.Person != first->Person; });
    const auto known = std::ranges::equal_range(seen_, first->Person, {}, &TSeen::Person);
    const auto find = [&](uint64_t address) {
      return std::ranges::find(known, address, [](const TSeen &each) { return each.Address & ~Beside; });
    };
    const bool areMany = end - first > MostAlike || std::ssize(known) > MostAlike;
    for (const TSeen &person : std::ranges::subrange(first, end)) {
      const auto own = numbers.find(person.Address);
      const bool isNumber = own != numbers.end() && own->second.first == person.Person,
                 isNumbered = own != numbers.end() && own->second.second == person.Person;
      const auto seen = find(person.Address);
      const bool isBeside = known.empty() && end - first > 1 && !isNumbered;
      if (seen == known.end()) added.push_back({person.Person, person.Address | isBeside});
      const bool tellsNothing = isNumbered || areMany || (seen != known.end() && seen->Address & Beside);
      if (tellsNothing || saidNo.contains(person.Address)) continue;
      const auto hasOtherNumber = [&](uint64_t other) {
        return own != numbers.end() && !isNumber && std::ranges::binary_search(seen_, TSeen{own->second.second, other});
      };
      for (const TSeen &former : known)
        if (const auto no = saidNo.find(former.Address); no != saidNo.end() && !hasOtherNumber(former.Address))
          formerOf.emplace(person.Address, no->second);
    }
    first = end;
  }
  std::set<std::pair<std::string, std::string>> moved;
  if (!formerOf.empty())
    for (const TRow row : list.Rows())
      if (const auto former = formerOf.find(AddressDigest(row.GetField(email))); former != formerOf.end())
        moved.emplace(former->second, TrimView(row.GetField(email)));
  hasChanged_ |= !added.empty();
  const auto before = static_cast<std::ptrdiff_t>(seen_.size());
  seen_.insert(seen_.end(), added.begin(), added.end());
  std::inplace_merge(seen_.begin(), seen_.begin() + before, seen_.end());
  return moved;
}
