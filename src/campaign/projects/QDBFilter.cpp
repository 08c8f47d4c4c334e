/*
 * Decides whether one key passes one filter, in two independent ways. The simple way compares
 * whole texts, with the filter's edges tied to the key's or released. The pattern way first turns
 * the filter into a TPattern, a row of tests for one byte each plus flags for the edges, and then
 * lays that row on the key at one position after another until it fits. Nothing is kept between
 * calls, so each call parses its filter anew.
 */
#include "campaign/projects/QDBFilter.h"
#include "shared/Charsets.h"
#include <algorithm>
#include <cctype>
#include <functional>
#include <string>
#include <vector>

namespace {

using TCharacter = std::function<bool(unsigned char)>;

// Folds A to Z only; bytes above 127 stay as they are, whatever letter they stand for in a code
// page.
unsigned char Lower(unsigned char c) { return c >= 'A' && c <= 'Z' ? static_cast<unsigned char>(c + 32) : c; }
// Words are parted by bytes up to "@" (64), so digits and blanks part them too: in "a1b" a word
// starts at "b".
bool IsWordStart(std::string_view key, size_t at) { return at == 0 || static_cast<unsigned char>(key[at - 1]) <= 64; }
// The limit is 63 here, one lower than at the start of a word: "@" behind a position doesn't end a
// word.
bool IsWordEnd(std::string_view key, size_t at) {
  return at == key.size() || static_cast<unsigned char>(key[at]) <= 63;
}

// Every element of the filter becomes exactly one test for one byte. A pattern therefore has a
// fixed length, and fitting it needs no backtracking.
struct TPattern {
  std::vector<TCharacter> characters;
  bool atStart = false, atWordStart = false, atEnd = false, atWordEnd = false;
  bool isValid = true;

  // The signs at the edges come off first, so that Add sees only what lies between them.
  TPattern(std::string_view filter, bool caseSensitive) : fold_(!caseSensitive) {
    const auto take = [&](bool &flag, char sign, bool first) {
      if (filter.empty() || (first ? filter.front() : filter.back()) != sign) return;
      flag = true;
      first ? filter.remove_prefix(1) : filter.remove_suffix(1);
    };
    take(atStart, '^', true);
    // One sign at each edge counts. In "^%a" the "%" is left for Add, which rejects it, and the
    // whole pattern becomes invalid.
    if (!atStart) take(atWordStart, '%', true);
    // The literals stand for two backslashes and the sign: such an ending is an escaped character,
    // not a mark for the end.
    if (!filter.ends_with("\\\\$") && !filter.ends_with("\\\\&")) {
      take(atEnd, '$', false);
      if (!atEnd) take(atWordEnd, '&', false);
    }
    while (isValid && !filter.empty()) isValid = Add(filter);
  }

  bool Fits(std::string_view key, size_t at) const {
    // Needs `at` to be no greater than the key's size, or the subtraction would wrap around.
    if ((atStart && at) || (atWordStart && !IsWordStart(key, at)) || key.size() - at < characters.size()) return false;
    for (size_t i = 0; i < characters.size(); ++i)
      if (!characters[i](Fold(key[at + i]))) return false;
    const size_t end = at + characters.size();
    return (!atEnd || end == key.size()) && (!atWordEnd || IsWordEnd(key, end));
  }

private:
  unsigned char Fold(char c) const {
    const auto byte = static_cast<unsigned char>(c);
    return fold_ ? Lower(byte) : byte;
  }
  void Same(char wanted) {
    // The wanted byte is folded once, here; Fits folds those of the key, so both sides agree.
    characters.push_back([other = Fold(wanted)](unsigned char c) { return c == other; });
  }

  /// Takes the next element off the filter; false when it makes no sense.
  bool Add(std::string_view &filter) {
    const char sign = filter.front();
    // AddSet gets the filter with its bracket still in front; the other branches work on what
    // follows the sign.
    if (sign == '[') return AddSet(filter);
    filter.remove_prefix(1);
    if (sign == '.') {
      characters.push_back([](unsigned char c) { return c && c != '\n' && c != '\r'; });
      return true;
    }
    if (sign == ':') return AddClass(filter);
    // The first backslash is already off, so filter[0] is the second and filter[1] the character
    // meant. A single backslash falls through and stands for itself.
    if (sign == '\\' && filter.size() > 1 && filter.front() == '\\') {
      Same(filter[1]);
      filter.remove_prefix(2);
      return true;
    }
    Same(sign);
    // An edge sign that turns up here stands in the wrong place and makes the pattern invalid.
    return std::string_view("^%$&").find(sign) == std::string_view::npos;
  }
  bool AddClass(std::string_view &filter) {
    if (filter.empty()) return false;
    // The name is folded whatever the case setting, so ":A" means the same as ":a".
    const char name = static_cast<char>(Lower(static_cast<unsigned char>(filter.front())));
    filter.remove_prefix(1);
    if (name == 'a') characters.push_back([](unsigned char c) { return Lower(c) >= 'a' && Lower(c) <= 'z'; });
    else if (name == 'd') characters.push_back([](unsigned char c) { return c >= '0' && c <= '9'; });
    else if (name == ' ') characters.push_back([](unsigned char c) { return c <= 64 && c != ' '; });
    else return false;
    return true;
  }
  bool AddSet(std::string_view &filter) {
    const size_t end = filter.find(']', 1);
    if (end == filter.npos) return false;
    std::string members(filter.substr(1, end - 1));
    filter.remove_prefix(end + 1);
    // Members are folded like the key's bytes; without case, [A-F] becomes the range from a to f.
    std::transform(members.begin(), members.end(), members.begin(), [this](char c) { return char(Fold(c)); });
    const bool isNot = members.starts_with('^');
    // Only three members with a hyphen in the middle are a range. [a-fx] means the four bytes a,
    // -, f and x.
    if (members.size() == 3 && members[1] == '-' && !isNot)
      characters.push_back([from = static_cast<unsigned char>(members[0]), to = static_cast<unsigned char>(members[2])](
                               unsigned char c) { return c >= from && c <= to; });
    else
      characters.push_back(
          [members, isNot](unsigned char c) { return (members.find(char(c)) != std::string::npos) != isNot; });
    return true;
  }
  const bool fold_;
};

} // namespace

bool PassesSimply(std::string_view key, std::string_view filter, bool caseSensitive) {
  const bool anywhereBefore = filter.find('<') != filter.npos, anywhereBehind = filter.find('>') != filter.npos;
  if (filter.starts_with('<')) filter.remove_prefix(1);
  if (filter.ends_with('>')) filter.remove_suffix(1);
  const auto fold = [&](std::string_view text) {
    return caseSensitive ? std::string(text) : UpperText(DecodeText(text, WindowsCodePage));
  };
  const std::string name = fold(key), wanted = fold(filter);
  // Beginning and end are checked apart from each other: "news" passes "news-old-news" as well.
  // "<>" leaves nothing to look for and passes every key.
  return wanted.empty() || (name.find(wanted) != name.npos && (anywhereBefore || name.starts_with(wanted)) &&
                            (anywhereBehind || name.ends_with(wanted)));
}

bool PassesPattern(std::string_view key, std::string_view filter, bool caseSensitive) {
  const TPattern pattern(filter, caseSensitive);
  if (!pattern.isValid) return true;
  // A filter of edge signs alone, such as "^$", or an empty one is valid but passes nothing.
  if (pattern.characters.empty()) return false;
  for (size_t at = 0; at < key.size(); ++at)
    if (pattern.Fits(key, at)) return true;
  return false;
}
