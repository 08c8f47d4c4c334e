// Character references of HTML as the characters they stand for.
#pragma once
#include <string>
#include <string_view>

/// Every reference, named or numeric, as its character. What is no reference stays.
std::string DecodeEntities(std::string_view text);
/// The text of a page in the bytes of its charset. Characters that the charset lacks become references.
std::string EncodeHtml(std::string_view html, int codePage);

/// What a recipient's column says, as a part of a page. Some people keep "<b>new</b>" or "<br>" there on purpose; in
/// "Miller <Ltd>" the sign is one of the text.
std::string ValueInHtml(std::string_view value);
/// The same of a column that never has markup, as of names: a stranger may have typed it into a form.
std::string WordsInHtml(std::string_view value);
/// The same inside the quotes of an attribute, where no markup can stand.
std::string ValueInAttribute(std::string_view value);
