// Other addresses in the place of many at once: a stranger's page may have ten thousands that need another one.
#pragma once
#include <functional>
#include <map>
#include <string>
#include <string_view>

using TReplacedAddresses = std::map<std::string, std::string, std::less<>>; // the old ones with the new

/// Also where they stand in a text. Inside a longer address one stays.
std::string ReplaceAddresses(std::string_view text, const TReplacedAddresses &replaced);
std::string ReplaceAddressesInHtml(std::string_view html, const TReplacedAddresses &replaced, bool correctSeparator);
