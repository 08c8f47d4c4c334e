// Character references of HTML: "&eacute;", "&#233;", "&#xE9;".
#pragma once
#include <cstddef>
#include <string>
#include <string_view>

/// The length, with "&" and ";", of the reference with which the text begins; 0 when it begins with none.
size_t ReferenceSize(std::string_view text, char32_t *character = nullptr);
/// The same for a reference without its ";", which browsers read as well: "&copy 2024". In an attribute none that a
/// letter, a digit or "=" follows: there "&copy=1" belongs to an address.
size_t OpenReferenceSize(std::string_view text, bool inAttribute);
/// Replaces the named references of ISO 8859-1 characters ("&quot;", "&amp;", "&nbsp;" to "&yuml;"); all others stay.
std::string Iso885Parse(std::string_view text);
/// The text for a page or an attribute of it: all but plain ASCII as references, so that any charset will do.
std::string StringToHtml(std::string_view text);
