// Spreadsheets take a cell of a text file for a formula, and strangers type what they like into the forms that lists come from.
#pragma once
#include <string_view>

/// The formula could start a program or call a server. Lists leave with an apostrophe before it, which makes it a text, and lose it
/// again when they come back. Sums, phone numbers and "-" are none. True for one with apostrophes already.
bool MayActInSheets(std::string_view cell);
