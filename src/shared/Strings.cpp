/*
 * Compares, searches, splits, trims and cleans UTF-8 text. Searches that ignore letter case rest
 * on MatchNoCase, which compares decoded characters and reports how many bytes it used, and on
 * FindNoCase, which tries it at successive places. Most splitting goes through SplitFields, whose
 * callers then trim, drop or decode the fields; StringToList has quoting rules of its own. Where
 * sets of characters are involved, ForEachCharacter hands over whole characters, so a set may hold
 * letters of several bytes.
 */
#include "shared/Strings.h"
#include "base/Utf8.h"
#include "shared/Charsets.h"
#include "shared/Entities.h"
#include "shared/Loc.h"
#include "shared/Urls.h"
#include <algorithm>
#include <charconv>

namespace {

constexpr size_t npos = std::string_view::npos;

// How many bytes of the text's start are the pattern, or npos: letters may take another number of bytes in the other case.
size_t MatchNoCase(std::string_view text, std::string_view pattern) {
  const char *at = text.data(), *const end = at + text.size();
  const char *sought = pattern.data(), *const soughtEnd = sought + pattern.size();
  // Each turn takes one character from both sides, so the byte positions may drift apart. An empty
  // pattern matches with 0 bytes.
  while (sought < soughtEnd)
    if (at == end || LowerCharacter(NextCharacter(at, end)) != LowerCharacter(NextCharacter(sought, soughtEnd)))
      return npos;
  return at - text.data();
}

// Bytes of the form 10xxxxxx continue a character: in "é" (C3 A9) the second is inside, the first
// is not.
bool IsInsideCharacter(char byte) { return (static_cast<uint8_t>(byte) & 0xC0) == 0x80; }

struct TMatch {
  size_t at = npos, length = 0;
};

// A match has to end before `to`, not just begin there. An empty pattern is never found;
// ReplaceNoCase needs that, since a match of length 0 would keep it at the same place forever.
TMatch FindNoCase(std::string_view text, std::string_view pattern, size_t from, size_t to = npos) {
  to = std::min(to, text.size());
  if (pattern.empty()) return {};
  const char *start = pattern.data();
  const char32_t first = LowerCharacter(NextCharacter(start, start + pattern.size()));
  for (size_t at = from; at < to; ++at) {
    const auto byte = static_cast<uint8_t>(text[at]);
    // An ASCII byte must equal the first sought letter to be worth a full comparison. Any other
    // byte is tried unless it lies inside a character.
    if (byte < 0x80 ? LowerCharacter(byte) != first : IsInsideCharacter(text[at])) continue;
    if (const size_t length = MatchNoCase(text.substr(at, to - at), pattern); length != npos) return {at, length};
  }
  return {};
}

// Calls character(view) for every character of the text.
template <class TAction> void ForEachCharacter(std::string_view text, TAction action) {
  for (const char *at = text.data(), *end = at + text.size(); at < end;) {
    const char *start = at;
    NextCharacter(at, end);
    action(std::string_view(start, at - start));
  }
}

bool IsOneOf(std::string_view character, std::string_view set) { return set.find(character) != npos; }

// Splits at every separator. A double quote that has a partner is dropped and protects what stands between.
std::vector<std::string> SplitFields(std::string_view text, std::string_view separators, bool quotes) {
  // There is one field from the start, so empty text gives one empty field and "a;;b" gives three.
  // Callers that want none of these drop them.
  std::vector<std::string> fields(1);
  bool quoted = false;
  size_t quotesLeft = quotes ? CharCount('"', text) : 0;
  ForEachCharacter(text, [&](std::string_view character) {
    // quotesLeft still counts the current quote here. In "a;b";c the first quote sees 2 and opens,
    // the second closes because quoted is set, and the fields are a;b and c. A last quote without
    // a partner sees 1 and stays as text.
    if (quotes && character == "\"" && (quoted || quotesLeft > 1)) quoted = !quoted;
    else if (!quoted && IsOneOf(character, separators)) fields.emplace_back();
    else fields.back() += character;
    quotesLeft -= quotes && character == "\"";
  });
  return fields;
}

// Nested pairs go too, but a single quote alone stays, as it can't be both ends. The result points
// into `text`.
std::string_view WithoutPairs(std::string_view text, std::string_view quotes) {
  while (text.size() > 1 && text.front() == text.back() && quotes.find(text.front()) != npos)
    text = text.substr(1, text.size() - 2);
  return text;
}

bool IsRefusedInDatabases(std::string_view character) {
  return static_cast<uint8_t>(character[0]) < ' ' || character == "\x7F" || character == "ÿ" ||
         IsOneOf(character, "*./:<>?\\|\"';[]");
}

} // namespace

// The match must use up all of `a`. Comparing the sizes first would be wrong, since equal letters
// may differ in bytes.
bool EqualNoCase(std::string_view a, std::string_view b) { return MatchNoCase(a, b) == a.size(); }

bool BeginsNoCase(std::string_view text, std::string_view beginning) { return MatchNoCase(text, beginning) != npos; }

size_t PosFromNoCase(std::string_view sub, std::string_view text, size_t from, size_t to) {
  return FindNoCase(text, sub, from, to).at;
}

std::string Replace(std::string_view text, std::string_view pattern, std::string_view replacement) {
  std::string result;
  size_t from = 0;
  // An empty pattern would be found at the same place without end, so the text comes back
  // unchanged.
  if (!pattern.empty())
    for (size_t at; (at = text.find(pattern, from)) != npos; from = at + pattern.size())
      result.append(text, from, at - from).append(replacement);
  return result.append(text.substr(from));
}

std::string ReplaceNoCase(std::string_view text, std::string_view pattern, std::string_view replacement,
                          bool skipReferences) {
  std::string result;
  size_t from = 0, searchFrom = 0;
  for (TMatch match; (match = FindNoCase(text, pattern, searchFrom)).at != npos;) {
    searchFrom = match.at + match.length;
    // A skipped match moves only searchFrom. `from` stays behind, so the next append copies the
    // skipped text along.
    if (skipReferences && text[match.at] == '&' && ReferenceSize(text.substr(match.at)) > 0) continue;
    result.append(text, from, match.at - from).append(replacement);
    from = searchFrom;
  }
  return result.append(text.substr(from));
}

std::string ReplaceTextOnce(std::string_view text, std::string_view pattern, std::string_view replacement) {
  std::string result(text);
  if (const TMatch match = FindNoCase(text, pattern, 0); match.at != npos)
    result.replace(match.at, match.length, replacement);
  return result;
}

std::vector<std::string> StringToList(std::string_view line, char separator, bool quoted, char quote) {
  std::vector<std::string> fields;
  size_t at = 0;
  // "<=" gives a separator at the end its empty last field: after "a;" `at` is 2, equal to the
  // size, and a second field begins. An empty line has no fields.
  while (at <= line.size() && !line.empty()) {
    std::string &field = fields.emplace_back();
    if (quoted && at < line.size() && line[at] == quote) {
      // A doubled quote stands for one: the body adds the first and steps over the second. Without
      // a closing quote the field takes the rest of the line.
      for (++at; at < line.size() && (line[at] != quote || line.substr(at + 1, 1) == std::string_view(&quote, 1));
           ++at) {
        field += line[at];
        at += line[at] == quote;
      }
      ++at; // behind the closing quote; what follows up to the separator still belongs to the field
    }
    if (at < line.size()) {
      const size_t end = std::min(line.find(separator, at), line.size());
      field.append(line, at, end - at);
      at = end;
    }
    ++at;
  }
  return fields;
}

std::vector<std::string> ParseFields(std::string_view text, std::string_view separators, bool noQuotes) {
  if (text.empty()) return {};
  std::vector<std::string> fields = SplitFields(text, separators, !noQuotes);
  // The quotes are gone by now, so blanks that stood inside them are trimmed as well.
  for (std::string &field : fields) field = Trim(field);
  return fields;
}

std::vector<std::string> ExtractHTTPFields(std::string_view separators, std::string_view text, bool decode) {
  // Splitting comes before decoding, so an encoded separator such as "%3B" stays in its field.
  std::vector<std::string> fields = SplitFields(text, std::string(separators) + "\r\n", true);
  std::erase(fields, "");
  if (decode)
    for (std::string &field : fields) field = HTTPDecode(field);
  return fields;
}

std::vector<std::string> ParseTokens(std::string_view text, std::string_view separators, int flags) {
  std::vector<std::string> tokens = SplitFields(text, separators, false);
  std::erase(tokens, "");
  for (std::string &token : tokens) {
    if (flags & TokenUnquote) token = Unquote(token);
    // Lowering comes before ascii(), whose table has "é" but not "É".
    if (flags & TokenLower) token = LowerText(token);
    if (flags & TokenAscii) token = ascii(token);
  }
  return tokens;
}

bool deletefrom(std::string &list, std::string_view item) {
  // Every item that matches is removed; the others keep their blanks. Without a match `list` stays
  // untouched.
  std::vector<std::string> items = SplitFields(list, ";", false);
  if (std::erase_if(items, [&](const std::string &other) { return EqualNoCase(TrimView(other), TrimView(item)); }) == 0)
    return false;
  list.clear();
  for (const std::string &kept : items) list += (&kept == items.data() ? "" : ";") + kept;
  return true;
}

std::string_view TrimView(std::string_view text) {
  // The cast matters where char is signed: bytes of accented letters would be negative and count
  // as blanks.
  const auto isBlank = [](char c) { return static_cast<uint8_t>(c) <= ' '; };
  while (!text.empty() && isBlank(text.front())) text.remove_prefix(1);
  while (!text.empty() && isBlank(text.back())) text.remove_suffix(1);
  return text;
}

std::string Trim(std::string_view text) { return std::string(TrimView(text)); }

std::string TrimRightChars(std::string_view text, std::string_view characters) {
  while (!text.empty()) {
    // Goes back to the first byte of the last character, so that it is compared whole.
    size_t last = text.size() - 1;
    while (last > 0 && IsInsideCharacter(text[last])) --last;
    if (!IsOneOf(text.substr(last), characters)) break;
    text = text.substr(0, last);
  }
  return std::string(text);
}

std::string TrimCtrlChars(std::string_view text) {
  std::string result(text);
  std::erase_if(result, [](char c) { return static_cast<uint8_t>(c) < ' ' || c == 0x7F; });
  return result;
}

std::string CleanChars(std::string_view text, std::string_view characters, size_t *removed) {
  std::string result;
  size_t count = 0;
  bool lineBegins = false;
  ForEachCharacter(text, [&](std::string_view character) {
    // Blanks after a line break go even when `characters` lacks them; those at the very start of
    // the text stay. With "\n" to remove, "a\n  b" becomes "ab" and 3 are counted.
    const bool isIndent = lineBegins && (character == " " || character == "\t");
    lineBegins = isIndent || character == "\n";
    if (isIndent || IsOneOf(character, characters)) ++count;
    else result += character;
  });
  if (removed) *removed = count;
  return result;
}

std::string Unquote(std::string_view text) {
  // Double quotes come off before single ones, so '"a"' keeps its double quotes here, while
  // UnquoteNoTrim removes both kinds in any order.
  return std::string(WithoutPairs(WithoutPairs(TrimView(text), "\""), "'"));
}

std::string UnquoteNoTrim(std::string_view text) { return std::string(WithoutPairs(text, "\"'")); }

bool UnWrap(std::string &text, char open, char close) {
  // The size check keeps a lone character from serving as both ends when `open` equals `close`.
  if (text.size() < 2 || text.front() != open || text.back() != close) return false;
  text = text.substr(1, text.size() - 2);
  return true;
}

bool IsInCharSet(std::string_view text, std::string_view characters) {
  bool all = true;
  ForEachCharacter(text, [&](std::string_view character) { all = all && IsOneOf(character, characters); });
  return all;
}

bool IsNumeric(std::string_view text) { return text.find_first_not_of("0123456789.-+") == npos; }

bool IsMinusDigit(std::string_view text) { return !text.empty() && text.find_first_not_of("0123456789-") == npos; }

bool IsIp(std::string_view text) {
  text = TrimView(text);
  return IsNumeric(text) && CharCount('.', text) == 3;
}

int64_t converttoint(std::string_view text, int64_t missing) {
  text = TrimView(text);
  // from_chars accepts no "+", so it is taken off; "+-5" keeps it and is refused. Overflow or
  // anything behind the number also gives `missing`.
  if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
  int64_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  return error == std::errc() && end == text.data() + text.size() ? value : missing;
}

std::string GetStrSize(int64_t bytes) {
  if (bytes < 1000) return LocFormat("qsOctets", bytes);
  return bytes < 1000000 ? LocFormat("qsKo", bytes / 1024.0) : LocFormat("qsMo", bytes / 1048576.0);
}

size_t CharCount(char character, std::string_view text) { return std::count(text.begin(), text.end(), character); }

std::string Capitale(std::string_view text) {
  const std::string lower = LowerText(text);
  if (lower == "et") return lower;
  std::string result;
  bool begins = true;
  ForEachCharacter(lower, [&](std::string_view character) {
    result += begins ? UpperText(character) : std::string(character);
    // A hyphen begins a new word but a blank doesn't: "SAINT-DENIS" becomes "Saint-Denis", "LA
    // ROCHE" becomes "La roche".
    begins = character == "-";
  });
  return result;
}

std::string ascii(std::string_view text) {
  // The letter at a position replaces the accented one at the same position below, so both lists
  // must keep the same order and length.
  static constexpr std::string_view plain = "eeeeaaauuuiiooAEIOUAEIOUc";
  static const std::vector<std::string> accented = [] {
    std::vector<std::string> letters;
    ForEachCharacter("éèêëàâäùûüîïôöÂÊÎÔÛÄËÏÖÜç", [&](std::string_view letter) { letters.emplace_back(letter); });
    return letters;
  }();
  std::string result;
  ForEachCharacter(text, [&](std::string_view character) {
    const size_t index = std::find(accented.begin(), accented.end(), character) - accented.begin();
    if (index < accented.size()) result += plain[index];
    else result += character;
  });
  return result;
}

bool IsAlike(std::string_view one, std::string_view other, int slips) {
  // The common beginning costs nothing. Each slip then covers one replaced, missing, extra or
  // swapped letter: "form" and "from" differ after "f", the swap leaves "m" on both sides, and one
  // slip is enough.
  const auto differs = std::ranges::mismatch(one, other);
  one.remove_prefix(static_cast<size_t>(differs.in1 - one.begin()));
  other.remove_prefix(static_cast<size_t>(differs.in2 - other.begin()));
  if (one.empty() && other.empty()) return true;
  // `slips` must not be negative, or this test wouldn't end the search. Each slip can branch four
  // ways, so the work grows quickly with their number.
  if (!slips--) return false;
  const auto behind = [](std::string_view text, size_t letters) { return text.substr(std::min(letters, text.size())); };
  const bool isSwapped = one.size() > 1 && other.size() > 1 && one[0] == other[1] && one[1] == other[0];
  return IsAlike(behind(one, 1), behind(other, 1), slips) || IsAlike(behind(one, 1), other, slips) ||
         IsAlike(one, behind(other, 1), slips) || (isSwapped && IsAlike(one.substr(2), other.substr(2), slips));
}

bool CorrectDatabaseString(std::string_view text) {
  bool correct = true;
  ForEachCharacter(text, [&](std::string_view character) { correct = correct && !IsRefusedInDatabases(character); });
  return correct;
}

std::string CleanDatabaseString(std::string_view text) {
  std::string result;
  // A refused character becomes one "_" however many bytes it has, and "_" itself passes
  // CorrectDatabaseString.
  ForEachCharacter(text,
                   [&](std::string_view character) { result += IsRefusedInDatabases(character) ? "_" : character; });
  return result;
}
