// The links that results speak of: those that are followed, and those that people had hit before they left the message or
// weren't followed any more. What somebody did in a sent message stays true when a link is corrected afterwards.
#pragma once
#include "campaign/MessageContent.h"
#include <vector>

/// The opening, the followed links by their ids, which is the order of the message as it was written, and below them the
/// others.
std::vector<const TTrackedLink *> CountedLinks(const TTrackedLinks &links);
/// The link stands in the tables of results. Without followed openings theirs doesn't: they would all be concluded from
/// clicks.
bool CountsInResults(const TMessageContent &content, const TTrackedLink &link);
/// The number by which people know a link, from 1; 0 for the opening, -1 for one that doesn't count.
int NumberOfLink(const TTrackedLinks &links, int32_t id);
