#include "shared/TextImport.h"
#include "base/Files.h"
#include "base/Utf8.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <memory>
#include <set>
#include <unicode/uchar.h>
#include <unicode/ucsdet.h>
#include <unicode/uscript.h>
#include <utility>

namespace {

constexpr const char *OldCharsets[] = {"macintosh", "ibm850"}; // of files only: no message is written in them
constexpr size_t guessedBytes = 20000;
constexpr int Utf32CodePage = 12000;

struct TMark {
  std::string_view bytes;
  int codePage;
};
constexpr TMark ByteOrderMarks[] = {{"\xEF\xBB\xBF", Utf8CodePage},
                                    {{"\xFF\xFE\0\0", 4}, Utf32CodePage}, // begins as the next one
                                    {"\xFF\xFE", Utf16CodePage},
                                    {"\xFE\xFF", Utf16BigEndianCodePage}};

// What the first META tag with a charset says, -1 without one.
int CodePageOfPage(std::string_view html) {
  for (size_t at = 0; (at = PosFromNoCase("<meta", html, at)) != std::string_view::npos; ++at) {
    const std::string_view tag = html.substr(at, html.find_first_of("<>", at + 1) - at);
    const size_t name = PosFromNoCase("charset=", tag);
    if (name == std::string_view::npos) continue;
    std::string_view value = tag.substr(name + std::string_view("charset=").size());
    value.remove_prefix(std::min(value.find_first_not_of("\"' "), value.size()));
    return CodePageOfMark(value.substr(0, value.find_first_of("\"'/; >")));
  }
  return -1;
}

/// How many of the letters that western Europe uses most stand where they may: capitals among capitals, none beside a digit ("£5").
int CountWesternLetters(std::string_view text) {
  constexpr std::u32string_view most = U"éèàçêäüßáíóúñ", vowels = U"aeiou";
  const auto isLetter = [](char32_t c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; };
  const auto isUsual = [&](char32_t before, char32_t c) {
    const bool isAfterVowel = vowels.find(before) != vowels.npos;
    if (c == U'á' && before == 'a') return false;                                                    // "Straße"
    return most.find(c) != most.npos || (c == U'ö' && !isAfterVowel) || (c == U'î' && isAfterVowel); // "Köln", "Benoît"
  };
  const auto isCapital = [](char32_t c) { return LowerCharacter(c) != c; };
  const auto isDigit = [](char32_t c) { return c >= '0' && c <= '9'; };
  int count = 0;
  char32_t before = ' ', c = ' ';
  for (const char *at = text.data(), *end = at + text.size(); c;) {
    const char32_t after = at < end ? NextCharacter(at, end) : 0;
    if (isUsual(LowerCharacter(before), LowerCharacter(c)) && !isDigit(before) && !isDigit(after))
      count += !isLetter(before) || isCapital(c) == isCapital(isLetter(after) ? after : before);
    before = std::exchange(c, after);
  }
  return count;
}

struct TLetter {
  char32_t Character;
  UScriptCode Script; // USCRIPT_COMMON without one
  bool IsAscii() const { return Character < 0x80; }
  bool IsSmall() const { return u_islower(static_cast<UChar32>(Character)) && Character != U'ß'; }
  bool IsCapital() const { return u_isupper(static_cast<UChar32>(Character)); }
};

TLetter LetterOf(char32_t c) {
  UErrorCode error = U_ZERO_ERROR;
  const auto character = static_cast<UChar32>(c);
  const bool isLetter = u_isalpha(character) || u_getCombiningClass(character);
  return {c, isLetter ? uscript_getScript(character, &error) : USCRIPT_COMMON};
}

/// Greek and Cyrillic words have vowels, Greek ones an accent, and Hebrew ones other letters at their ends.
bool IsLikelyWord(const std::u32string &word, UScriptCode script) {
  constexpr std::u32string_view accented = U"άέήίόύώΐΰ", vowels = U"аеёиоуыэюяіїєαεηιουωάέήίόύώϊϋΐΰ",
                                lastOnes = U"םןףץך", neverLast = U"מנפצכ";
  const auto isOneOf = [](char32_t c, std::u32string_view letters) { return letters.find(c) != letters.npos; };
  if (word.size() < 2) return true;
  if (script == USCRIPT_HEBREW)
    return !isOneOf(word.back(), neverLast) &&
           std::none_of(word.begin(), word.end() - 1, [&](char32_t c) { return isOneOf(c, lastOnes); });
  if (script != USCRIPT_CYRILLIC && script != USCRIPT_GREEK) return true;
  const bool needsAccent = script == USCRIPT_GREEK && word.size() > 2 && !u_isupper(static_cast<UChar32>(word.back()));
  return std::ranges::any_of(word,
                             [&](char32_t c) { return isOneOf(LowerCharacter(c), needsAccent ? accented : vowels); });
}

/// Text in a wrong charset has capitals within words, alphabets beside each other, signs before letters.
int CountOddities(std::string_view text) {
  constexpr std::u32string_view signsOfWords = U"’‘“„«¿¡\u00A0";
  int odd = 0, foreignInARow = 0;
  std::u32string word;
  TLetter earlier = LetterOf(' '), before = earlier, letter = earlier;
  for (const char *at = text.data(), *end = at + text.size(); letter.Character;) {
    const TLetter after = LetterOf(at < end ? NextCharacter(at, end) : 0);
    const bool isWithin = letter.Script && before.Script, isForeign = !letter.IsAscii() || !before.IsAscii();
    if (!letter.IsAscii() && !u_isgraph(static_cast<UChar32>(letter.Character)) && letter.Character != 0xA0) odd += 5;
    else if (!letter.IsAscii() && !letter.Script && after.Script)
      odd += signsOfWords.find(letter.Character) == signsOfWords.npos;
    odd += isWithin && letter.Script != before.Script;
    odd += isWithin && isForeign && before.IsSmall() && letter.IsCapital();
    odd += isWithin && isForeign && earlier.IsCapital() && before.IsCapital() && letter.IsSmall();
    foreignInARow = (!letter.Script || letter.Script == USCRIPT_LATIN) && !letter.IsAscii() ? foreignInARow + 1 : 0;
    odd += foreignInARow > 2 || (u_getCombiningClass(static_cast<UChar32>(letter.Character)) && !before.Script);
    if (letter.Script) word += letter.Character;
    if (!after.Script) odd += !IsLikelyWord(std::exchange(word, {}), letter.Script);
    earlier = before, before = letter, letter = after;
  }
  return odd;
}

/// What the library says of the bytes; it needs long texts.
std::string DetectedCharset(std::string_view bytes) {
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<UCharsetDetector, decltype(&ucsdet_close)> detector(ucsdet_open(&error), ucsdet_close);
  ucsdet_setText(detector.get(), bytes.data(), static_cast<int32_t>(bytes.size()), &error);
  const UCharsetMatch *match = ucsdet_detect(detector.get(), &error);
  const char *name = match ? ucsdet_getName(match, &error) : nullptr;
  return U_FAILURE(error) || !name ? "" : name;
}

/// A few damaged bytes make no other charset of it.
bool IsMostlyUtf8(std::string_view bytes) {
  int damaged = 0, whole = 0;
  const std::string text = DecodeText(bytes, Utf8CodePage);
  for (const char *at = text.data(), *end = at + text.size(); at < end;)
    if (const char32_t c = NextCharacter(at, end); c >= 0x80) ++(c == 0xFFFD ? damaged : whole);
  return whole > damaged;
}

std::u32string CharactersOf(std::string_view bytes, int codePage) {
  const std::string text = DecodeText(bytes, codePage);
  std::u32string characters;
  for (const char *at = text.data(), *end = at + text.size(); at < end;)
    characters += LowerCharacter(NextCharacter(at, end));
  return characters;
}

/// One language has all letters of the word, there where they stand.
bool IsWesternWord(std::u32string_view word) {
  constexpr std::u32string_view languages[] = {U"àâçéèêëîïôùûüœæ", U"áéíñóúüªº",  U"áâãàçéêíóôõú", U"àçèéìíïòóúùü",
                                               U"åäæéöøü",         U"áðéíóúýþæö", U"äöüß"},
                                vowels = U"aeiouyáéíóúàâêîôäöü";
  const auto isOneOf = [](char32_t c, std::u32string_view letters) { return letters.find(c) != letters.npos; };
  const auto isInPlace = [&](size_t at) {
    const char32_t before = at ? word[at - 1] : 0, after = at + 1 < word.size() ? word[at + 1] : 0;
    switch (word[at]) {
    case U'ñ': return isOneOf(after, vowels);
    case U'è': return !isOneOf(after, vowels); // "Kuèera" is "Kučera"
    case U'ï': return isOneOf(before, vowels);
    case U'ã': return !after || isOneOf(after, U"oes");
    case U'õ': return after == U'e';
    case U'œ': return isOneOf(after, U"ui") || (before && !isOneOf(before, vowels)); // "Kœnig", but "Wiśniewski"
    case U'æ': return before != U'i';
    case U'þ': return !before;
    case U'ì':
    case U'ª':
    case U'º': return !after; // "Mª"
    default: return true;
    }
  };
  for (size_t at = 0; at < word.size(); ++at)
    if (!isInPlace(at)) return false;
  return std::ranges::any_of(languages, [&](std::u32string_view letters) {
    return std::ranges::all_of(word, [&](char32_t c) { return c < 0x80 || isOneOf(c, letters); });
  });
}

bool IsCentralWord(std::u32string_view word) {
  constexpr std::u32string_view languages[] = {U"áäčďéěíĺľňóôŕřšťúůýž", U"ąćęłńóśźż", U"áéíóöőúüű", U"ăâîşţ", U"čćđšž"};
  return std::ranges::any_of(languages, [&](std::u32string_view letters) {
    return std::ranges::all_of(word, [&](char32_t c) { return c < 0x80 || letters.find(c) != letters.npos; });
  });
}

/// Both charsets have letters in the same places: "Dvořák" is "Dvoøák" in the western one, and "Wałęsa" "Wa³êsa".
bool IsCentralEuropean(std::string_view bytes) {
  const std::u32string western = CharactersOf(bytes, WindowsCodePage),
                       central = CharactersOf(bytes, GetCodepageFromCharset("windows-1250"));
  const auto isLetter = [](char32_t c) { return u_isalpha(static_cast<UChar32>(c)); };
  int words = 0; // of central Europe alone, less those that may be western
  for (size_t at = 0, end = 0; western.size() == central.size() && at < central.size(); at = end + 1) {
    for (end = at; end < central.size() && (isLetter(central[end]) || isLetter(western[end]));) ++end;
    const std::u32string_view one(western.data() + at, end - at), other(central.data() + at, end - at);
    if (end - at > 1 && one != other) words += IsWesternWord(one) ? -1 : IsCentralWord(other);
  }
  return words > 0;
}

// What the choice begins with.
int GuessCodePage(std::string_view bytes) {
  bytes = bytes.substr(0, guessedBytes);
  const std::string detected = DetectedCharset(bytes);
  if (const int codePage = GetCodepageFromCharset(detected); codePage != -1 && bytes.find('\x1B') != bytes.npos)
    return codePage;
  if (IsMostlyUtf8(bytes)) return Utf8CodePage;
  int best = WindowsCodePage, most = CountWesternLetters(DecodeText(bytes, best));
  for (const char *const charset : OldCharsets) {
    const int other = GetCodepageFromCharset(charset), letters = CountWesternLetters(DecodeText(bytes, other));
    if (letters > most) best = other, most = letters;
  }
  if (best == WindowsCodePage && IsCentralEuropean(bytes)) best = GetCodepageFromCharset("windows-1250");
  std::string otherAlphabets[] = {"windows-1253", "iso-8859-7",   "windows-1255", "windows-1251", "koi8-r",
                                  "iso-8859-5",   "windows-1256", "euc-kr",       "gb2312",       "big5"};
  const auto isDetected = [&](const std::string &charset) {
    return EqualNoCase(charset, detected == "GB18030" ? "gb2312" : detected);
  };
  std::stable_partition(std::end(otherAlphabets) - 3, std::end(otherAlphabets), isDetected);
  int fewest = CountOddities(DecodeText(bytes, best));
  for (const std::string &charset : otherAlphabets) {
    bool isLost = false;
    const int other = GetCodepageFromCharset(charset), odd = CountOddities(DecodeText(bytes, other, &isLost));
    if (!isLost && odd < fewest) best = other, fewest = odd;
  }
  return best;
}

/// Words that the charsets read most differently: people know the names in their lists.
std::vector<std::string> TellingWords(std::string_view bytes, const std::vector<std::string> &charsets) {
  constexpr size_t searched = 1 << 20, compared = 50, enough = 3, longest = 24;
  constexpr std::string_view ends = " \t\r\n;,|\"<>()";
  bytes = bytes.substr(0, searched);
  std::vector<std::string> found, words;
  std::set<std::string> letters; // those that charsets may read differently
  while (!bytes.empty() && found.size() < compared) {
    const std::string word(bytes.substr(0, bytes.find_first_of(ends)));
    bytes.remove_prefix(std::min(word.size() + 1, bytes.size()));
    if (word.size() < 2 || word.size() > longest || IsAscii(word)) continue;
    std::string ofWord = word;
    std::erase_if(ofWord, [](char c) { return IsAscii({&c, 1}); });
    if (letters.insert(ofWord).second) found.push_back(word);
  }
  std::vector<std::string> readings(charsets.size());
  const auto read = [&](size_t charset, const std::string &word) {
    return readings[charset] + ' ' + DecodeText(word, GetCodepageFromCharset(charsets[charset]));
  };
  while (!found.empty() && words.size() < enough) {
    size_t best = 0, most = 0;
    for (size_t i = 0; i < found.size(); ++i) {
      std::set<std::string> different;
      for (size_t charset = 0; charset < charsets.size(); ++charset) different.insert(read(charset, found[i]));
      if (different.size() > most) best = i, most = different.size();
    }
    for (size_t charset = 0; charset < charsets.size(); ++charset) readings[charset] = read(charset, found[best]);
    words.push_back(found[best]);
    found.erase(found.begin() + static_cast<std::ptrdiff_t>(best));
  }
  return words;
}

/// Of single bytes: the neighbour that reads them as letters is the right one, where this one has invisible characters.
bool ReadsInvisible(std::string_view bytes, int codePage) {
  if (!IsSBCSCodePage(codePage)) return false;
  std::string letters;
  for (int byte = 0x80; byte < 0xA0; ++byte)
    if (byte != 0x85 && bytes.find(static_cast<char>(byte)) != std::string_view::npos)
      letters += static_cast<char>(byte);
  const std::string text = DecodeText(letters, codePage);
  for (const char *at = text.data(), *end = at + text.size(); at < end;)
    if (const char32_t c = NextCharacter(at, end); c >= 0x80 && c < 0xA0) return true;
  return false;
}

/// "Western (windows-1252):  João, Søren"
std::string ChoiceText(const std::string &charset, const std::vector<std::string> &words) {
  const bool isOld = std::ranges::find(OldCharsets, charset) != std::end(OldCharsets);
  std::string text = isOld ? Loc("qsCharset_" + charset) : LocCharset(charset);
  for (const std::string &word : words)
    text += (&word == &words[0] ? ":  " : ", ") + DecodeText(word, GetCodepageFromCharset(charset));
  return text;
}

/// The charset in which the text looks most like one.
int LikeliestOf(const std::vector<std::string> &charsets, std::string_view bytes) {
  const auto oddities = [text = bytes.substr(0, guessedBytes)](const std::string &charset) {
    return CountOddities(DecodeText(text, GetCodepageFromCharset(charset)));
  };
  return GetCodepageFromCharset(*std::ranges::min_element(charsets, {}, oddities));
}

std::optional<int> AskCodePage(std::string_view bytes, TAsk &ask) {
  std::vector<std::string> charsets = DefaultCharsets();
  charsets.insert(charsets.end(), std::begin(OldCharsets), std::end(OldCharsets));
  for (const auto &[name, codePage] : UserCodePages()) charsets.push_back(name);
  int guess = GuessCodePage(bytes);
  std::erase_if(charsets, [&](const std::string &charset) {
    const int codePage = GetCodepageFromCharset(charset);
    return codePage != guess && ReadsInvisible(bytes, codePage); // a single damaged byte may hide the right one
  });
  if (ReadsInvisible(bytes, guess)) guess = LikeliestOf(charsets, bytes);
  const std::vector<std::string> words = TellingWords(bytes, charsets);
  TChoiceQuestion question{.text = Loc("qsEncodingSelectOrEdit"), .picture = Picture::Question};
  for (const std::string &charset : charsets) {
    if (GetCodepageFromCharset(charset) == guess) question.chosen = static_cast<int>(question.choices.size());
    question.choices.push_back(ChoiceText(charset, words));
  }
  const std::optional<int> choice = ask.AskChoice(question);
  if (!choice || *choice < 0 || *choice >= static_cast<int>(charsets.size())) return std::nullopt;
  return GetCodepageFromCharset(charsets[*choice]);
}

} // namespace

int CodePageOfMark(std::string_view charset) {
  const int codePage = GetCodepageFromCharset(charset);
  return codePage == GetCodepageFromCharset("iso-8859-1") ? WindowsCodePage : codePage;
}

std::optional<std::string> StreamConvertCodePageToUnicode(std::string_view bytes, bool html, TAsk &ask) {
  for (const auto &[mark, codePage] : ByteOrderMarks)
    if (bytes.starts_with(mark)) {
      bytes.remove_prefix(mark.size());
      const bool isUtf16 = codePage == Utf16CodePage || codePage == Utf16BigEndianCodePage;
      return isUtf16 ? DecodeUtf16File(bytes, codePage) : DecodeText(bytes, codePage);
    }

  const int named = html ? CodePageOfPage(bytes) : -1;
  // Many pages are UTF-8 whatever they say: letters of a single-byte charset hardly ever look like it by chance.
  const bool maySayOtherwise = named != -1 && named != Utf8CodePage && !IsSBCSCodePage(named);
  if (!maySayOtherwise && IsValidUtf8(bytes) && !(named == -1 && bytes.find('\x1B') != std::string_view::npos))
    return std::string(bytes);

  bool lost = true;
  std::string text;
  if (named == -1 && IsValidUtf8(bytes) && bytes.find("\x1B$") != std::string_view::npos) // nothing else has that
    text = DecodeText(bytes, GetCodepageFromCharset("iso-2022-jp"), &lost);
  if (named != -1) text = DecodeText(bytes, named, &lost);
  while (lost) {
    const std::optional<int> codePage = AskCodePage(bytes, ask);
    if (!codePage) return std::nullopt;
    text = DecodeText(bytes, *codePage, &lost);
    if (lost && ConfirmAct(ask, Loc("qsImportUnreadableCharacters"), "qsContinue", true)) break;
  }
  return text;
}

std::optional<std::string> TextFileImport(const std::string &file, TAsk &ask) {
  return StreamConvertCodePageToUnicode(ReadFile(file), false, ask);
}
