/*
 * Walks a page once from front to back and cuts it at each "<" that begins markup. HtmlTokens
 * emits the text in front, lets ReadMarkup classify and measure the tag or comment, and continues
 * at the end of that token. Behind the opening tag of an element such as "style" it takes the
 * content as one token, up to the matching closing tag. EndOfTag and HtmlAttributes share the
 * scanner NextAttribute, so the end of a tag and its attributes rest on the same reading of
 * quotes.
 */
#include "message/HtmlTokens.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr std::string_view TokenBlanks = " \t\r\n\f";

bool IsLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
char Lower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }

// Without a match the result is the size of the text, so callers can use it as an end without
// testing for npos.
size_t FindOneOf(std::string_view text, std::string_view characters, size_t from) {
  return std::min(text.find_first_of(characters, from), text.size());
}

size_t SkipBlanks(std::string_view text, size_t at) {
  return std::min(text.find_first_not_of(TokenBlanks, at), text.size());
}

/// Reads one attribute; false at the end of the tag. `at` moves behind it.
bool NextAttribute(std::string_view tag, size_t &at, THtmlAttribute &found) {
  // A slash between attributes counts as a blank, so "<br/>" has no attribute.
  at = std::min(tag.find_first_not_of(" \t\r\n\f/", at), tag.size());
  if (at >= tag.size() || tag[at] == '>') return false;
  found.From = at;
  const size_t end = FindOneOf(tag, " \t\r\n\f/>=", at + 1); // a "=" in front belongs to the name
  found.Name.assign(tag.substr(at, end - at));
  std::transform(found.Name.begin(), found.Name.end(), found.Name.begin(), Lower);
  // An attribute without "=" gets an empty value range right behind its name, and the scan goes on
  // from there.
  found.ValueFrom = found.ValueTo = found.To = at = end;
  found.Quote = 0;
  const size_t equals = SkipBlanks(tag, end);
  if (equals >= tag.size() || tag[equals] != '=') return true;
  at = SkipBlanks(tag, equals + 1);
  if (at < tag.size() && (tag[at] == '"' || tag[at] == '\'')) {
    found.Quote = tag[at];
    found.ValueFrom = at + 1;
    // A ">" between quotes belongs to the value. Without a closing quote the value takes the rest
    // of the text.
    found.ValueTo = std::min(tag.find(found.Quote, at + 1), tag.size());
    at = std::min(found.ValueTo + 1, tag.size());
  } else {
    found.ValueFrom = at;
    // A slash doesn't end a value without quotes, so href=a/b stays whole.
    found.ValueTo = at = FindOneOf(tag, " \t\r\n\f>", at);
  }
  found.To = at;
  return true;
}

// `at` stops on the ">" or at the end of the text. The minimum keeps a tag without ">" within the
// text.
size_t EndOfTag(std::string_view html, size_t at) {
  THtmlAttribute attribute;
  while (NextAttribute(html, at, attribute)) {
  }
  return std::min(at + 1, html.size());
}

size_t EndOfCommentToken(std::string_view html, size_t at) {
  // The minimum turns npos into the last index. Otherwise npos + 1 would wrap to 0 and the token
  // would end before it begins.
  if (html.substr(at, 4) != "<!--") return std::min(html.find('>', at), html.size() - 1) + 1;
  for (std::string_view empty : {"<!-->", "<!--->"})
    if (html.substr(at, empty.size()) == empty) return at + empty.size();
  // Moves on by one character, not two: in "--->" the first pair of dashes fails and the second,
  // one further, ends the comment.
  for (size_t end = html.find("--", at + 4); end != std::string_view::npos; end = html.find("--", end + 1)) {
    if (html.substr(end, 3) == "-->") return end + 3;
    if (html.substr(end, 4) == "--!>") return end + 4;
  }
  return html.size();
}

/// Elements whose content is text whatever it looks like.
bool HoldsOnlyText(std::string_view name) {
  for (std::string_view known :
       {"style", "script", "title", "textarea", "xmp", "iframe", "noembed", "noframes", "plaintext"})
    if (name == known) return true;
  return false;
}

bool HasReferences(std::string_view name) { return name == "title" || name == "textarea"; }

// Gives the position of the closing tag, not the one behind it, so that the main loop reads that
// tag as a token of its own. A longer name doesn't count: "</styles>" leaves "style" open.
size_t EndOfOnlyText(std::string_view html, size_t at, const std::string &name) {
  if (name == "plaintext") return html.size();
  const std::string end = "</" + name;
  for (size_t found = PosFromNoCase(end, html, at); found != std::string_view::npos;
       found = PosFromNoCase(end, html, found + 1)) {
    const size_t behind = found + end.size();
    if (behind >= html.size() || std::string_view(" \t\r\n\f/>").find(html[behind]) != std::string_view::npos)
      return found;
  }
  return html.size();
}

// Needs a "<" at `at` and a character behind it, which BeginsMarkup has checked.
THtmlToken ReadMarkup(std::string_view html, size_t at) {
  const char next = html[at + 1];
  const bool closes = next == '/';
  const size_t name = at + (closes ? 2 : 1);
  if (name < html.size() && IsLetter(html[name])) {
    const size_t end = FindOneOf(html, " \t\r\n\f/>", name);
    THtmlToken tag{closes ? HtmlTokenKind::ClosingTag : HtmlTokenKind::OpeningTag, at, EndOfTag(html, end),
                   std::string(html.substr(name, end - name))};
    std::transform(tag.Name.begin(), tag.Name.end(), tag.Name.begin(), Lower);
    if (html[tag.To - 1] != '>') tag.Kind = HtmlTokenKind::Other; // cut off
    return tag;
  }
  if (html.substr(at, 3) == "</>") return {HtmlTokenKind::Other, at, at + 3, ""};
  const bool isType = EqualNoCase(html.substr(at, 9), "<!doctype");
  // A "</" without a letter behind it lands here, too: "</3>" is a comment that ends at the first
  // ">".
  return {isType ? HtmlTokenKind::Other : HtmlTokenKind::Comment, at, EndOfCommentToken(html, at), ""};
}

// The "<" of "a < b" stays text, and so does a "</" with which the page ends.
bool BeginsMarkup(std::string_view html, size_t at) {
  if (at + 1 >= html.size()) return false;
  const char next = html[at + 1];
  return IsLetter(next) || next == '!' || next == '?' || (next == '/' && at + 2 < html.size());
}

} // namespace

std::vector<THtmlToken> HtmlTokens(std::string_view html) {
  std::vector<THtmlToken> tokens; // each piece of markup, and the text behind it
  // A "<" brings at most two tokens, itself and the text behind it, and one text may stand in
  // front. "<b>hi</b>" reserves min(4, 4) + 1 = 5 and needs 3.
  tokens.reserve(std::min(2 * static_cast<size_t>(std::ranges::count(html, '<')), html.size() / 2) + 1);
  for (size_t at = 0; at < html.size();) {
    size_t end = html.find('<', at);
    while (end != std::string_view::npos && !BeginsMarkup(html, end)) end = html.find('<', end + 1);
    end = std::min(end, html.size());
    if (end > at) tokens.push_back({HtmlTokenKind::Text, at, end, ""});
    if (end == html.size()) break;
    tokens.push_back(ReadMarkup(html, end));
    at = tokens.back().To;
    const std::string name = tokens.back().Name;
    if (tokens.back().Kind != HtmlTokenKind::OpeningTag || !HoldsOnlyText(name)) continue;
    end = EndOfOnlyText(html, at, name);
    // An element without content makes no token. Titles and text areas count as Text because
    // browsers decode character references in them.
    if (end > at) tokens.push_back({HasReferences(name) ? HtmlTokenKind::Text : HtmlTokenKind::RawText, at, end, ""});
    at = end;
  }
  return tokens;
}

std::vector<THtmlAttribute> HtmlAttributes(std::string_view tag) {
  std::vector<THtmlAttribute> attributes;
  // Starts behind the "<" and passes the name. The positions found count from the start of `tag`,
  // not of the page.
  size_t at = FindOneOf(tag, " \t\r\n\f/>", 1);
  for (THtmlAttribute found; NextAttribute(tag, at, found);) attributes.push_back(found);
  return attributes;
}
