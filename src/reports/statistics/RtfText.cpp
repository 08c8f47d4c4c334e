/*
 * Writes texts and pictures as RTF and edits RTF pages by the marks in them. Texts are escaped
 * character by character into plain ASCII. The functions for marks search the page from its start
 * each time and keep no position between calls. A picture gets a palette, is wrapped as a bitmap
 * in the single drawing record of a Windows metafile, and goes into the page as hexadecimal
 * digits. The sizes in the metafile's header are worked out before anything is written, so they
 * must match what WriteBitmap puts out.
 */
#include "reports/statistics/RtfText.h"
#include "base/Utf8.h"
#include "reports/statistics/PalettePicture.h"
#include <cmath>

std::string RtfText(std::string_view text) {
  std::string result;
  const auto addUnit = [&](char32_t unit) { // 16 bits with a sign; "?" is for readers that know no Unicode
    result += "\\u" + std::to_string(static_cast<int16_t>(unit)) + "?";
  };
  for (const char *at = text.data(), *const end = at + text.size(); at < end;) {
    const char32_t c = NextCharacter(at, end);
    if (c == '\\' || c == '{' || c == '}') (result += '\\') += static_cast<char>(c);
    else if (c == '\n') result += "\\line ";
    else if (c == '\t') result += "\\tab ";
    else if (c < ' ') continue;
    else if (c < 0x80) result += static_cast<char>(c);
    else if (c >= InvalidByte) result += '?';
    else if (c < 0x10000) addUnit(c);
    else {
      addUnit(0xD800 + ((c - 0x10000) >> 10));
      addUnit(0xDC00 + ((c - 0x10000) & 0x3FF));
    }
  }
  return result;
}

namespace {

// Left at zero it means "not found"; erasing or copying it then does nothing.
struct TStretch {
  size_t Begin = 0, Length = 0;
};
// Both marks belong to the stretch: "[" and "]" in "ab[x]cd" give begin 2 and length 3.
TStretch FindStretch(std::string_view text, std::string_view start, std::string_view end) {
  const size_t from = text.find(start), to = text.find(end);
  if (from == text.npos || to == text.npos || to < from) return {};
  return {from, to + end.size() - from};
}

} // namespace

void DeleteIn(std::string &text, std::string_view start, std::string_view end) {
  const TStretch found = FindStretch(text, start, end);
  text.erase(found.Begin, found.Length);
}

std::string GetIn(std::string &text, std::string_view start, std::string_view end, bool take) {
  const TStretch found = FindStretch(text, start, end);
  std::string block = text.substr(found.Begin, found.Length);
  if (take) text.erase(found.Begin, found.Length);
  return block;
}

void DeleteFirstPositioningTag(std::string &text, std::string_view mark) {
  if (const size_t at = text.find(mark); at != text.npos) text.erase(at, mark.size());
}

// Since the mark stays behind the inserted text, pieces added one after another keep their order.
void AddTextBefore(std::string &text, std::string_view mark, std::string_view inserted) {
  const size_t at = text.find(mark);
  text.insert(at == text.npos ? 0 : at, inserted);
}

// Pictures

namespace {

constexpr int ScreenDpi = 96, MetricInch = 2540; // hundredths of a millimetre

/// Numbers of a metafile have their lowest byte first and are written as hexadecimal digits.
class THexWriter {
public:
  void Byte(uint8_t value) {
    constexpr char digits[] = "0123456789abcdef";
    (text_ += digits[value >> 4]) += digits[value & 15];
  }
  void Word(int value) { Byte(static_cast<uint8_t>(value)), Byte(static_cast<uint8_t>(value >> 8)); }
  // The low word goes first: 40 becomes "28000000".
  void Long(int64_t value) { Word(static_cast<int>(value)), Word(static_cast<int>(value >> 16)); }
  void Reserve(size_t bytes) { text_.reserve(bytes * 2); }
  std::string Take() { return std::move(text_); }

private:
  std::string text_;
};

/// A bitmap of whole rows from the bottom, each filled up to four bytes, behind its colours.
void WriteBitmap(THexWriter &out, const TReportBitmap &picture, const TPalettePicture &pixels) {
  out.Long(40), out.Long(picture.Width), out.Long(picture.Height), out.Word(1), out.Word(8);
  for (int i = 0; i < 4; ++i) out.Long(0); // no compression, no size of its own
  // The reader finds the pixels by this number of colours, so it must equal the entries written
  // next.
  out.Long(static_cast<int64_t>(pixels.Colours.size())), out.Long(0);
  for (const uint32_t colour : pixels.Colours) out.Long(colour);
  const auto row = static_cast<size_t>(picture.Width);
  for (int y = picture.Height - 1; y >= 0; --y) {
    for (const char c : std::string_view(pixels.Pixels).substr(static_cast<size_t>(y) * row, row))
      out.Byte(static_cast<uint8_t>(c));
    // A row of 5 pixels gets 3 zero bytes. Metafile reckons with the same filling.
    for (size_t i = row; i % 4 != 0; ++i) out.Byte(0);
  }
}

std::string Metafile(const TReportBitmap &picture) {
  const TPalettePicture pixels = WithPalette(picture);
  const int width = picture.ShownWidth, height = picture.ShownHeight;
  const int64_t rows = (int64_t(picture.Width) + 3) / 4 * 4 * picture.Height,
                colours = 4 * static_cast<int64_t>(pixels.Colours.size());
  // Three words for size and function, ten for the copying mode and eight numbers, then the
  // bitmap. With 5 by 2 pixels and 2 colours, that is 13 + (40 + 8 + 16) / 2 = 45.
  const int64_t stretch = 3 + 10 + (40 + colours + rows) / 2; // words of the record, which holds the bitmap
  THexWriter out;
  out.Reserve(static_cast<size_t>(rows + colours) + 200);
  // Header: type, its own words, version, words of all, objects, words of the longest record, a reserved one
  out.Word(1), out.Word(9), out.Word(0x300), out.Long(9 + 5 + 5 + stretch + 3), out.Word(0), out.Long(stretch),
      out.Word(0);
  out.Long(5), out.Word(0x020B), out.Word(0), out.Word(0);          // SetWindowOrg
  out.Long(5), out.Word(0x020C), out.Word(height), out.Word(width); // SetWindowExt
  out.Long(stretch), out.Word(0x0B41), out.Long(0x00CC0020);        // DibStretchBlt, copying
  // A metafile lists parameters last first: source height and width, source corner, then the same
  // for the target. Each must fit in 16 bits.
  for (const int value : {picture.Height, picture.Width, 0, 0, height, width, 0, 0}) out.Word(value);
  WriteBitmap(out, picture, pixels);
  out.Long(3), out.Word(0);
  return out.Take();
}

} // namespace

std::string Bitmap2RTF(const TReportBitmap &picture) {
  if (picture.Pixels.empty()) return "";
  // 96 pixels are an inch and give 2540. The space behind "\pich" ends its number, or the digits
  // of the picture would be read as part of it.
  const auto metric = [](int pixels) { return std::to_string(std::lround(double(pixels) * MetricInch / ScreenDpi)); };
  return "{\\pict\\wmetafile8\\picw" + metric(picture.ShownWidth) + "\\pich" + metric(picture.ShownHeight) + " " +
         Metafile(picture) + "}";
}
