#include "deliverability/lists/SeenAddresses.h"
#include "deliverability/lists/UnsettledPeople.h"
#include <algorithm>
#include <cstring>
#include <map>

namespace {

constexpr std::string_view mark = "People seen, 2\r\n";
constexpr uint64_t kinds = 3; // the lowest bits of what people are known by

uint64_t Digest(std::string_view text) { // FNV-1a: the same on every machine
  uint64_t digest = 14695981039346656037u;
  for (const unsigned char letter : text) digest = (digest ^ letter) * 1099511628211u;
  return digest;
}

uint64_t AddressOf(const TSeenAddress &seen) { return seen.Address & ~TSeenAddresses::Beside; }

} // namespace

uint64_t SeenPerson(std::string_view known, SeenBy by) { return (Digest(known) & ~kinds) | static_cast<uint64_t>(by); }

uint64_t InOtherForm(uint64_t person) { return person ^ static_cast<uint64_t>(SeenBy::Short); }

SeenBy KindOfSeen(uint64_t person) { return static_cast<SeenBy>(person & kinds); }

uint64_t SeenAddress(std::string_view who) { return Digest(KeyOfPerson(who)) & ~TSeenAddresses::Beside; }

TSeenAddresses::TSeenAddresses(std::string_view stored) {
  if (!stored.starts_with(mark)) return;
  stored.remove_prefix(mark.size());
  seen_.resize(stored.size() / sizeof(TSeenAddress));
  if (!seen_.empty()) std::memcpy(seen_.data(), stored.data(), seen_.size() * sizeof(TSeenAddress));
  if (!std::ranges::is_sorted(seen_)) seen_.clear();
}

std::string TSeenAddresses::Text() const {
  return std::string(mark).append(reinterpret_cast<const char *>(seen_.data()), seen_.size() * sizeof(TSeenAddress));
}

std::span<const TSeenAddress> TSeenAddresses::Of(uint64_t person) const {
  const auto first = std::ranges::lower_bound(seen_, person, {}, &TSeenAddress::Person);
  return {first, std::ranges::upper_bound(first, seen_.end(), person, {}, &TSeenAddress::Person)};
}

bool TSeenAddresses::Has(const TSeenAddress &seen) const { return std::ranges::binary_search(seen_, seen); }

void TSeenAddresses::Add(const std::vector<TSeenAddress> &sorted) {
  const auto before = static_cast<std::ptrdiff_t>(seen_.size());
  seen_.insert(seen_.end(), sorted.begin(), sorted.end());
  std::inplace_merge(seen_.begin(), seen_.begin() + before, seen_.end());
}

std::unordered_set<uint64_t> TSeenAddresses::OthersOf(const std::unordered_set<uint64_t> &addresses,
                                                      const TPairs &different) const {
  struct TAlike {
    uint64_t One, Other;
    bool HaveNumber; // the same one
  };
  std::vector<TAlike> alike;
  std::map<uint64_t, std::set<uint64_t>> numbered; // by address: that people of these names have numbers there
  const auto eachPerson = [this](const auto &take) {
    for (auto first = seen_.begin(); first != seen_.end();) {
      const auto end =
          std::find_if(first, seen_.end(), [&](const TSeenAddress &seen) { return seen.Person != first->Person; });
      take(std::span(first, end));
      first = end;
    }
  };
  eachPerson([&](std::span<const TSeenAddress> person) {
    const SeenBy kind = KindOfSeen(person.front().Person);
    const bool isShort = kind == SeenBy::Short;
    const std::span<const TSeenAddress> others = isShort ? Of(InOtherForm(person.front().Person)) : person;
    if (kind == SeenBy::AnyNumber || others.size() + isShort < 2 || AreMany(kind, person, addresses) ||
        AreMany(kind, others, addresses))
      return;
    const auto take = [&](const TSeenAddress &one, const TSeenAddress &other) {
      if (addresses.contains(one.Address) && !(other.Address & Beside) && !addresses.contains(other.Address) &&
          !different.contains({one.Address, other.Address}))
        alike.push_back({one.Address, other.Address, kind == SeenBy::Number});
    };
    for (const TSeenAddress &one : person)
      for (const TSeenAddress &other : others) {
        take(one, other);
        if (isShort) take(other, one);
      }
  });
  for (const TAlike &both : alike) numbered[both.One], numbered[both.Other];
  if (!alike.empty())
    eachPerson([&](std::span<const TSeenAddress> person) {
      if (KindOfSeen(person.front().Person) != SeenBy::AnyNumber) return;
      for (const TSeenAddress &seen : person)
        if (const auto known = numbered.find(AddressOf(seen)); known != numbered.end())
          known->second.insert(seen.Person);
    });
  std::unordered_set<uint64_t> others;
  for (const auto &[one, other, haveNumber] : alike)
    if (haveNumber || std::ranges::none_of(numbered[one], [&, &other = other](uint64_t names) {
          return numbered[other].contains(names);
        }))
      others.insert(other);
  return others;
}
