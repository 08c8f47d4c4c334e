// Cuts HTML where a browser does, so that the parts of a source can be found again in the page that it makes.
// The tokens follow each other without gaps.
#pragma once
#include <algorithm>
#include <cstddef>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

enum class HtmlTokenKind {
  OpeningTag,
  ClosingTag,
  Text,
  RawText, // of a style, script ...: no references in it
  Comment, // and all else that browsers read as one, such as "<![if mso]>"
  Other    // the document type, and what makes nothing
};

struct THtmlToken {
  HtmlTokenKind Kind;
  size_t From, To;  // bytes
  std::string Name; // of a tag, in lower case
};

std::vector<THtmlToken> HtmlTokens(std::string_view html);

struct THtmlAttribute {
  std::string Name;                    // in lower case
  size_t From, ValueFrom, ValueTo, To; // in the tag; the value without its quotes
  char Quote;                          // 0 without
};
/// Those of an opening tag, as they are written.
std::vector<THtmlAttribute> HtmlAttributes(std::string_view tag);

/// For sets of names.
inline bool IsOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
  return std::find(names.begin(), names.end(), name) != names.end();
}
