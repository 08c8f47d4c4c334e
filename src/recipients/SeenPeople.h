// Who has another address than in the lists of earlier sends, whatever campaign these belonged to: a newsletter that is begun anew
// doesn't know the lists of the last one, and whoever has said no there would get it at his new address.
//
// "Seen.dat" of the blacklists folder knows people by their names and one thing more, such as a customer number, a birthday or a
// town, and with them their addresses. There are only digests in it.
#pragma once
#include "data/DataList.h"
#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// Digests: of what somebody is known by, and of an address that he has.
struct TSeenPerson {
  uint64_t Person, Address;
  auto operator<=>(const TSeenPerson &) const = default;
};

class TSeenPeople {
public:
  explicit TSeenPeople(std::string_view stored);
  /// Takes in the people of a list, and gives whose other address is among `asked`: that one, and the one that he has here.
  /// Whose customer numbers differ are two, whatever else they share.
  std::set<std::pair<std::string, std::string>> Meet(const TDataList &list, const std::vector<std::string> &asked);
  bool HasChanged() const { return hasChanged_; }
  std::string Text() const;

private:
  std::vector<TSeenPerson> seen_; // sorted
  bool hasChanged_ = false;
};
