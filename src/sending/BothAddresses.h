// Who has another address than last month stands in the list with both when this month's was added to it. He would get the message
// twice.
#pragma once
#include "data/DataList.h"
#include "deliverability/lists/MovedPeople.h"
#include "recipients/RecipientRules.h"
#include <string>
#include <string_view>
#include <vector>

class TRowlists;

struct TAtBothAddresses {
  std::vector<TRowId> Former; // his rows there
  std::string Address, FormerAddress;
  TMovedPeople::value_type Moved;
  bool HasIt = false; // at one of them, and both are known to be his: there is nothing to ask
};
/// Whom the message would reach at both, or has reached at one: who is known to have moved, and who stands there with one customer
/// number and one name. Not of whom a person has said that he shall get it so. `renewed`: whom databases have named, whose
/// addresses come first. Throws EFileError.
std::vector<TAtBothAddresses> FindBothAddresses(const TDataList &list, const std::string &blacklistsFolder,
                                                const TRowlists *lists, std::string_view renewed);
/// At whose own address nobody gets it.
TPresentAddresses FormerRowsOf(const std::vector<TAtBothAddresses> &people);
