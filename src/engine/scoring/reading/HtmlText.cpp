/*
 * Decoding happens inside the caller's own bytes: a read position runs ahead, a write position
 * follows, and what is left over can then be filled with spaces. DecodeText and
 * DecodeBlockEntities share one loop, DecodeInPlace, and differ in the function they hand it for
 * blanks. DecodeUrl has its own loop in TUrlDecoder, which also undoes percent codes and counts
 * the letters and digits they hid. Both loops leave what begins with "&" to DecodeEntity, which
 * takes names from a table built at compile time and computes numbers.
 */
#include "engine/scoring/reading/HtmlText.h"
#include "base/HtmlEntities.h"
#include "engine/blocks/BlockSearch.h"
#include <algorithm>
#include <array>

namespace {

/// The bytes 0x80 to 0x9F of Windows-1252.
constexpr char32_t typographic[] = {0x20AC, 0,      0x201A, 0x192,  0x201E, 0x2026, 0x2020, 0x2021,
                                    0x2C6,  0x2030, 0x160,  0x2039, 0x152,  0,      0x17D,  0,
                                    0,      0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                    0x2DC,  0x2122, 0x161,  0x203A, 0x153,  0,      0x17E,  0x178};

struct TLookAlike {
  char32_t Character;
  uint8_t Byte;
};
/// Quotes and dashes in their plain form, and Greek letters drawn like Latin ones.
constexpr TLookAlike plainForms[] = {{0xA0, ' '},   {0xAB, '"'},    {0xBB, '"'},    {0x201C, '"'},  {0x201D, '"'},
                                     {0x2033, '"'}, {0x2018, '\''}, {0x2019, '\''}, {0x2032, '\''}, {0x2013, '-'},
                                     {0x2014, '-'}, {0x2217, '*'},  {0x223C, '~'},  {0x3BC, 0xB5},  {0x3BD, 'v'},
                                     {0x391, 'A'},  {0x392, 'B'},   {0x395, 'E'},   {0x396, 'Z'},   {0x397, 'H'},
                                     {0x399, 'I'},  {0x39A, 'K'},   {0x39C, 'M'},   {0x39D, 'N'},   {0x39F, 'O'},
                                     {0x3A1, 'P'},  {0x3A4, 'T'},   {0x3A5, 'Y'},   {0x3A7, 'X'}};

// Plain forms come first because some lie below 0x100: 0xA0 must become a space and 0xAB a quote
// before the next test would keep them as they are. Of the rest, 0x2122 stands at index 25 of the
// typographic row and so gives 0x80 + 25 = 0x99.
constexpr uint8_t ByteOf(char32_t character) {
  for (const TLookAlike &plain : plainForms)
    if (plain.Character == character) return plain.Byte;
  if (character < 0x100) return static_cast<uint8_t>(character);
  for (size_t i = 0; i < std::size(typographic); ++i)
    if (typographic[i] == character) return static_cast<uint8_t>(0x80 + i);
  return cmOther;
}

constexpr auto entityBytes = [] {
  std::array<uint8_t, std::size(HtmlEntities)> bytes{};
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = ByteOf(HtmlEntities[i].Character);
  return bytes;
}();

/// Cuts the longest name with which the text begins; 0 when it begins with none.
uint8_t CutNamedEntity(TBlock &text) {
  const std::string_view view = text.View();
  const THtmlEntity *end = std::end(HtmlEntities), *found = nullptr;
  // The search needs HtmlEntities sorted by name. Looking for the first letter alone lands on the
  // first name that begins with it; the loop then walks through all names of that letter, since a
  // short name can be the start of a longer one.
  const THtmlEntity *row = std::lower_bound(std::begin(HtmlEntities), end, view.substr(0, 1),
                                            [](const THtmlEntity &a, std::string_view b) { return a.Name < b; });
  for (; row != end && row->Name[0] == view[0]; ++row)
    if (view.starts_with(row->Name) && (!found || row->Name.size() > found->Name.size())) found = row;
  if (!found) return 0;
  OffsetBlock(text, static_cast<int32_t>(found->Name.size()));
  return entityBytes[static_cast<size_t>(found - std::begin(HtmlEntities))];
}

/// The value of the digits at the start, cut off; a digit too many makes it a character that nobody knows.
uint32_t CutNumber(TBlock &text, uint32_t base, uint32_t digits) {
  uint32_t code = 0;
  // The cap is one above the last Unicode character, 0x10FFFF. Applied at each digit, it keeps the
  // product within 32 bits however many digits follow, and all of them are still cut off.
  for (; IsNotEmptyBlock(text) && CharClassTable.Has(*text.Ptr, digits); OffsetBlock(text, 1))
    code = std::min(code * base + HexValueTable[static_cast<uint8_t>(*text.Ptr)], 0x110000u);
  return code;
}

bool CutSemicolon(TBlock &text) {
  const bool found = IsNotEmptyBlock(text) && *text.Ptr == ';';
  if (found) OffsetBlock(text, 1);
  return found;
}

/// 0 when the text after "#" is no reference. A hexadecimal one takes no other end than ";" or that of the text.
uint32_t CutNumericEntity(TBlock &text) {
  if (*text.Ptr == 'x' || *text.Ptr == 'X') {
    OffsetBlock(text, 1);
    const uint32_t code = CutNumber(text, 16, cbHexa);
    return CutSemicolon(text) || IsEmptyBlock(text) ? code : 0;
  }
  // A decimal reference may end at any other byte: "&#65B" gives 65 and leaves "B", whereas
  // "&#x41g" is refused above and stays text.
  const uint32_t code = CutNumber(text, 10, cbDigit);
  CutSemicolon(text);
  return code;
}

bool IsDropped(char c) {
  const auto byte = static_cast<uint8_t>(c);
  return byte < 32 && c != '\t' && c != '\n' && c != '\r';
}

constexpr TByteSet specialInText = TByteSet("& \xA0").Add(0, 31);
constexpr TByteSet specialInUrl = TByteSet("%&\\").Add(0, 31);

int32_t FirstOf(TBlock text, const TByteSet &set) {
  const char *end = text.Ptr + text.Len, *found = std::find_if(text.Ptr, end, [&](char c) { return set.Has(c); });
  return found == end ? -1 : static_cast<int32_t>(found - text.Ptr);
}

/// Writes the decoded text over its beginning. `takeBlank(c, out)` writes what stands for a blank.
template <class TTakeBlank> int32_t DecodeInPlace(TBlock source, TCharset *charset, TTakeBlank takeBlank) {
  char *start = source.Writable(), *out = start;
  while (source.Len > 0) {
    const char c = *source.Ptr;
    if (!specialInText.Has(c)) {
      *out++ = c;
    } else if (c == '&') {
      // DecodeEntity moves the source itself, by one byte when there is no reference, so the step
      // at the end of the loop must be skipped. A reference that gives a space is treated like a
      // typed blank.
      const char decoded = static_cast<char>(DecodeEntity(source, charset));
      if (decoded == ' ') takeBlank(decoded, out);
      else *out++ = decoded;
      continue;
    } else if (!IsDropped(c)) takeBlank(c, out);
    ++source.Ptr;
    --source.Len;
  }
  return static_cast<int32_t>(out - start);
}

void FillTail(TBlock whole, int32_t used) {
  std::memset(whole.Writable() + used, ' ', static_cast<size_t>(whole.Len - used));
}

int HexPair(TBlock text) {
  if (text.Len < 3 || !CharClassTable.Has(text.Ptr[1], cbHexa) || !CharClassTable.Has(text.Ptr[2], cbHexa)) return -1;
  return HexValueTable[static_cast<uint8_t>(text.Ptr[1])] * 16 + HexValueTable[static_cast<uint8_t>(text.Ptr[2])];
}

/// Senders whose ordinary links are written in codes.
constexpr std::string_view exemptSenders[] = {"barclays", "ticketmaster"};

class TUrlDecoder {
public:
  explicit TUrlDecoder(TBlock source) : rest_(source), start_(source.Writable()), out_(start_) {}

  TBlock Decode(bool isFile) {
    while (IsNotEmptyBlock(rest_) && !IsDropped(*rest_.Ptr)) DecodeNext(isFile);
    return TBlock(start_, static_cast<int32_t>(out_ - start_));
  }
  int32_t Hidden() const { return hidden_; }

private:
  void DecodeNext(bool isFile) {
    const char c = *rest_.Ptr;
    // After the first "?" an ampersand separates parameters, so "?a=1&copy=2" must keep its
    // "&copy". A "?" written as a percent code starts the query too, one written as a reference
    // doesn't.
    const bool isEntity = c == '&' && !inQuery_;
    char decoded = c;
    if (isEntity) {
      TBlock before = rest_;
      decoded = static_cast<char>(DecodeEntity(rest_, nullptr));
      Count(decoded, before.Len - rest_.Len > 1);
    } else {
      // Codes are undone only once: "%2541" gives "%41", because the decoded "%" already lies
      // behind the reading position. A "%" without two hexadecimal digits is copied as it stands.
      const int code = c == '%' ? HexPair(rest_) : -1;
      if (code >= 0) Count(decoded = static_cast<char>(code), true);
      OffsetBlock(rest_, code >= 0 ? 3 : 1);
    }
    if (c == '\t' || c == '\n' || c == '\r') return;
    // A backslash with a slash on either side is read as a slash. In a "file:" address this is
    // ordinary and doesn't count as hiding.
    if (c == '\\' && ((out_ > start_ && out_[-1] == '/') || (IsNotEmptyBlock(rest_) && *rest_.Ptr == '/'))) {
      decoded = '/';
      hidden_ += !isFile;
    }
    *out_++ = decoded;
    if (decoded == '?' && !isEntity) inQuery_ = true;
  }
  void Count(char decoded, bool wasCode) {
    hidden_ += wasCode && CharClassTable.Has(decoded, cbLower | cbUpper | cbDigit);
  }

  TBlock rest_;
  char *start_, *out_;
  int32_t hidden_ = 0;
  bool inQuery_ = false;
};

} // namespace

uint8_t DecodeEntity(TBlock &text, TCharset *charset) {
  OffsetBlock(text, 1);
  if (text.Len < 2 || (*text.Ptr != '#' && !CharClassTable.Has(*text.Ptr, cbLower | cbUpper))) return '&';
  // A copy is read, so that on failure the text has moved past "&" alone and what follows is still
  // there to be read as plain text.
  TBlock rest = text;
  uint32_t code = 0;
  if (*rest.Ptr == '#') {
    OffsetBlock(rest, 1);
    code = CutNumericEntity(rest);
  } else if ((code = CutNamedEntity(rest)) != 0) CutSemicolon(rest);
  if (code == 0) return '&';
  const bool isNamed = *text.Ptr != '#';
  text = rest;
  if (isNamed) return static_cast<uint8_t>(code);
  return charset ? charset->UcToCp1252(code) : UcToCp1252(code);
}

void DecodeText(THtmlItemRec &item, TCharset *charset, bool keepLines) {
  if (item.Kind != THtmlItemKind::Text) return;
  const char *start = item.Text.Ptr;
  const int32_t length = DecodeInPlace(item.Text, charset, [=](char c, char *&out) {
    // With lines kept, each blank stays one byte and runs of spaces aren't joined. Otherwise a run
    // shrinks to one space, also at the start of the item, where it may separate a word from the
    // item before.
    if (keepLines) *out++ = c == '\n' || c == '\r' ? c : ' ';
    else if (out == start || out[-1] != ' ') *out++ = ' ';
  });
  FillTail(item.Text, length);
  item.Text.Len = length;
  item.SetFlag(THtmlItemRec::Blank, BlockTestAllBitSet(item.Text, cbBlank | cbNbsp));
  item.SetFlag(THtmlItemRec::WhiteOnly, BlockTestAllBitSet(item.Text, cbBlank));
}

void DecodeBlockEntities(TBlock source, TCharset *charset, TBlock &result) {
  result = source;
  if (IsEmptyBlock(source)) return;
  result.Len = DecodeInPlace(source, charset, [start = source.Ptr](char, char *&out) {
    if (out > start && out[-1] != ' ') *out++ = ' ';
  });
  FillTail(source, result.Len);
}

void DecodeUrl(TBlock source, int32_t &obfuscations, bool blankTail, TBlock &result) {
  const TBlock whole = source;
  BlockTrim(source);
  result = source;
  if (FirstOf(source, specialInUrl) < 0) return;
  TUrlDecoder decoder(source);
  const bool isExempt = std::any_of(std::begin(exemptSenders), std::end(exemptSenders),
                                    [&](std::string_view sender) { return BlockContainStr(source, sender); });
  result = decoder.Decode(BlockBeginByStr(whole, "file:"));
  // The end is measured from the start of `whole`, as trimming may have moved the address. For "
  // %41b " the result "Ab" ends after 1 + 2 = 3 bytes, so the last three of six are filled.
  if (blankTail && IsNotEmptyBlock(whole)) FillTail(whole, static_cast<int32_t>(result.Ptr + result.Len - whole.Ptr));
  // However many characters were hidden, an address adds one at most, and one with "@" in its
  // result adds none.
  if (decoder.Hidden() > 0 && !isExempt && BlockChrPos(result, '@') < 0) ++obfuscations;
}
