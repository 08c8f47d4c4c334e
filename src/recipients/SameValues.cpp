/*
 * Brings values from different lists into one form and judges whether names or addresses may
 * belong to the same person. AppendCompared makes the form for single values; NameWords builds on
 * it, and its sorted words are what HaveWordInCommon and MayBeOneName take. Titles are dropped by
 * way of WordsWithoutTitles, which asks IsTitle with the list of greetings and the dictionary of
 * first names. Many functions return views into the text they were given, so that text has to
 * outlive the result.
 */
#include "recipients/SameValues.h"
#include "data/DictionaryList.h"
#include "data/Folding.h"
#include "recipients/NameForms.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Folders.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>
#include <iterator>
#include <unordered_map>

namespace {

/// Folded, and without dots: whether it is a first name, too, as "Don", "Nat" and "Phil" are.
std::unordered_map<std::string, bool> ReadTitles() {
  std::unordered_map<std::string, bool> titles;
  for (const auto &[code, spellings] : TIni::FromFile(AssetsFolder() + "Loc/Greetings.dat").Values("Greeting"))
    for (std::string &word : ParseTokens(FoldText(Replace(DecodeMixed(spellings), "¤", " ")), " -./,&"))
      titles.emplace(word, IsFirstName(word));
  return titles;
}

/// "möbel-groß" as people write it where there are no such letters.
std::string WithoutUmlauts(std::string text) {
  // Knows the small letters only, so the text must be in lower case already.
  for (const auto &[letter, written] : {std::pair("ä", "ae"), {"ö", "oe"}, {"ü", "ue"}, {"ß", "ss"}})
    text = Replace(text, letter, written);
  return text;
}

/// "VEGA" before "Carla", but not "J."
bool IsLastNameInCapitals(std::string_view word) {
  // The second letter rules out words such as "Carla" before the costlier conversions of case.
  return word.size() > 1 && !(word[1] >= 'a' && word[1] <= 'z') && word.back() != '.' && IsInCapitals(word);
}

/// A blank and a word, for each but titles.
std::string FoldedNames(std::string_view names) {
  std::string folded;
  // The blank before each word lets callers find whole words only: " ann" followed by a blank
  // isn't found in " anna ".
  for (const std::string_view word : WordsWithoutTitles(names)) AppendFolded(folded += ' ', word);
  return folded;
}

/// "John Smith, Jr." is John Smith.
std::string_view WithoutSuffixes(std::string_view name) {
  // Goes on from the end as long as the last word is a suffix: "John Smith, Jr." is cut behind
  // "Smith", comma included. A name of a single word has no separator and stays.
  for (size_t end;
       (end = name.find_last_of(" ,")) != name.npos && IsSuffix(Replace(FoldText(name.substr(end + 1)), ".", ""));)
    name = name.substr(0, name.find_last_not_of(" ,", end) + 1);
  return name;
}

} // namespace

std::string_view PlainNumber(std::string_view value) {
  std::string_view digits = value;
  if (digits.ends_with(".0") || digits.ends_with(",0")) digits.remove_suffix(2);
  const size_t other = digits.find_first_not_of("0123456789");
  if (digits.empty() || other != digits.npos) return value;
  // One digit is always left, so "000" becomes "0". "12.50" was returned unchanged above, because
  // of its point.
  return digits.substr(std::min(digits.find_first_not_of('0'), digits.size() - 1));
}

/// "600 111 222" is "+34 600-111-222": its last digits. None for anything shorter, as dates are.
static std::string EndOfTelephone(std::string_view value) {
  // "+34 600-111-222" has the digits 34600111222, and the last nine are 600111222. "12/05/2020"
  // has only eight and is no telephone. Any sign that isn't listed below rules the value out.
  constexpr size_t telling = 9;
  std::string digits;
  for (size_t i = 0; i < value.size(); ++i)
    if (value[i] >= '0' && value[i] <= '9') digits += value[i];
    else if (value.compare(i, 2, "\u00A0") == 0) ++i;
    else if (std::string_view(" +-./()").find(value[i]) == std::string_view::npos) return "";
  return digits.size() < telling ? "" : digits.substr(digits.size() - telling);
}

/// "O’Brien", "Łukasz" and "Kjær" as "OBrien", "lukasz" and "Kjaer": the next list has them in other letters.
static std::string InCommonLetters(std::string_view value) {
  std::string simple(value);
  if (std::ranges::none_of(value,
                           [](char c) { return c == '\'' || c == '`' || static_cast<unsigned char>(c) >= 0x80; }))
    return simple;
  for (const auto &[signs, plain] : {std::pair("' ` ´ ’ ‘ ʼ \u00A0", ""),
                                     {"ø Ø", "o"},
                                     {"ł Ł", "l"},
                                     {"đ Đ ð Ð", "d"},
                                     {"ı İ", "i"},
                                     {"æ Æ", "ae"},
                                     {"œ Œ", "oe"},
                                     {"þ Þ", "th"}})
    for (const std::string &sign : ParseTokens(signs, " ")) simple = Replace(simple, sign, plain);
  return simple;
}

// The telephone is tried first, so any plain number of nine digits or more is compared by its last
// nine alone. Shorter ones lose their leading zeros in PlainNumber. The result is appended, and
// what out held before stays.
void AppendCompared(std::string &out, std::string_view value) {
  const bool isNumber = !value.empty() && (value[0] == '+' || value[0] == '(' || (value[0] >= '0' && value[0] <= '9'));
  if (const std::string telephone = isNumber ? EndOfTelephone(value) : ""; !telephone.empty()) out += telephone;
  else AppendFolded(out, InCommonLetters(PlainNumber(value)));
}

std::vector<std::string_view> WordsOf(std::string_view value) {
  std::vector<std::string_view> words;
  while (!value.empty()) {
    constexpr std::string_view blank = "\u00A0"; // of a page or a spreadsheet
    const std::string_view word = value.substr(0, std::min(value.find_first_of(" ,-"), value.find(blank)));
    value.remove_prefix(word.size());
    // Skips the separator: two bytes for the blank of a page, one for the others, none at the end
    // of the text.
    value.remove_prefix(std::min(value.starts_with(blank) ? blank.size() : 1, value.size()));
    if (!word.empty() && !(word[0] >= '0' && word[0] <= '9')) words.push_back(word);
  }
  return words;
}

std::vector<std::string_view> WordsWithoutTitles(std::string_view name) {
  std::vector<std::string_view> words = WordsOf(name);
  size_t kept = 0;
  // Words are moved forward in place. As kept is never greater than i, the word behind is still
  // the original one when IsTitle looks at it.
  for (size_t i = 0; i < words.size(); ++i)
    if (!IsTitle(words[i], i + 1 < words.size() ? words[i + 1] : "")) words[kept++] = words[i];
  words.resize(kept);
  return words;
}

std::vector<std::string> NameWords(const std::vector<std::string_view> &names) {
  std::vector<std::string> words;
  for (const std::string_view name : names)
    for (const std::string_view word : WordsWithoutTitles(name)) {
      AppendCompared(words.emplace_back(), word);
      std::erase(words.back(), '.');
    }
  // HaveWordInCommon searches by halves and needs this order.
  std::ranges::sort(words);
  words.erase(std::unique(words.begin(), words.end()), words.end());
  return words;
}

// Only others must be sorted; names may have any order.
bool HaveWordInCommon(const std::vector<std::string> &names, const std::vector<std::string> &others) {
  return std::ranges::any_of(names, [&](const std::string &name) { return std::ranges::binary_search(others, name); });
}

// One pair of words that fit is enough, so a shared first name will do. If either side has a word
// in Latin letters and the other one without any, the answer is true, as they can't be compared.
// Without names it is false.
bool MayBeOneName(const std::vector<std::string> &names, const std::vector<std::string> &others) {
  constexpr size_t shortest = 4; // "Ute" and "Udo" are two
  const auto isLatin = [](const std::string &word) {
    return std::ranges::any_of(word, [](char c) { return c >= 'a' && c <= 'z'; });
  };
  const auto isAlike = [&](const std::string &one, const std::string &other) {
    if (one.size() == 1 || other.size() == 1) return one[0] == other[0]; // an initial
    const std::string plain = WithoutUmlauts(one), otherPlain = WithoutUmlauts(other);
    // Words shorter than four bytes must be equal, since a single other letter makes another name
    // of them.
    return plain == otherPlain || (std::min(one.size(), other.size()) >= shortest && IsAlike(plain, otherPlain, 1));
  };
  if (!names.empty() && InOneWord(names) == InOneWord(others)) return true;
  return std::ranges::any_of(names, [&](const std::string &one) {
    return std::ranges::any_of(
        others, [&](const std::string &other) { return isLatin(one) != isLatin(other) || isAlike(one, other); });
  });
}

TNameParts NameParts(std::string_view first, std::string_view last) {
  std::string_view whole = TrimView(first.empty() ? last : first);
  // Two filled columns are taken as they are, titles included; all that follows divides a single
  // text.
  if (!first.empty() && !last.empty()) return {first, last};
  const auto firstWord = [&] { return whole.substr(0, whole.find(' ')); };
  while (firstWord().size() < whole.size()) {
    const std::string_view behind = TrimView(whole.substr(firstWord().size()));
    if (!IsTitle(firstWord(), behind.substr(0, behind.find(' ')))) break;
    whole = behind;
  }
  whole = WithoutSuffixes(whole);
  if (const size_t comma = whole.find(','); comma != whole.npos) {
    const std::string_view behind = TrimView(whole.substr(comma + 1));
    whole = TrimView(whole.substr(0, comma));
    // "Vega, Carla" gives Carla and Vega. A title behind the comma, or nothing at all, is dropped,
    // and the part before it is divided further.
    if (!IsTitle(behind)) return {behind, whole};
  }
  // A single word can't be divided, so it stays in the column where it stood, with its title.
  if (firstWord().size() == whole.size()) return {first, last};
  std::string_view others = whole;
  // "VEGA Carla" leaves "Carla" in others. If all words are in capitals nothing is left, and if
  // the first one isn't, nothing is taken away; both cases go on to the first and last word below.
  while (!others.empty() && IsLastNameInCapitals(others.substr(0, others.find(' '))))
    others.remove_prefix(std::min(others.find(' '), others.size() - 1) + 1);
  if (!others.empty() && others.size() < whole.size()) return {others, whole.substr(0, whole.size() - others.size())};
  return {firstWord(), whole.substr(whole.rfind(' ') + 1)};
}

TNameParts DividedName(std::string_view name) {
  TNameParts parts = NameParts("", name);
  // Both views point into name, so their addresses tell which comes first. In "Carla Maria Vega"
  // the last name is widened to begin behind "Carla", at 5, and ends at 16: "Maria Vega" once
  // trimmed. In "Vega, Carla" nothing stands between that could be lost.
  if (!parts.First.empty() && parts.First.data() < parts.Last.data()) {
    const auto behind = static_cast<size_t>(parts.First.data() - name.data()) + parts.First.size();
    const auto end = static_cast<size_t>(parts.Last.data() - name.data()) + parts.Last.size();
    parts.Last = name.substr(behind, end - behind);
  }
  return {TrimView(parts.First), TrimView(parts.Last)};
}

TNameParts NameParts(const TRow &row, const std::vector<int> &columns) {
  std::string_view first, last;
  for (const int column : columns) {
    const ContentKind kind = row.Table().GetFieldContent(column);
    // A column of no known kind is taken for the last name first, and for the first name once
    // there is a last one. The first filled column wins for each part.
    const bool isFirst = kind == ContentKind::FirstName || (kind == ContentKind::None && !last.empty());
    if (std::string_view &part = isFirst ? first : last; part.empty()) part = row.GetField(column);
  }
  return NameParts(first, last);
}

bool IsMistyped(std::string_view address, std::string_view other) {
  constexpr int most = 2;
  // The same address in other capitals is no slip.
  if (address.empty() || other.empty() || EqualNoCase(address, other)) return false;
  const std::string first = LowerText(ReadableEmail(address)), second = LowerText(ReadableEmail(other)),
                    one = FoldText(first), two = FoldText(second);
  const auto withoutEnding = [](std::string_view text) { return text.substr(0, text.rfind('.')); };
  // Three ways, each enough: a few letters differ, only the part behind the last dot differs, or
  // one has "oe" for "ö". The last needs the texts before folding, where the umlauts are still to
  // be seen.
  return IsAlike(one, two, most) || withoutEnding(one) == withoutEnding(two) ||
         IsAlike(WithoutUmlauts(first), WithoutUmlauts(second), most);
}

// Text without letters, such as "123", is not in capitals, as lower case doesn't change it.
bool IsInCapitals(std::string_view name) { return LowerText(name) != name && UpperText(name) == name; }

bool IsFirstName(std::string_view word) {
  TDicoPrenoms::TPrenom found;
  const auto names = LockDictionaries().GetDefault(2);
  // Without a dictionary nothing is a first name, and IsTitle then takes every listed title for
  // one, whatever stands behind it.
  return names && names->GetBestPrenom(word, found);
}

bool IsTitle(std::string_view word, std::string_view next) {
  // Read at the first call and kept until the program ends.
  static const std::unordered_map<std::string, bool> titles = ReadTitles();
  const std::vector<std::string> parts = ParseTokens(FoldText(word), "."); // "Dr.med."
  // A dot settles it: "Don." is a title whatever follows, while "Don" needs a first name behind
  // it. With several parts, as in "Dr.med.", each must be a listed title.
  bool mayBeName = word.find('.') == word.npos;
  for (const std::string &part : parts) {
    const auto title = titles.find(part);
    if (title == titles.end()) return false;
    mayBeName &= title->second;
  }
  // An empty word, or one of dots alone, counts as a title, so it is dropped from names.
  return parts.empty() || !mayBeName || IsFirstName(next);
}

bool IsSuffix(std::string_view word) {
  constexpr std::string_view suffixes[] = {"jr", "jun", "junior", "sr", "sen", "senior", "ii", "iii", "mba", "phd"};
  return std::ranges::find(suffixes, word) != std::end(suffixes);
}

std::string LastNameIn(const std::string &name, std::string_view first, const std::string &last) {
  const std::string firstNames = FoldedNames(first) + ' ', known = FoldedNames(last);
  const auto isFirst = [&](std::string_view word) {
    return firstNames.find(FoldedNames(word) + ' ') != firstNames.npos;
  };
  // Without a known first name in it, there is nothing to take away, and the name may be a new
  // last one.
  if (std::ranges::none_of(WordsWithoutTitles(name), isFirst) || FoldedNames(name) == known) return name;
  std::vector<std::string_view> words =
      WordsWithoutTitles(std::string_view(name).substr(0, name.find(','))); // "Schäfer, Jürgen"
  // First names are taken from both ends only, so one in the middle of a last name stays.
  words.erase(words.begin(), std::ranges::find_if_not(words, isFirst));
  while (!words.empty() && isFirst(words.back())) words.pop_back();
  if (words.empty()) return last;
  // Copies from the first remaining word to the end of the last, with the blanks and hyphens
  // between them as they were written.
  const std::string rest(words.front().data(), words.back().data() + words.back().size());
  return !known.empty() && FoldedNames(rest).ends_with(known) ? last : rest; // "Jürgen Karl Schäfer"
}
