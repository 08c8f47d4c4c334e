#include "shared/TextImport.h"
#include "base/Files.h"
#include "base/Utf8.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <memory>
#include <unicode/ucsdet.h>
#include <utility>

namespace {

constexpr const char *OldCharsets[] = {"macintosh", "ibm850"}; // of files only: no message is written in them
constexpr int Utf16CodePage = 1200, Utf16BigEndianCodePage = 1201;

struct TMark {
  std::string_view bytes;
  int codePage;
};
constexpr TMark ByteOrderMarks[] = {
    {"\xEF\xBB\xBF", Utf8CodePage}, {"\xFF\xFE", Utf16CodePage}, {"\xFE\xFF", Utf16BigEndianCodePage}};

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

/// How many of the letters that western Europe uses most stand where they may: capitals among capitals.
int CountWesternLetters(std::string_view text) {
  constexpr std::u32string_view most = U"éèàçêäüßáíóúñ", vowels = U"aeiou";
  const auto isLetter = [](char32_t c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; };
  const auto isUsual = [&](char32_t before, char32_t c) {
    const bool isAfterVowel = vowels.find(before) != vowels.npos;
    if (c == U'á' && before == 'a') return false;                                                    // "Straße"
    return most.find(c) != most.npos || (c == U'ö' && !isAfterVowel) || (c == U'î' && isAfterVowel); // "Köln", "Benoît"
  };
  const auto isCapital = [](char32_t c) { return LowerCharacter(c) != c; };
  int count = 0;
  char32_t before = ' ', c = ' ';
  for (const char *at = text.data(), *end = at + text.size(); c;) {
    const char32_t after = at < end ? NextCharacter(at, end) : 0;
    if (isUsual(LowerCharacter(before), LowerCharacter(c)))
      count += !isLetter(before) || isCapital(c) == isCapital(isLetter(after) ? after : before);
    before = std::exchange(c, after);
  }
  return count;
}

// What the choice begins with. The library takes short western texts for central European or Turkish ones.
int GuessCodePage(std::string_view bytes) {
  constexpr size_t enough = 20000;
  constexpr std::string_view latin[] = {"ISO-8859-1", "ISO-8859-2", "ISO-8859-9", "windows-1250", "windows-1254"};
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<UCharsetDetector, decltype(&ucsdet_close)> detector(ucsdet_open(&error), ucsdet_close);
  ucsdet_setText(detector.get(), bytes.data(), static_cast<int32_t>(std::min(bytes.size(), enough)), &error);
  const UCharsetMatch *match = ucsdet_detect(detector.get(), &error);
  const char *name = match ? ucsdet_getName(match, &error) : nullptr;
  const bool isLatin =
      U_FAILURE(error) || !name || std::find(std::begin(latin), std::end(latin), name) != std::end(latin);
  const int codePage = isLatin ? WindowsCodePage : GetCodepageFromCharset(name);
  if (codePage != WindowsCodePage && codePage != -1) return codePage;
  int best = WindowsCodePage, most = CountWesternLetters(DecodeText(bytes.substr(0, enough), best));
  for (const char *const charset : OldCharsets) {
    const int other = GetCodepageFromCharset(charset),
              letters = CountWesternLetters(DecodeText(bytes.substr(0, enough), other));
    if (letters > most) best = other, most = letters;
  }
  return best;
}

/// Words that the charsets read differently: people know the names in their lists.
std::vector<std::string> TellingWords(std::string_view bytes) {
  constexpr size_t searched = 1 << 20, enough = 3, longest = 24;
  constexpr std::string_view ends = " \t\r\n;,|\"<>()";
  bytes = bytes.substr(0, searched);
  std::vector<std::string> words;
  while (!bytes.empty() && words.size() < enough) {
    const std::string word(bytes.substr(0, bytes.find_first_of(ends)));
    bytes.remove_prefix(std::min(word.size() + 1, bytes.size()));
    const bool isTelling = word.size() > 1 && word.size() <= longest && !IsAscii(word);
    if (isTelling && std::find(words.begin(), words.end(), word) == words.end()) words.push_back(word);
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

std::optional<int> AskCodePage(std::string_view bytes, TAsk &ask) {
  std::vector<std::string> charsets = DefaultCharsets();
  charsets.insert(charsets.end(), std::begin(OldCharsets), std::end(OldCharsets));
  for (const auto &[name, codePage] : UserCodePages()) charsets.push_back(name);
  const int guess = GuessCodePage(bytes);
  const std::vector<std::string> words = TellingWords(bytes);
  std::erase_if(charsets, [&](const std::string &charset) {
    const int codePage = GetCodepageFromCharset(charset);
    return codePage != guess && ReadsInvisible(bytes, codePage);
  });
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
    if (bytes.starts_with(mark)) return DecodeText(bytes.substr(mark.size()), codePage);

  const int named = html ? CodePageOfPage(bytes) : -1;
  // Many pages are UTF-8 whatever they say: letters of a single-byte charset hardly ever look like it by chance.
  const bool maySayOtherwise = named != -1 && named != Utf8CodePage && !IsSBCSCodePage(named);
  if (!maySayOtherwise && IsValidUtf8(bytes) && !(named == -1 && bytes.find('\x1B') != std::string_view::npos))
    return std::string(bytes);

  bool lost = true;
  std::string text;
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
