/*
 * Cuts UTF-8 text into words with byte offsets and counts them. WordsOf goes through the text once
 * and leaves out quoted lines, fields, tags and, if the rules say so, addresses and abbreviations;
 * WordAt finds where a word ends. A flag carried from word to word tells whether one directly
 * follows another, which the search for repetitions needs. PlainWord gives a word the plain signs
 * for its lookup.
 */
#include "spelling/SpellWords.h"
#include "base/Utf8.h"
#include "shared/Strings.h"
#include <QChar>
#include <algorithm>

namespace {

constexpr char32_t SoftHyphen = 0xAD, Apostrophe = 0x2019, Hyphen = 0x2010, NoBreakHyphen = 0x2011;

// QChar::isSpace leaves out the zero-width space, U+200B, so it is named here.
bool IsBlank(char32_t c) { return c < InvalidByte && (QChar::isSpace(c) || c == 0x200B); }
bool IsLetter(char32_t c) { return c < InvalidByte && (QChar::isLetter(c) || QChar::isMark(c)); }
// Combining marks belong to no single script; without the second test a letter with a separate
// accent would make its word foreign.
bool IsOfDictionaries(char32_t c) { return QChar::script(c) == QChar::Script_Latin || QChar::isMark(c); }
bool IsDigit(char32_t c) { return c >= '0' && c <= '9'; }
/// Part of a word with a letter on both sides.
bool IsJoint(char32_t c) {
  return c == '\'' || c == '-' || c == Apostrophe || c == Hyphen || c == NoBreakHyphen || c == SoftHyphen;
}
bool IsAsciiLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool IsNameCharacter(char c) { return IsAsciiLetter(c) || IsDigit(static_cast<unsigned char>(c)); }

// Gives 0 behind the end and leaves `next` alone. As 0 is neither letter nor blank, looking ahead
// needs no check of its own.
char32_t CharacterAt(std::string_view text, size_t at, size_t *next = nullptr) {
  if (at >= text.size()) return 0;
  const char *from = text.data() + at;
  const char32_t c = NextCharacter(from, text.data() + text.size());
  if (next) *next = static_cast<size_t>(from - text.data());
  return c;
}

/// A dot between two letters or digits, as in "example.org", "offer.pdf" or "p.m."; a forgotten blank looks alike.
bool HasInnerDot(std::string_view chunk) {
  // Starts at 1, so there is a character before the dot to look at.
  for (size_t at = chunk.find('.', 1); at != std::string_view::npos; at = chunk.find('.', at + 1))
    if (at + 1 < chunk.size() && IsNameCharacter(chunk[at - 1]) && IsNameCharacter(chunk[at + 1])) return true;
  return false;
}

/// Of the shortest parts: "z.B.", "U.S.A.".
bool IsAbbreviation(std::string_view chunk) {
  size_t length = 0;
  for (const char c : chunk) {
    // Counts the letters since the last dot: "z.B." never gets beyond 1, while "example.org" fails
    // at its fourth letter.
    length = c == '.' ? 0 : length + 1;
    if (length > 3 || (c != '.' && !IsAsciiLetter(c))) return false;
  }
  return HasInnerDot(chunk);
}

bool IsAddress(std::string_view chunk) {
  // The chunk must not be empty, as its first byte is read. An inner dot only counts in plain
  // ASCII: "offer.pdf" is an address, but "z.B." is left to the rule for abbreviations.
  const size_t at = chunk.find('@');
  return chunk.find("://") != std::string_view::npos || at != std::string_view::npos || chunk[0] == '#' ||
         chunk[0] == '/' || BeginsNoCase(chunk, "www.") || BeginsNoCase(chunk, "mailto:") ||
         (IsAscii(chunk) && HasInnerDot(chunk) && !IsAbbreviation(chunk));
}

/// Up to the next blank, field or tag, without the marks around it.
std::string_view ChunkAt(std::string_view text, size_t from) {
  size_t end = from;
  for (size_t next = from; end < text.size(); end = next) {
    const char32_t c = CharacterAt(text, end, &next);
    if (IsBlank(c) || c == '{' || c == '<' || c == '>' || c == '"' || c == ')') break;
  }
  return text.substr(from, end - from);
}

/// Behind the field or tag that begins here; 0 when none does.
size_t EndOfForeign(std::string_view text, size_t at) {
  const char close = text[at] == '{' ? '}' : '>';
  if (close == '>' &&
      (at + 1 >= text.size() || (!IsAsciiLetter(text[at + 1]) && text[at + 1] != '/' && text[at + 1] != '!')))
    return 0;
  // Another opening sign before the closing one means that nothing begins here: in "{a {b}" only
  // the second brace opens a field. A field also has to end on its line, a tag need not.
  const size_t end = text.find_first_of(close == '}' ? "{}\n" : "<>", at + 1);
  return end != std::string_view::npos && text[end] == close ? end + 1 : 0;
}

TTextWord WordAt(std::string_view text, size_t from) {
  TTextWord word{from, from};
  for (size_t at = from, next = from; at < text.size(); at = next) {
    // A joint needs a letter behind it: "don't" is one word, but the apostrophe in "dogs' tails"
    // ends the word. "A-4" gives "A" and "4".
    const char32_t c = CharacterAt(text, at, &next);
    if (IsDigit(c) || c == '_') word.HasDigit = true;
    else if (!IsLetter(c) && !(IsJoint(c) && IsLetter(CharacterAt(text, next)))) break;
    word.IsForeign |= IsLetter(c) && !IsOfDictionaries(c);
    word.End = next;
  }
  return word;
}

} // namespace

std::vector<TTextWord> WordsOf(std::string_view text, const TSpellRules &rules) {
  std::vector<TTextWord> words;
  // A chunk is tested only at its start, so what follows a word without a blank isn't taken for an
  // address.
  bool follows = false, isChunkStart = true, isLineStart = true;
  for (size_t at = 0, next = 0; at < text.size(); at = next) {
    const char32_t c = CharacterAt(text, at, &next);
    if (c == '\n' || c == '\r') {
      if (c == '\n' && isLineStart) follows = false; // an empty line
      isLineStart = isChunkStart = true;
    } else if (IsBlank(c)) {
      isChunkStart = true;
    } else if (isLineStart && c == '>') { // somebody else's words
      // Stops before the line end, which the next round handles; in the last line `find` gives
      // npos, and the size is taken.
      next = std::min(text.find('\n', at), text.size());
      follows = false;
    } else if (const size_t end = c == '{' || c == '<' ? EndOfForeign(text, at) : 0) {
      next = end;
      follows = isLineStart = false;
      isChunkStart = true;
    } else {
      isLineStart = false;
      const std::string_view chunk = isChunkStart ? ChunkAt(text, at) : std::string_view();
      if (!chunk.empty() &&
          ((rules.InternetAddresses && IsAddress(chunk)) || (rules.Abbreviations && IsAbbreviation(chunk)))) {
        // Leaves out the whole chunk at once, so none of its parts is taken for a word.
        next = at + chunk.size();
        follows = false;
      } else if (IsLetter(c) || IsDigit(c)) {
        words.push_back(WordAt(text, at));
        // The word gets the state from before it, and the next one finds true unless something in
        // between clears it.
        words.back().FollowsWord = std::exchange(follows, true);
        next = words.back().End;
        isChunkStart = false;
      } else { // a mark before a word, such as "(", may stand before an address too
        follows = false;
      }
    }
  }
  return words;
}

// Counts from blank to blank, so "don't" and "offer.pdf" are one word each, and a dash between
// blanks is none.
int CountWords(std::string_view text) {
  int count = 0;
  bool isIn = false;
  for (size_t at = 0, next = 0; at < text.size(); at = next) {
    char32_t c = CharacterAt(text, at, &next);
    // A field stands for one letter: "{name}" alone is a word, and joined to others it adds none.
    // Tags aren't skipped here.
    if (c == '{')
      if (const size_t end = EndOfForeign(text, at)) next = end, c = 'x';
    if (IsBlank(c)) isIn = false;
    else if (!isIn && (IsLetter(c) || IsDigit(c))) isIn = true, ++count;
  }
  return count;
}

// The result can be shorter than the text, as soft hyphens go and a curly apostrophe of three
// bytes becomes one. Offsets into the text therefore don't fit it.
std::string PlainWord(std::string_view word) {
  std::string plain;
  for (size_t at = 0, next = 0; at < word.size(); at = next) {
    const char32_t c = CharacterAt(word, at, &next);
    if (c == SoftHyphen) continue;
    AppendCharacter(plain, c == Apostrophe ? U'\'' : c == Hyphen || c == NoBreakHyphen ? U'-' : c);
  }
  return plain;
}
