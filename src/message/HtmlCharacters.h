// Character references of HTML as the characters they stand for.
#pragma once
#include <string>
#include <string_view>

/// Every reference, named or numeric, as its character. What is no reference stays.
std::string DecodeEntities(std::string_view text);
/// The text of a page in the bytes of its charset. Characters that the charset lacks become references.
std::string EncodeHtml(std::string_view html, int codePage);
