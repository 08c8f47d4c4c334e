// Lists that come anew by hand: a shop writes its file each month. Their people are known by the numbers that they have there,
// also who has another address since, and who was deleted here in between.
//
// A list may as well be of quite other people, so that a column counts only when it has the same numbers beside the same
// addresses in both.
#pragma once
#include "data/DataList.h"
#include "data/ImportedList.h"
#include "recipients/RenewedPeople.h"
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// One customer number and one name at two addresses: a row with a former one, and the latest row with the other. Of those that
/// count. Who is `current` comes before later ones; of others with his number a birthday or a street tells as much as the name.
using TIsRow = std::function<bool(const TRow &)>;
std::vector<std::pair<TRow, TRow>> RowsAtTwoAddresses(const TDataList &list, const TIsRow &counts,
                                                      const TIsRow &isCurrent = {});

class TNumberedPeople {
public:
  /// `known`: the text of those before, or of whom databases have named.
  explicit TNumberedPeople(std::string_view known) : people_(known) { people_.KeepNumbers(); }
  bool IsEmpty() const { return people_.Numbers().empty(); }
  void Add(const TDataList &list);
  /// By the keys of their former addresses. `perhaps`: who has one's number, while nothing else tells whether he is the same.
  /// `successors`: who has moved to an address that was somebody else's.
  std::vector<TMovedPerson> MovedIn(const TDataList &now, std::vector<TMovedPerson> &perhaps,
                                    std::vector<TMovedPerson> &successors) const;
  /// For TRenewedPeople: nothing but their numbers.
  std::string Text() const { return people_.Text(); }

private:
  TRenewedPeople people_;
};
