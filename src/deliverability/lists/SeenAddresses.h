// Who has several addresses, as far as the lists of all campaigns tell: a newsletter that is begun anew doesn't know the lists
// of the last one, and whoever has said no there would get it at his other address.
//
// "Seen.dat" of the blacklists folder knows people by their names, by these and one thing more, such as a birthday or a town,
// and by one name with a customer number or a telephone, which stay when somebody marries; and with them their addresses. There
// are only digests in it. MeetPeople (deliverability/SeenPeople.h) fills it from the list of each send.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

/// By what somebody is known, and an address that he has.
struct TSeenAddress {
  uint64_t Person, Address;
  auto operator<=>(const TSeenAddress &) const = default;
};

/// Somebody in a list who seems to have another address, too: SeenAddress of it.
struct TAlikePerson {
  std::string Address;
  uint64_t Other;
  bool IsRenumbered = false; // there he had another number: he is the same only where a database has entered him anew
};

/// By what somebody is known beside his names. Two who have different numbers are two people, whatever else they share.
/// "Short": by a shorter form of his names, which only the whole name of somebody else is compared with.
enum class SeenBy : uint8_t { Value = 0, AnyNumber = 1, Number = 2, Short = 3 };
uint64_t SeenPerson(std::string_view known, SeenBy by);
/// Of SeenBy::Short and SeenBy::Value: the same as the other one.
uint64_t InOtherForm(uint64_t person);
SeenBy KindOfSeen(uint64_t person);
/// Of an address or of its key.
uint64_t SeenAddress(std::string_view who);

class TSeenAddresses {
public:
  /// "Anne Martin" of Paris may be many people. Those of whom a person has said that they are one don't count.
  template <class TPeople, class TSaidNo> static bool AreMany(SeenBy by, const TPeople &people, const TSaidNo &saidNo) {
    constexpr std::ptrdiff_t most = 2, mostOfOne = 50; // he keeps his number, however often he moves
    if (by == SeenBy::Number || std::ssize(people) <= most) return std::ssize(people) > mostOfOne;
    return std::ranges::count_if(
               people, [&](const TSeenAddress &seen) { return !saidNo.contains(seen.Address & ~Beside); }) > most;
  }
  /// Of an address: another one of the same person, or namesake, was seen together with it.
  static constexpr uint64_t Beside = 1;

  /// What isn't ours counts as nothing.
  explicit TSeenAddresses(std::string_view stored);
  std::string Text() const;
  std::span<const TSeenAddress> Of(uint64_t person) const;
  bool Has(const TSeenAddress &seen) const;
  void Add(const std::vector<TSeenAddress> &sorted);

  /// The other addresses of these people, but for pairs of which somebody has said that they are two.
  using TPairs = std::set<std::pair<uint64_t, uint64_t>>;
  std::unordered_set<uint64_t> OthersOf(const std::unordered_set<uint64_t> &addresses, const TPairs &different) const;

private:
  std::vector<TSeenAddress> seen_; // sorted
};
