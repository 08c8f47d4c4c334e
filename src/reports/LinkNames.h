// What people recognise a link by: what it says in the message, and the part of its address that the others don't have.
// With the parameters of a campaign all addresses begin and end alike.
#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

/// The text of each link, or the name of its picture, by its address as the page has it. The first one that says something.
std::map<std::string, std::string> TextsOfLinks(std::string_view html);
/// In the same order, each cut in the middle where it is still long.
std::vector<std::string> ShortAddresses(const std::vector<std::string> &addresses);
/// By characters.
std::string CutInMiddle(std::string_view text, size_t most);
