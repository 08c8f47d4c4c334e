// Messages that a campaign has sent and given up for another one. Their links still lead to the service for years, and
// whoever unsubscribes by one of them means it.
//
// [Tracking] "FormerIDs" of the campaign's settings, joined by ";", for each message: its id at the service, the links
// that unsubscribe, the other followed ones, with blanks between and "," between links: "K7 12 3,4,5". Behind "/" stand those
// that were corrected since, which people may have in their message: "K7 12 3,5/4".
#pragma once
#include "message/TrackedLinks.h"
#include <cstdint>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct TFormerMessage {
  std::string Id;
  std::vector<int32_t> Unsubscribing, OtherLinks, Corrected;
};
/// All but those that unsubscribe: "3,5/4".
std::string OtherLinksText(const TFormerMessage &message);
void ReadOtherLinks(std::string_view text, TFormerMessage &message);

std::vector<TFormerMessage> ReadFormerMessages(std::string_view text);
std::string WithoutMessages(std::string_view text, const std::set<std::string> &ids);
/// The text with one more, the latest last. A message by which nobody can unsubscribe is forgotten.
std::string AddFormerMessage(std::string_view text, const std::string &id, std::span<const TTrackedLink> links);
