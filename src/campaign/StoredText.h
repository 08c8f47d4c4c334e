// Texts in the files of a campaign, which are in the charset of its message. A text that this charset can't hold is
// stored as UTF-8, and one that is UTF-8 is read as such: so nothing is lost, and older files mix both.
#pragma once
#include <string>
#include <string_view>

/// -1 for a charset that nobody knows is taken as UTF-8.
std::string DecodeStored(std::string_view bytes, int codePage);
std::string EncodeStored(std::string_view text, int codePage);
/// The one of the campaign's message.
int CodePageOfFiles(const std::string &campaignFolder);
