/*
 * Converts text between UTF-8 and other charsets, and reports whether anything was lost on the
 * way. DecodeText and EncodeText choose among four ways: UTF-8 is only checked and repaired,
 * charsets of single bytes go through cached tables, others through an ICU converter opened for
 * the call, and a code page that ICU can't open is treated as Windows-1252. The helpers only ever
 * set the loss flag to true, so the entry points clear it first. Building on these, the last
 * functions handle fields of uncertain charset and UTF-16 files with other text appended.
 */
#include "shared/Charsets.h"
#include "base/Utf8.h"
#include <algorithm>
#include <array>
#include <cctype>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <unicode/ucnv.h>
#include <unicode/ucnv_cb.h>
#include <unicode/ustring.h>

namespace {

constexpr char16_t NoCharacter = 0xFFFD;

void Report(bool *lost, bool value) {
  if (lost) *lost = value;
}

// The library's name for a code page of Windows.
std::string ConverterName(int codePage) {
  // Searched before the rules below, because some of these numbers would fall under them and get a
  // wrong name: 20866 would become "ibm-866", another Cyrillic charset than KOI8-R.
  static constexpr std::pair<int, const char *> names[] = {
      {708, "iso-8859-6"},        {932, "windows-31j"},      {1200, "UTF-16LE"},
      {1201, "UTF-16BE"},         {1361, "ibm-1363"},        {10000, "macintosh"},
      {10006, "x-mac-greek"},     {10007, "x-mac-cyrillic"}, {10029, "x-mac-centraleurroman"},
      {10081, "x-mac-turkish"},   {20127, "us-ascii"},       {20866, "koi8-r"},
      {21866, "koi8-u"},          {50220, "iso-2022-jp"},    {50221, "iso-2022-jp"},
      {50222, "iso-2022-jp"},     {50225, "iso-2022-kr"},    {50227, "iso-2022-cn"},
      {50229, "iso-2022-cn-ext"}, {51932, "euc-jp"},         {51936, "gb2312"},
      {51949, "euc-kr"},          {52936, "hz-gb-2312"},     {54936, "gb18030"},
      {65000, "utf-7"},           {12000, "UTF-32LE"},       {Utf8CodePage, "utf-8"}};
  for (const auto &[number, name] : names)
    if (number == codePage) return name;
  // For example, 28597 gives "iso-8859-7", and the next rule turns 20273 into "ibm-273".
  if (codePage > 28590 && codePage <= 28606) return "iso-8859-" + std::to_string(codePage - 28590);
  if (codePage > 20000 && codePage < 21000) return "ibm-" + std::to_string(codePage - 20000);
  if (codePage >= 57002 && codePage <= 57011) {
    static constexpr int versions[] = {0, 1, 4, 5, 1, 3, 7, 8, 6, 2}; // the scripts as Windows numbers them
    return "ISCII,version=" + std::to_string(versions[codePage - 57002]);
  }
  return "windows-" + std::to_string(codePage);
}

struct TConverterCloser {
  void operator()(UConverter *converter) const { ucnv_close(converter); }
};
using TConverter = std::unique_ptr<UConverter, TConverterCloser>;

// Null for a code page of 0 or less, such as the -1 of an unknown charset name, and for one that
// ICU knows under neither name. The caller owns the converter.
TConverter OpenConverter(int codePage) {
  if (codePage <= 0) return nullptr;
  UErrorCode error = U_ZERO_ERROR;
  TConverter converter(ucnv_open(ConverterName(codePage).c_str(), &error));
  if (U_FAILURE(error)) {
    // ICU functions do nothing when they are handed an error that is already set, so it must be
    // cleared before the second try: 850 is tried as "windows-850", then as "ibm-850".
    error = U_ZERO_ERROR;
    converter.reset(ucnv_open(("ibm-" + std::to_string(codePage)).c_str(), &error));
  }
  return U_FAILURE(error) ? nullptr : std::move(converter);
}

// A charset of single bytes as two look-up tables.
struct TSingleByteCharset {
  std::array<char16_t, 256> characters;
  // Bytes that Decode reports as lost, though it still writes a character for them.
  std::array<bool, 256> meaningless{};
  // Three bytes are enough, since a single UTF-16 unit never takes more in UTF-8; U+FFFD takes
  // exactly three.
  std::array<std::array<char, 3>, 256> utf8;
  std::array<uint8_t, 256> utf8Length;
  std::vector<uint8_t> bytes = std::vector<uint8_t>(0x10000); // of each character; 0 where there is none
  // True while each byte below 0x80 stands for the same ASCII character. Only then may pure ASCII
  // be copied unconverted; EBCDIC charsets, for example, need the tables.
  bool asciiIsPlain = true;

  TSingleByteCharset(UConverter *converter, int codePage) {
    const bool isIso = codePage > 28590 && codePage <= 28606;
    UErrorCode error = U_ZERO_ERROR;
    // With this callback an undefined byte fails instead of yielding a substitute, so the loop can
    // tell it from a real character.
    ucnv_setToUCallBack(converter, UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
    for (int byte = 255; byte >= 0; --byte) { // downwards: of two bytes for one character the lower one is written
      const char source = static_cast<char>(byte);
      UChar target[8];
      error = U_ZERO_ERROR;
      const int length = ucnv_toUChars(converter, target, 8, &source, 1, &error);
      const char16_t character = U_SUCCESS(error) && length == 1 ? target[0] : NoCharacter;
      characters[byte] = character;
      // The library keeps a byte without meaning as a control character, so that it survives a way back.
      meaningless[byte] = character == NoCharacter || (!isIso && character >= 0x80 && character < 0xA0);
      if (character != NoCharacter) bytes[character] = static_cast<uint8_t>(byte);
      std::string text;
      AppendCharacter(text, character);
      utf8Length[byte] = static_cast<uint8_t>(text.size());
      std::copy(text.begin(), text.end(), utf8[byte].begin());
      if (byte < 0x80 && character != byte) asciiIsPlain = false;
    }
  }

  // Sets `lost` only when there is damage and never clears it. The first pass adds up the length,
  // so that the second can write without growing the string: "a" and 0xE9 in Windows-1252 need 1 +
  // 2 = 3 bytes.
  std::string Decode(std::string_view source, bool *lost) const {
    if (asciiIsPlain && IsAscii(source)) return std::string(source);
    size_t length = 0;
    bool damaged = false;
    for (char c : source) {
      length += utf8Length[static_cast<uint8_t>(c)];
      damaged |= meaningless[static_cast<uint8_t>(c)];
    }
    std::string text(length, '\0');
    char *out = text.data();
    for (char c : source) {
      const auto byte = static_cast<uint8_t>(c);
      for (uint8_t i = 0; i < utf8Length[byte]; ++i) *out++ = utf8[byte][i];
    }
    if (damaged) Report(lost, true);
    return text;
  }

  std::string Encode(std::string_view text, bool *lost) const {
    if (asciiIsPlain && IsAscii(text)) return std::string(text);
    // Large enough, because a character takes at least one byte of UTF-8 and gives exactly one
    // here: "é€" shrinks from 5 bytes to 2 in Windows-1252. The rest is cut off at the end.
    std::string result(text.size(), '\0');
    char *out = result.data();
    for (const char *at = text.data(), *end = at + text.size(); at < end;) {
      const char32_t character = NextCharacter(at, end);
      // Characters above 0xFFFF lie outside the table and count as missing. A 0 found in the table
      // also means missing, except for the character 0 itself. The question mark is looked up as
      // well, since its byte may differ from ASCII.
      const uint8_t byte = character < bytes.size() ? bytes[character] : 0;
      if (byte == 0 && character != 0) {
        *out++ = static_cast<char>(bytes['?']);
        Report(lost, true);
      } else {
        *out++ = static_cast<char>(byte);
      }
    }
    result.resize(out - result.data());
    return result;
  }
};

// Null for all other charsets. Tables are built once and live as long as the program.
const TSingleByteCharset *SingleByteCharset(int codePage) {
  // Each thread remembers its last answer, so that converting many texts of one charset takes the
  // lock once. The initial pair of 0 and null is a right answer too, as OpenConverter refuses 0.
  thread_local int lastCodePage = 0;
  thread_local const TSingleByteCharset *last = nullptr;
  if (codePage == lastCodePage) return last;
  static std::mutex mutex;
  static std::map<int, std::unique_ptr<const TSingleByteCharset>> known;
  const std::lock_guard guard(mutex);
  auto found = known.find(codePage);
  if (found == known.end()) {
    const TConverter converter = OpenConverter(codePage);
    const bool isSingle = converter && ucnv_getMaxCharSize(converter.get()) == 1;
    // Null is stored as well, so a charset of several bytes is examined only once. Entries are
    // never removed or changed, which is why the plain pointer may be kept and used without the
    // lock.
    found =
        known.emplace(codePage, isSingle ? std::make_unique<TSingleByteCharset>(converter.get(), codePage) : nullptr)
            .first;
  }
  lastCodePage = codePage;
  return last = found->second.get();
}

const TSingleByteCharset &WindowsCharset() {
  static const TSingleByteCharset &charset = *SingleByteCharset(WindowsCodePage);
  return charset;
}

// Serves both directions, as UTF-8 is source and target alike. Each damaged byte becomes U+FFFD,
// which takes three bytes, so the text can outgrow what was reserved.
std::string RepairUtf8(std::string_view bytes, bool *lost) {
  std::string text;
  text.reserve(bytes.size());
  for (const char *at = bytes.data(), *end = at + bytes.size(); at < end;) {
    const char32_t character = NextCharacter(at, end);
    if (character >= InvalidByte) Report(lost, true);
    AppendCharacter(text, character >= InvalidByte ? NoCharacter : character);
  }
  return text;
}

void NoteUnreadable(const void *lost, UConverterToUnicodeArgs *args, const char *, int32_t,
                    UConverterCallbackReason reason, UErrorCode *error) {
  // The higher reasons are reset, close and clone. Closing happens after DecodeByLibrary has
  // returned, when the flag behind `lost` no longer exists, so nothing may be written through it
  // then.
  if (reason > UCNV_IRREGULAR) return;
  *static_cast<bool *>(const_cast<void *>(lost)) = true;
  *error = U_ZERO_ERROR;
  const UChar replacement[] = {NoCharacter};
  ucnv_cbToUWriteUChars(args, replacement, 1, 0, error);
}

void NoteUnwritable(const void *lost, UConverterFromUnicodeArgs *args, const UChar *, int32_t, UChar32,
                    UConverterCallbackReason reason, UErrorCode *error) {
  if (reason > UCNV_IRREGULAR) return;
  *static_cast<bool *>(const_cast<void *>(lost)) = true;
  *error = U_ZERO_ERROR;
  // Passed to ICU as a character and not as a byte, so that it comes out in the form that the
  // target charset needs at this point.
  const UChar questionMark[] = {'?'};
  const UChar *source = questionMark;
  ucnv_cbFromUWriteUChars(args, &source, source + 1, 0, error);
}

std::string DecodeByLibrary(std::string_view bytes, UConverter *converter, bool *lost) {
  bool damaged = false;
  UErrorCode error = U_ZERO_ERROR;
  ucnv_setToUCallBack(converter, NoteUnreadable, &damaged, nullptr, nullptr, &error);
  std::string text;
  UChar buffer[2048];
  const char *source = bytes.data(), *const end = source + bytes.size();
  // Lives outside the loop, because a surrogate pair can be split between two fillings of the
  // buffer. The halves D83D and DE00 together give U+1F600.
  char16_t highHalf = 0;
  do {
    // A full buffer is reported as an error, which must be cleared or the next call would do
    // nothing. ICU moves `source` forward itself, so each turn goes on where the last one stopped.
    error = U_ZERO_ERROR;
    UChar *target = buffer;
    ucnv_toUnicode(converter, &target, buffer + std::size(buffer), &source, end, nullptr, true, &error);
    for (const UChar *at = buffer; at < target; ++at) {
      if (U16_IS_LEAD(*at)) highHalf = *at;
      else AppendCharacter(text, U16_IS_TRAIL(*at) ? U16_GET_SUPPLEMENTARY(highHalf, *at) : *at);
    }
  } while (error == U_BUFFER_OVERFLOW_ERROR);
  if (damaged || U_FAILURE(error)) Report(lost, true);
  return text;
}

std::string EncodeByLibrary(std::string_view text, UConverter *converter, bool *lost) {
  std::u16string wide;
  // Enough for any text, since UTF-16 never needs more units than UTF-8 needs bytes.
  wide.reserve(text.size());
  bool damaged = false;
  for (const char *at = text.data(), *end = at + text.size(); at < end;) {
    const char32_t character = NextCharacter(at, end);
    // Damaged bytes are replaced here, before ICU sees the text, so they have to set the flag
    // themselves.
    if (character >= InvalidByte) {
      damaged = true;
      wide.push_back('?');
    } else if (character >= 0x10000) {
      wide.push_back(U16_LEAD(character));
      wide.push_back(U16_TRAIL(character));
    } else {
      wide.push_back(static_cast<char16_t>(character));
    }
  }
  UErrorCode error = U_ZERO_ERROR;
  ucnv_setFromUCallBack(converter, NoteUnwritable, &damaged, nullptr, nullptr, &error);
  std::string bytes;
  char buffer[4096];
  const UChar *source = wide.data(), *const end = source + wide.size();
  do {
    error = U_ZERO_ERROR;
    char *target = buffer;
    // The `true` says that no more input follows. ICU then also writes what a charset with shift
    // states needs at its end, such as the return to ASCII in ISO-2022-JP.
    ucnv_fromUnicode(converter, &target, buffer + sizeof buffer, &source, end, nullptr, true, &error);
    bytes.append(buffer, target);
  } while (error == U_BUFFER_OVERFLOW_ERROR);
  if (damaged || U_FAILURE(error)) Report(lost, true);
  return bytes;
}

} // namespace

bool IsValidUtf8(std::string_view bytes) {
  const char *at = bytes.data(), *const end = at + bytes.size();
  while (at < end) {
    // Skips ASCII eight bytes at a time: a high bit set in any of them stops the run, and the next
    // character is then checked singly. The copy by memcpy allows for unaligned addresses. Empty
    // input is valid.
    uint64_t eight;
    while (end - at >= 8 && (std::memcpy(&eight, at, 8), (eight & 0x8080808080808080) == 0)) at += 8;
    if (at < end && NextCharacter(at, end) >= InvalidByte) return false;
  }
  return true;
}

std::string DecodeText(std::string_view bytes, int codePage, bool *lost) {
  Report(lost, false);
  if (codePage == Utf8CodePage) return IsValidUtf8(bytes) ? std::string(bytes) : RepairUtf8(bytes, lost);
  if (const TSingleByteCharset *charset = SingleByteCharset(codePage)) return charset->Decode(bytes, lost);
  if (const TConverter converter = OpenConverter(codePage)) return DecodeByLibrary(bytes, converter.get(), lost);
  // The charset is unknown, so whatever goes beyond ASCII counts as lost, even if Windows-1252 has
  // a character for it.
  Report(lost, !IsAscii(bytes));
  return WindowsCharset().Decode(bytes, lost);
}

std::string EncodeText(std::string_view text, int codePage, bool *lost) {
  Report(lost, false);
  if (codePage == Utf8CodePage) return IsValidUtf8(text) ? std::string(text) : RepairUtf8(text, lost);
  if (const TSingleByteCharset *charset = SingleByteCharset(codePage)) return charset->Encode(text, lost);
  if (const TConverter converter = OpenConverter(codePage)) return EncodeByLibrary(text, converter.get(), lost);
  Report(lost, !IsAscii(text));
  return WindowsCharset().Encode(text, lost);
}

std::string AnsiTranscode(std::string_view bytes, int fromCodePage, int toCodePage, bool *lost) {
  // Two flags are needed, because EncodeText clears the one it gets and would wipe out what
  // DecodeText found. Byte 0x81 from Windows-1252 to UTF-8 is unreadable but not unwritable.
  bool unreadable = false, unwritable = false;
  std::string result = EncodeText(DecodeText(bytes, fromCodePage, &unreadable), toCodePage, &unwritable);
  Report(lost, unreadable || unwritable);
  return result;
}

std::string DecodeMixed(std::string_view bytes) {
  return IsValidUtf8(bytes) ? std::string(bytes) : WindowsCharset().Decode(bytes, nullptr);
}

/// A dot and two letters behind it. Chinese words hardly ever look like that, but 東區 has the bytes "qg@S".
static bool HasDomain(std::string_view text) {
  // The cast matters: std::isalnum is undefined for negative values, which bytes above 0x7F can be
  // as char. Digits pass as letters too.
  const auto isLetter = [&](size_t at) { return at < text.size() && std::isalnum(static_cast<uint8_t>(text[at])); };
  for (size_t dot = text.find('.'); dot != text.npos; dot = text.find('.', dot + 1))
    if (isLetter(dot + 1) && isLetter(dot + 2)) return true;
  return false;
}

size_t LengthOfUtf16(std::string_view bytes, int codePage) {
  const size_t high = codePage == Utf16CodePage ? 1 : 0; // 0 in each letter, separator and line end of a western text
  size_t end = bytes.size() / 2 * 2;
  while (end > 0 && bytes[end - 2 + high]) end -= 2;
  const std::string_view rest = bytes.substr(end);
  const bool isOther = rest.size() % 2 || (HasDomain(rest) && IsValidUtf8(rest));
  return isOther ? end : bytes.size();
}

std::string DecodeUtf16File(std::string_view bytes, int codePage) {
  const size_t length = LengthOfUtf16(bytes, codePage);
  return DecodeText(bytes.substr(0, length), codePage) + DecodeMixed(bytes.substr(length));
}
