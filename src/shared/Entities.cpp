/*
 * Turns HTML character references into characters and back. ReferenceSize reads a complete
 * reference at the beginning of a text and OpenReferenceSize one that lacks its ";"; both return
 * its length in bytes, or 0 where there is none, so that a caller can step over it. Names are
 * looked up in sorted tables, and StringToHtml writes with HtmlEntities alone.
 */
#include "shared/Entities.h"
#include "base/HtmlEntities.h"
#include "base/Utf8.h"
#include <algorithm>
#include <cctype>
#include <charconv>
#include <iterator>
#include <map>

namespace {

using TEntity = THtmlEntity;

// clang-format off
// Names of HTML 5 that pages use; they are read, but never written. Sorted too.
constexpr TEntity NewerEntities[] = {
  {"NewLine", 10}, {"NoBreak", 8288}, {"Tab", 9}, {"ZeroWidthSpace", 8203}, {"apos", 39}, {"ast", 42},
  {"bigstar", 9733}, {"bsol", 92}, {"check", 10003}, {"colon", 58}, {"comma", 44}, {"commat", 64}, {"cross", 10007},
  {"dash", 8208}, {"dollar", 36}, {"emsp13", 8196}, {"emsp14", 8197}, {"equals", 61}, {"excl", 33}, {"female", 9792},
  {"grave", 96}, {"hairsp", 8202}, {"horbar", 8213}, {"hyphen", 8208}, {"lbrace", 123}, {"lbrack", 91},
  {"lcub", 123}, {"lowbar", 95}, {"lpar", 40}, {"lsqb", 91}, {"male", 9794}, {"num", 35}, {"numsp", 8199},
  {"percnt", 37}, {"period", 46}, {"phone", 9742}, {"plus", 43}, {"puncsp", 8200}, {"quest", 63}, {"rbrace", 125},
  {"rbrack", 93}, {"rcub", 125}, {"rpar", 41}, {"rsqb", 93}, {"semi", 59}, {"sol", 47}, {"square", 9633},
  {"star", 9734}, {"starf", 9733}, {"verbar", 124}, {"vert", 124}};

// The search halves the table, so names must be sorted by their bytes, capitals before small
// letters. An entry in the wrong place may not be found.
template <size_t count> const TEntity *FindEntity(const TEntity (&entities)[count], std::string_view name) {
  const TEntity *entity = std::lower_bound(std::begin(entities), std::end(entities), name,
                                           [](const TEntity &other, std::string_view sought) { return other.Name < sought; });
  return entity == std::end(entities) || entity->Name != name ? nullptr : entity;
}

// clang-format on
constexpr size_t LongestReference = 16; // "&ZeroWidthSpace;"

bool ReadNumber(std::string_view digits, char32_t &character) {
  const bool isHex = !digits.empty() && (digits[0] == 'x' || digits[0] == 'X');
  if (isHex) digits.remove_prefix(1);
  uint32_t value = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, isHex ? 16 : 10);
  // Written even when the number is then refused, so character counts only after true. "x41" gives
  // 65; no digits, a sign behind them, a number too large for 32 bits, zero and surrogates are
  // refused.
  character = value;
  return error == std::errc() && end == digits.data() + digits.size() && value > 0 && value < InvalidByte &&
         (value < 0xD800 || value > 0xDFFF);
}

} // namespace

size_t ReferenceSize(std::string_view text, char32_t *character) {
  char32_t unused;
  char32_t &found = character ? *character : unused;
  const size_t end = text.substr(0, LongestReference).find(';');
  // An empty text has no ";" and leaves before text[0] is read, and "&;" is refused so that name
  // has a first character. In "&comma;" the ";" is at 6, and the size is 7.
  if (end == std::string_view::npos || end < 2 || text[0] != '&') return 0;
  const std::string_view name = text.substr(1, end - 1);
  if (name[0] == '#') return ReadNumber(name.substr(1), found) ? end + 1 : 0;
  const TEntity *entity = FindEntity(HtmlEntities, name);
  if (!entity && !(entity = FindEntity(NewerEntities, name))) return 0;
  found = entity->Character;
  return end + 1;
}

size_t OpenReferenceSize(std::string_view text, bool inAttribute) {
  const auto isLetterOrDigit = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) && c > 0; };
  const auto end = [&](size_t size) {
    // In the address of a link, "&copy=2" is a parameter and no sign, so a letter, a digit or "="
    // behind the name speaks against a reference.
    const bool goesOn = inAttribute && size < text.size() && (isLetterOrDigit(text[size]) || text[size] == '=');
    return goesOn ? 0 : size;
  };
  if (text.starts_with("&#")) {
    const size_t digits = std::min(text.find_first_not_of("0123456789", 2), text.size());
    return digits > 2 ? end(digits) : 0;
  }
  // Tried from the longest name down, so that a short name does not win over a longer one that
  // begins with it. For an empty text the loop does not run, and text[0] is not read.
  for (size_t size = std::min<size_t>(text.size(), 7); size > 2; --size) { // "&frac12"
    const TEntity *entity = text[0] == '&' ? FindEntity(HtmlEntities, text.substr(1, size - 1)) : nullptr;
    if (entity && entity->Character < 0x100) return end(size);
  }
  return 0;
}

std::string Iso885Parse(std::string_view text) {
  std::string result;
  for (size_t at = 0; at < text.size();) {
    char32_t character = 0;
    const size_t size =
        text[at] == '&' && text.substr(at + 1, 1) != "#" ? ReferenceSize(text.substr(at), &character) : 0;
    // References by number, and names of characters from 0x100 up, are copied as they stand. A
    // size of 0 still moves on by one byte, or the loop would not end.
    if (size > 0 && character < 0x100) AppendCharacter(result, character);
    else result.append(text, at, std::max<size_t>(size, 1));
    at += std::max<size_t>(size, 1);
  }
  return result;
}

std::string StringToHtml(std::string_view text) {
  static const std::map<char32_t, std::string_view> names = [] {
    std::map<char32_t, std::string_view> map;
    // Where two names share a character, the later one in the table is written.
    for (const TEntity &entity : HtmlEntities) map[entity.Character] = entity.Name;
    return map;
  }();
  std::string result;
  for (const char *at = text.data(), *end = at + text.size(); at < end;) {
    const char32_t character = NextCharacter(at, end);
    const auto name = names.find(character);
    if (name != names.end()) result.append("&").append(name->second).append(";");
    else if (character < 0x80 && character != '\'') result += static_cast<char>(character);
    else result.append("&#").append(std::to_string(character < InvalidByte ? character : 0xFFFD)).append(";");
  }
  return result;
}
