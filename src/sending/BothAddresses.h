// Who has another address than last month stands in the list with both when this month's was added to it. He would get the message
// twice.
#pragma once
#include "data/DataList.h"
#include "deliverability/lists/MovedPeople.h"
#include <string>
#include <vector>

class TRowlists;

struct TBothAddresses {
  std::vector<TRowId> Former;     // rows
  std::vector<std::string> Names; // "new@x.example (former@x.example)"
  TMovedPeople People;
};
/// Whom the message would reach at both. Not of whom a person has said that he shall get it so. Throws EFileError.
TBothAddresses FindBothAddresses(const TDataList &list, const std::string &blacklistsFolder, const TRowlists *lists);
