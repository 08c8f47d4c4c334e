// Why a server refused a message: it says so by a code and in words. Servers use some codes for anything, "550 Mailbox
// quota exceeded" as well as "550 rejected as spam"; then the words tell.
//
// Who isn't there gets nothing more, ever. So that counts only where the answer says it plainly, and nothing else besides.
#pragma once
#include <string>
#include <string_view>

/// The code, or the one that fits the words: "5.2.2".
std::string CauseOfAnswer(const std::string &code, std::string_view words);
/// The code says that nobody is there.
bool SaysNobodyIsThere(std::string_view code);
/// For an answer that would say so, but of somebody else perhaps.
inline constexpr const char *AmbiguousAddress = "5.1.4";
