// Why a message counts as unwanted mail, in sentences that tell its writer what to change.
//
// The scoring library names each finding with its points: "=click here (12);2x$Subst vars (80)". Findings that call for the
// same change become one sentence; the heaviest come first. Words are shown as the message has them.
#pragma once
#include <string>
#include <string_view>
#include <vector>

/// `message` is the one that was judged.
std::vector<std::string> SpamReasons(std::string_view cause, std::string_view message);
