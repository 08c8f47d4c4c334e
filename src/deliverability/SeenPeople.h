// Who has another address than in the lists of earlier sends, whatever campaign these belonged to.
#pragma once
#include "data/DataList.h"
#include "deliverability/lists/SeenAddresses.h"
#include <string>
#include <utility>
#include <vector>

/// Takes the people of a list into `seen`, and gives whose other address is among `asked`: that one, or its key, and the one that he
/// has here. And who has any other one, as far as more than his names tell: of those to whom nothing was sent yet.
struct TMetPeople {
  std::set<std::pair<std::string, std::string>> Others;
  std::vector<TAlikePerson> Alike;
  bool AreNew = false; // some of the list
};
TMetPeople MeetPeople(const TDataList &list, const std::vector<std::string> &asked, TSeenAddresses &seen);
