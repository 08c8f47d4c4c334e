/*
 * Colours HTML in a QScintilla editor with a small state machine. styleText goes back to the start
 * of a line, takes up the Place in which the line before ended, and lets NextPart cut the text
 * into styled parts. The Place at the end of each line is stored as its line state, so that a
 * later call can start there and still know that it is inside a comment or a quoted value.
 */
#include "editor/windows/HtmlLexer.h"
#include <Qsci/qsciscintilla.h>
#include <cctype>
#include <string_view>

namespace {

/// Where the text stands: it may go on in the next line.
enum class Place { Text, TagName, InTag, DoubleQuotes, SingleQuotes, Comment, Declaration };

// Length counts bytes. It is 0 only where no more of a tag name follows: "<b>" gives "<b", then an
// empty part, then ">". Next differs from the present place in that case, so the loop in styleText
// still moves on.
struct TPart {
  size_t Length;
  int Style;
  Place Next;
};

/// "&eacute;"; 0 for any other "&".
size_t LengthOfEntity(std::string_view text) {
  // Bounds the look ahead when no ";" comes. In "&eacute;" the loop stops at index 7, the ";", and
  // the length is 8.
  constexpr size_t longest = 32;
  size_t end = 1;
  while (end < text.size() && end < longest &&
         (std::isalnum(static_cast<unsigned char>(text[end])) || text[end] == '#'))
    ++end;
  return end > 1 && end < text.size() && text[end] == ';' ? end + 1 : 0;
}

/// Up to and with `end`, or to the end of the text.
TPart Until(std::string_view text, std::string_view end, int style, Place place, Place behind) {
  const size_t at = text.find(end);
  return at == text.npos ? TPart{text.size(), style, place} : TPart{at + end.size(), style, behind};
}

TPart NextPart(std::string_view text, Place place) {
  using S = THtmlLexer;
  switch (place) {
  case Place::Comment: return Until(text, "-->", S::Comment, place, Place::Text);
  case Place::Declaration: return Until(text, ">", S::Comment, place, Place::Text);
  case Place::DoubleQuotes: return Until(text, "\"", S::Value, place, Place::InTag);
  case Place::SingleQuotes: return Until(text, "'", S::Value, place, Place::InTag);
  case Place::TagName: {
    const size_t end = text.find_first_of(" \t\r\n>");
    // The blank or ">" behind the name isn't taken; InTag deals with it.
    return {end == text.npos ? text.size() : end, S::Tag, end == text.npos ? place : Place::InTag};
  }
  case Place::InTag:
    if (text[0] == '>') return {1, S::Tag, Place::Text};
    if (text[0] == '"') return {1, S::Value, Place::DoubleQuotes};
    if (text[0] == '\'') return {1, S::Value, Place::SingleQuotes};
    // The search starts at 1, so at least one byte is taken each time.
    return {std::min(text.find_first_of(">\"'", 1), text.size()), S::Attribute, place};
  case Place::Text: break;
  }
  // Must come before the test for "<!", which a comment would pass as well and then end at its
  // first ">".
  if (text.starts_with("<!--")) return {4, S::Comment, Place::Comment};
  if (text.starts_with("<!") || text.starts_with("<?")) return {2, S::Comment, Place::Declaration};
  // Only a letter or a slash makes a tag, so "a < b" stays text.
  if (text[0] == '<' && text.size() > 1 && (std::isalpha(static_cast<unsigned char>(text[1])) || text[1] == '/'))
    return {2, S::Tag, Place::TagName};
  if (const size_t entity = text[0] == '&' ? LengthOfEntity(text) : 0) return {entity, S::Entity, place};
  // Also takes a "<" or "&" that began nothing: "a & b" becomes "a " and "& b", both as text.
  return {std::min(text.find_first_of("<&", 1), text.size()), S::Text, place};
}

} // namespace

// QScintilla takes a style with an empty description as unused, so each style in use needs some
// text; its number will do.
QString THtmlLexer::description(int style) const { return style <= Comment ? QString::number(style) : QString(); }

void THtmlLexer::styleText(int start, int end) {
  using Sci = QsciScintillaBase;
  QsciScintilla *const view = editor();
  if (!view) return;
  long line = view->SendScintilla(Sci::SCI_LINEFROMPOSITION, start);
  const auto from = static_cast<int>(view->SendScintilla(Sci::SCI_POSITIONFROMLINE, line));
  // The first line has none before it and starts with 0, so Text must stay the first value of
  // Place.
  auto place = static_cast<Place>(line > 0 ? view->SendScintilla(Sci::SCI_GETLINESTATE, line - 1) : 0);
  const QByteArray bytes = view->bytes(from, end);
  std::string_view text(bytes.constData(), static_cast<size_t>(std::max(end - from, 0)));
  startStyling(from);
  while (!text.empty()) { // line by line, since the next look may begin at any of them
    // A line includes its "\n": found at 3, it gives 4 bytes. Without one, find gives npos, and
    // size - 1 caps it before 1 is added, which takes the whole rest and avoids an overflow.
    std::string_view rest = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
    text.remove_prefix(rest.size());
    while (!rest.empty()) {
      const TPart part = NextPart(rest, place);
      setStyling(static_cast<int>(part.Length), part.Style);
      place = part.Next;
      rest.remove_prefix(part.Length);
    }
    view->SendScintilla(Sci::SCI_SETLINESTATE, static_cast<unsigned long>(line++), static_cast<long>(place));
  }
}
