// What values of the list do to the message, which nobody sees while writing it: personal links without an address, and
// links or pictures that came with a few people alone, such as a "name" that a stranger has typed into a form.
#pragma once
#include "data/DataList.h"
#include "session/Session.h"
#include <string>
#include <vector>

struct TValuesInMessage {
  TValuesInMessage() = default;
  TValuesInMessage(const TSession &session, const TDataList &list);
  /// Their addresses.
  std::vector<std::string> WithoutAddress, WithLinks;
  std::vector<std::string> FieldsWithLinks; // "{Name}", by which the latter bring them
  std::string GivenHtml;                    // what the list of somebody else brings
};

/// The texts for some of the message whose conditions nobody in the list meets: a city is misspelt, say.
std::vector<std::string> TextsForNobody(const TCampaign &campaign);
