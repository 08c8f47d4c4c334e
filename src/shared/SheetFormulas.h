// Spreadsheets take a cell of a text file for a formula, and strangers type what they like into the forms that lists come from.
#pragma once
#include <string>
#include <string_view>

/// The formula could start a program, call a server or read other files. Sums, phone numbers and "-" are none. True for one with
/// apostrophes already.
bool MayActInSheets(std::string_view cell);
/// Such a cell leaves with an apostrophe before it, which makes it a text ...
std::string AsTextInSheets(std::string_view cell);
/// ... and loses it when it comes back.
std::string_view WithoutTextMark(std::string_view cell);
