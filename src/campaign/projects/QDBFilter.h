// Which keys of a record store (QDB.h) a filter lets pass.
#pragma once
#include <string_view>

/// The filter stands at the beginning and at the end of the key; "<" before it and ">" behind it lift the one and the other.
bool PassesSimply(std::string_view key, std::string_view filter, bool caseSensitive);

/// The filter is a pattern that fits somewhere in the key:
///   ^ first       at the beginning of the key       $ last   at its end
///   % first       at the beginning of a word        & last   at the end of a word
///   .             any character but the end of a line
///   :a  :d  ": "  a letter; a digit; any character up to "@" but the blank
///   [abc] [^abc]  one of these, or none; [a-f] one of that range
///   \\x           two backslashes: the character x itself
/// One that makes no sense lets all keys pass.
bool PassesPattern(std::string_view key, std::string_view filter, bool caseSensitive);
