// People write beside an address what they know of it: "dave@x.example - unsubscribed 3/4/2025", "STOP: dave@x.example". That
// may be his "no", and it holds for every row of the list with an address of that cell, such as those that come in with the
// orders of a shop, until somebody has decided: the note is taken out of the cell, or the row deleted.
//
// Whether two addresses are one person's nobody can tell: "ann@x.example (new: ak@y.example) no more mails". Anybody can type into
// the form that fills a list, too. So a cell speaks for a few addresses, whose rows are named before each send, and never for many.
#pragma once
#include "data/DataList.h"
#include <string>
#include <string_view>
#include <unordered_map>

class TNotedAddresses {
public:
  static constexpr size_t MostOfOnePerson = 3;
  explicit TNotedAddresses(const TDataList &list);
  TNotedAddresses(const TDataList &list, int email);
  /// The cell in which this address stands beside a note; empty when there is none. A cell with a note is its own.
  std::string_view CellOf(std::string_view cell) const;
  bool Has(std::string_view cell) const { return !CellOf(cell).empty(); }

private:
  std::unordered_map<std::string, std::string> cells_; // by themselves, and by address in small letters
};
