// Why a server refused a message: it says so by a code and in words. Servers use some codes for anything, "550 Mailbox
// quota exceeded" as well as "550 rejected as spam"; then the words tell.
#pragma once
#include <string>
#include <string_view>

/// The code, or the one that fits the words: "5.2.2".
std::string CauseOfAnswer(const std::string &code, std::string_view words);
