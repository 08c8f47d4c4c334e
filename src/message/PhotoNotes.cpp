#include "message/PhotoNotes.h"
#include <algorithm>
#include <optional>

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

/// Notes that say nothing but which side is up.
std::string OrientationSegment(int orientation) {
  std::string segment("\xFF\xE1\0\x22"
                      "Exif\0\0MM\0\x2A\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0"sv);
  segment += static_cast<char>(orientation);
  return segment += "\0\0\0\0\0\0"sv;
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

} // namespace

std::string WithoutPhotoNotes(std::string_view file) {
  constexpr std::string_view Start = "\xFF\xD8"sv;
  if (!file.starts_with("\xFF\xD8\xFF"sv)) return std::string(file);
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
      if (const int turned = OrientationOf(content.substr(ExifName.size())); turned > 1 && turned <= 8)
        kept += OrientationSegment(turned);
    at = found + size;
  }
  return kept;
}
