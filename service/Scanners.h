// Programs of mail servers fetch all links of a message at once, and so also the question whether to unsubscribe. A person who
// opens that page has clicked nothing else in the same seconds. So its visits are noted, and clicks that came with one whose
// question nobody has answered go before a program fetches the hits. Where a sender's own page unsubscribes, the service knows
// of no question: there the program judges by itself, see src/reports/ProgramClicks.h.
#pragma once
#include "shared/Database.h"
#include <cstdint>
#include <string_view>

/// `link`: the one that leads to the question.
void NoteQuestion(TDatabase &database, int64_t campaign, std::string_view recipient, int64_t link, int64_t time);
/// The person has unsubscribed by it.
void NoteAnswer(TDatabase &database, int64_t campaign, std::string_view recipient, int64_t link, int64_t time);
void DropClicksOfScanners(TDatabase &database, int64_t campaign, int64_t now);
