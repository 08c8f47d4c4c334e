#include "message/PhotoNotes.h"
#include "message/HtmlTokens.h"
#include "message/PictureFormats.h"
#include <algorithm>
#include <array>
#include <zlib.h>

namespace {

using namespace std::string_view_literals;

enum Marker : unsigned char {
  FirstRestart = 0xD0,
  EndOfImage = 0xD9,
  StartOfScan = 0xDA,
  FirstApplication = 0xE0,
  Exif = 0xE1,
  LastApplication = 0xEF,
  Comment = 0xFE
};

constexpr std::string_view ExifName = "Exif\0\0"sv;

unsigned char ByteAt(std::string_view bytes, size_t at) {
  return at < bytes.size() ? static_cast<unsigned char>(bytes[at]) : 0;
}

/// Names of the segments that say how to read the pixels.
bool IsAboutPixels(std::string_view content) {
  return content.starts_with("JFIF\0"sv) || content.starts_with("ICC_PROFILE\0"sv) || content.starts_with("Adobe\0"sv);
}

/// How the picture must be turned, 1 to 8, out of the notes' first table: entries of tag, type, count and value.
int OrientationOf(std::string_view exif) {
  constexpr size_t EntrySize = 12;
  constexpr size_t OrientationTag = 0x0112;
  const bool isLittle = exif.starts_with("II");
  const auto number = [&](size_t at, size_t size) {
    size_t value = 0;
    for (size_t i = 0; i < size; ++i) value = value << 8 | ByteAt(exif, isLittle ? at + size - 1 - i : at + i);
    return value;
  };
  const size_t table = number(4, 4);
  for (size_t i = 0, count = number(table, 2); i < count; ++i)
    if (const size_t entry = table + 2 + i * EntrySize; number(entry, 2) == OrientationTag)
      return static_cast<int>(number(entry + 8, 2));
  return 1;
}

/// Notes that say nothing but which side is up; empty for a picture that isn't turned.
std::string OrientationOnly(std::string_view exif) {
  const int orientation = OrientationOf(exif);
  if (orientation <= 1 || orientation > 8) return "";
  std::string notes("MM\0\x2A\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0"sv);
  notes += static_cast<char>(orientation);
  return notes += "\0\0\0\0\0\0"sv;
}

/// Where the next marker stands. Inside pixels FF 00 and the restarts are no markers; more FF may stand before one.
size_t NextMarker(std::string_view file, size_t at) {
  for (; at + 1 < file.size(); ++at) {
    if (ByteAt(file, at) != 0xFF) continue;
    const unsigned char marker = ByteAt(file, at + 1);
    if (marker != 0 && marker != 0xFF && (marker < FirstRestart || marker >= EndOfImage)) return at;
  }
  return file.size();
}

std::string JpegWithoutNotes(std::string_view file) {
  constexpr std::string_view Start = "\xFF\xD8"sv;
  std::string kept(Start);
  kept.reserve(file.size());
  for (size_t at = Start.size(); at < file.size();) {
    const size_t found = NextMarker(file, at);
    kept += file.substr(at, found - at); // pixels
    const unsigned char marker = ByteAt(file, found + 1);
    if (marker == EndOfImage) return kept += file.substr(found, 2);
    const size_t size = 2 + size_t{ByteAt(file, found + 2)} * 256 + ByteAt(file, found + 3);
    const std::string_view segment = file.substr(found, size),
                           content = segment.substr(std::min<size_t>(4, segment.size()));
    const bool isNote = marker == Comment || (marker >= FirstApplication && marker <= LastApplication);
    if (!isNote || IsAboutPixels(content)) kept += segment;
    else if (marker == Exif && content.starts_with(ExifName))
      if (const std::string turned = OrientationOnly(content.substr(ExifName.size())); !turned.empty())
        kept.append("\xFF\xE1\0\x22"sv).append(ExifName) += turned;
    at = found + size;
  }
  return kept;
}

std::string BigEndian(size_t number) {
  std::string bytes;
  for (const int shift : {24, 16, 8, 0}) bytes += static_cast<char>(number >> shift);
  return bytes;
}

constexpr std::string_view PngStart = "\x89PNG\r\n\x1A\n"sv;

std::string PngWithoutNotes(std::string_view file) {
  constexpr size_t around = 12; // length, name and check sum of a chunk
  std::string kept(PngStart);
  kept.reserve(file.size());
  for (size_t at = kept.size(); at < file.size();) {
    size_t size = 0;
    for (size_t i = 0; i < 4; ++i) size = size << 8 | ByteAt(file, at + i);
    const std::string_view chunk = file.substr(at, size + around),
                           name = chunk.substr(std::min<size_t>(4, chunk.size()), 4);
    const bool isNote = std::ranges::count(std::array{"eXIf"sv, "tEXt"sv, "zTXt"sv, "iTXt"sv, "tIME"sv}, name) > 0;
    if (!isNote) kept += chunk;
    else if (name == "eXIf" && chunk.size() == size + around)
      if (const std::string turned = OrientationOnly(chunk.substr(8, size)); !turned.empty()) {
        const std::string content = "eXIf" + turned;
        const auto sum = crc32(0, reinterpret_cast<const Bytef *>(content.data()), static_cast<uInt>(content.size()));
        kept += BigEndian(turned.size()) + content + BigEndian(sum);
      }
    if (name == "IEND") break;
    at += size + around;
  }
  return kept;
}

std::string WebpWithoutNotes(std::string_view file) {
  constexpr size_t header = 12, ofChunk = 8;
  enum : char { SaysXmp = 4, SaysExif = 8 };
  const auto littleEndian = [](size_t number) {
    std::string bytes = BigEndian(number);
    std::ranges::reverse(bytes);
    return bytes;
  };
  const auto sizeAt = [&](size_t at) {
    size_t size = 0;
    for (size_t i = 4; i-- > 0;) size = size << 8 | ByteAt(file, at + i);
    return size;
  };
  file = file.substr(0, std::max(header, sizeAt(4) + 8)); // a telephone may hang a film behind it
  std::string kept(file.substr(0, header));
  kept.reserve(file.size());
  bool isTurned = false;
  for (size_t at = header; at + ofChunk <= file.size();) {
    const size_t size = sizeAt(at + 4);
    const std::string_view chunk = file.substr(at, ofChunk + size + size % 2), name = chunk.substr(0, 4);
    std::string_view exif = name == "EXIF" ? chunk.substr(ofChunk) : ""sv;
    if (exif.starts_with(ExifName)) exif.remove_prefix(ExifName.size());
    if (const std::string turned = OrientationOnly(exif); !turned.empty()) {
      kept.append("EXIF").append(littleEndian(turned.size())) += turned;
      isTurned = true;
    } else if (name != "EXIF" && name != "XMP ") {
      kept += chunk;
    }
    at += chunk.size();
  }
  constexpr size_t flags = header + ofChunk;
  if (kept.size() > flags && kept.compare(header, 4, "VP8X") == 0) {
    kept[flags] &= static_cast<char>(~(SaysXmp | SaysExif));
    if (isTurned) kept[flags] |= SaysExif;
  }
  return kept.replace(4, 4, littleEndian(kept.size() - 8));
}

std::string GifWithoutNotes(std::string_view file) {
  enum Block : unsigned char { Picture = 0x2C, Extension = 0x21, PlainText = 0x01, Control = 0xF9, Program = 0xFF };
  const auto colours = [&](size_t flags) { // bytes of their table
    return ByteAt(file, flags) & 0x80 ? size_t{3} << ((ByteAt(file, flags) & 7) + 1) : 0;
  };
  const auto behindPieces = [&](size_t at) {
    while (ByteAt(file, at)) at += 1 + ByteAt(file, at);
    return std::min(at + 1, file.size());
  };
  constexpr size_t header = 13, ofPicture = 10;
  size_t at = std::min(header + colours(10), file.size());
  std::string kept(file.substr(0, at));
  while (at < file.size()) {
    const unsigned char block = ByteAt(file, at), kind = ByteAt(file, at + 1);
    if (block == ';') break;
    if (block != Picture && block != Extension) return std::string(file); // no picture, or a broken one
    const size_t end = behindPieces(block == Picture ? at + ofPicture + colours(at + 9) + 1 : at + 2);
    const std::string_view whole = file.substr(at, end - at),
                           program = whole.substr(std::min<size_t>(3, whole.size()), 8);
    const bool isShown = block == Picture || kind == Control || kind == PlainText ||
                         (kind == Program && (program == "NETSCAPE" || program == "ANIMEXTS" || program == "ICCRGBG1"));
    if (isShown) kept += whole;
    at = end;
  }
  return at < file.size() ? kept += ';' : std::string(file);
}

/// Drawing programs write into it what they call the file, where it lies and who has drawn it.
std::string DrawingWithoutNotes(std::string_view file) {
  std::string kept, skipped; // the latter: the element that is left out just now
  for (const THtmlToken &token : HtmlTokens(file)) {
    const std::string_view text = file.substr(token.From, token.To - token.From);
    if (!skipped.empty()) {
      if (token.Kind == HtmlTokenKind::ClosingTag && token.Name == skipped) skipped.clear();
      continue;
    }
    if (text.starts_with("<!--")) continue;
    if (token.Kind != HtmlTokenKind::OpeningTag) {
      kept += text;
      continue;
    }
    if (IsOneOf(token.Name, {"metadata", "desc", "sodipodi:namedview"})) {
      if (!text.ends_with("/>")) skipped = token.Name;
      continue;
    }
    size_t done = 0;
    for (const THtmlAttribute &attribute : HtmlAttributes(text)) {
      const bool isNote = std::ranges::any_of(std::array{"inkscape:", "sodipodi:", "serif:", "data-"},
                                              [&](const char *own) { return attribute.Name.starts_with(own); });
      if (!isNote) continue;
      kept += text.substr(done, attribute.From - done);
      done = attribute.To;
    }
    kept += text.substr(done);
  }
  return kept;
}

} // namespace

std::string WithoutPhotoNotes(std::string_view file) {
  if (file.starts_with("\xFF\xD8\xFF"sv)) return JpegWithoutNotes(file);
  if (file.starts_with(PngStart)) return PngWithoutNotes(file);
  if (file.starts_with("GIF89a"sv)) return GifWithoutNotes(file);
  if (file.starts_with("RIFF"sv) && file.substr(0, 12).ends_with("WEBP"sv)) return WebpWithoutNotes(file);
  if (IsDrawing(file)) return DrawingWithoutNotes(file);
  return std::string(file);
}
