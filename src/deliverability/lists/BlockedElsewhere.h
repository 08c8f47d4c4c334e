// Whoever has said no to a company gets nothing either when its agency sends: an archive takes along who of its own recipients
// is in the blacklists there. They stand in it as keys, which tell nothing to who hasn't their addresses:
//
//   "Recipients/Blocked.txt" of a campaign that came out of an archive: a key a line
//
// They count for that campaign alone, beside the blacklists that it minds. In its next archive those whom it had from elsewhere
// stand behind a line "+": they may have left its list, and are known again when it comes back.
#pragma once
#include "deliverability/lists/Rowlists.h"
#include <span>
#include <string>
#include <string_view>
#include <vector>

inline constexpr std::string_view BlockedElsewhereFile = "Recipients/Blocked.txt";

/// The file's text for these people; nothing for nobody.
std::string BlockedElsewhereText(std::span<const std::string> addresses);
/// Of `addresses` those whom the text names.
std::vector<std::string> BlockedElsewhere(std::span<const std::string> addresses, std::string_view text);

/// `text` is what the next archive tells, `own` what the campaign had from elsewhere.
std::string WithOwnBlockedElsewhere(const std::string &text, std::string_view own);
std::string OwnBlockedElsewhere(std::string_view text);

/// What ReadRowlists takes for a send of this campaign: `blacklists`, and its own file when there is one.
std::vector<std::string> WithBlockedElsewhere(std::vector<std::string> blacklists, const std::string &campaignFolder);
bool IsBlockedElsewhereFile(std::string_view path);
/// Throws EFileError.
void AddBlockedElsewhere(TRowlists &lists, const std::string &path);
