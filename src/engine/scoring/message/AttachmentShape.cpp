/*
 * Turns an attached PDF or MP3 file into a short text that describes how it is built. PdfShape
 * goes through the content object by object and abbreviates the names in it, while Mp3Shape
 * decodes the first frame header through fixed tables. The PDF helpers shorten one string_view
 * from the front, so what is left of it is the reading position.
 */
#include "engine/scoring/message/AttachmentShape.h"
#include <algorithm>
#include <array>
#include <cstdint>

namespace {

constexpr std::string_view Blanks(" \t\r\n\f\v");

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsUpper(char c) { return c >= 'A' && c <= 'Z'; }
bool IsLetter(char c) { return IsUpper(c) || (c >= 'a' && c <= 'z'); }

std::string_view CutRun(std::string_view &text, bool (*belongs)(char)) {
  const auto end = std::find_if_not(text.begin(), text.end(), belongs);
  const std::string_view run = text.substr(0, static_cast<size_t>(end - text.begin()));
  text.remove_prefix(run.size());
  return run;
}

// A failed find passes npos, which the clamp turns into the end of the text. The loops below rely
// on that to finish.
void CutTo(std::string_view &text, size_t place) { text.remove_prefix(std::min(place, text.size())); }

/// "12 0 obj" at the start of the text.
bool CutObjectStart(std::string_view &text) {
  // Works on a copy, so a failed match leaves the text where it was. Exactly one blank must follow
  // each number.
  std::string_view rest = text;
  const auto cutNumber = [&] {
    const bool found = !CutRun(rest, IsDigit).empty() && rest.starts_with(' ');
    if (found) rest.remove_prefix(1);
    return found;
  };
  if (!cutNumber() || !cutNumber() || !rest.starts_with("obj")) return false;
  rest.remove_prefix(3);
  text = rest;
  return true;
}

/// "FontDescriptor" is "FD", "Pages" is "Pag".
std::string ShortName(std::string_view name) {
  std::string capitals;
  std::copy_if(name.begin(), name.end(), std::back_inserter(capitals), IsUpper);
  // One capital is not enough: "Type" becomes "Typ".
  return capitals.size() > 1 ? capitals : std::string(name.substr(0, 3));
}

std::string ObjectShape(std::string_view object) {
  // Names are read only up to the stream, whose bytes may hold slashes of their own. "<< /Type
  // /FontDescriptor >> stream" gives "/Typ,FD!".
  const size_t stream = object.find("stream");
  std::string_view rest = object.substr(0, stream);
  std::string adn = "/";
  for (CutTo(rest, rest.find('/')); !rest.empty(); CutTo(rest, rest.find('/'))) {
    rest.remove_prefix(1);
    const std::string_view name = CutRun(rest, IsLetter);
    if (name.empty()) continue;
    if (adn.size() > 1) adn += ',';
    adn += ShortName(name);
  }
  if (stream != std::string_view::npos) adn += '!';
  return adn;
}

} // namespace

std::string PdfShape(std::string_view content) {
  constexpr std::string_view start = "%PDF-1.", end = "endobj";
  if (!content.starts_with(start)) return "PDF:Error";
  content.remove_prefix(start.size());
  // The version is what follows "1.", so "%PDF-1.4" starts the result with "PDF:4".
  const size_t versionEnd = std::min(content.find_first_of(Blanks), content.size());
  std::string adn = "PDF:" + std::string(content.substr(0, versionEnd));
  CutTo(content, versionEnd);
  // Past the blanks, a round cuts at least one character in whichever branch it takes, so the loop
  // ends.
  for (;;) {
    CutTo(content, content.find_first_not_of(Blanks));
    if (content.empty()) return adn;
    if (content.starts_with('%')) {
      CutTo(content, content.find_first_of("\r\n"));
    } else if (CutObjectStart(content)) {
      // An object without its end mark runs to the end of the content.
      const size_t length = std::min(content.find(end), content.size());
      adn += ObjectShape(content.substr(0, length));
      CutTo(content, length + end.size());
    } else {
      CutTo(content, content.find_first_of(Blanks));
    }
  }
}

namespace {

using TBitrates = std::array<std::string_view, 16>;
// Four bits of the frame header are the index into these tables, so the order of the entries is
// fixed.
constexpr TBitrates FirstLayer = {"free", "32",  "64",  "96",  "128", "160", "192", "224",
                                  "256",  "288", "320", "352", "384", "416", "448", "bad"};
constexpr TBitrates SecondLayer = {"free", "32",  "48",  "56",  "64",  "80",  "96",  "112",
                                   "128",  "160", "192", "224", "256", "320", "384", "bad"};
constexpr TBitrates ThirdLayer = {"free", "32",  "40",  "48",  "56",  "64",  "80",  "96",
                                  "112",  "128", "160", "192", "224", "256", "320", "bad"};
constexpr TBitrates LowThirdLayer = {"free",      "8 (8)",     "16 (16)",   "24 (24)",  "32 (32)",  "64 (40)",
                                     "80 (48)",   "56 (56)",   "64 (64)",   "128 (80)", "160 (96)", "112 (112)",
                                     "128 (128)", "256 (144)", "320 (160)", "bad"};

constexpr uint8_t Mpeg1 = 3;
constexpr std::string_view Versions[] = {"MPEG2.5", "Reserved", "MPEG2.0", "MPEG1.0"};
constexpr std::string_view Layers[] = {"Reserved", "Layer3", "Layer2", "Layer1"};
constexpr std::string_view SampleRates[][4] = {
    {"11025", "12000", "8000", "0"},
    {"0", "0", "0", "0"},
    {"22050", "24000", "16000", "0"},
    {"44100", "48000", "32000", "0"},
};
constexpr std::string_view ChannelModes[] = {"Stereo", "JS Stereo", "DC Stereo", "Mono"};
constexpr std::string_view Emphases[] = {"None", "50/15 ms", "Reserved", "CCIT J.17"};

std::string_view Bitrate(uint8_t version, uint8_t layer, uint8_t index) {
  // The two layer bits count backwards: 3 is layer 1, 1 is layer 3, and 0 is reserved.
  switch (layer) {
  case 3: return FirstLayer[index];
  case 2: return SecondLayer[index];
  case 1: return (version == Mpeg1 ? ThirdLayer : LowThirdLayer)[index];
  default: return "bad";
  }
}

} // namespace

std::string Mp3Shape(std::string_view content) {
  constexpr size_t tailLength = 128; // of the tag at the end of such files
  // The bound also keeps the four bytes read at i inside the content. With 128 bytes or fewer the
  // result is empty.
  for (size_t i = 0; i + tailLength < content.size(); ++i) {
    const auto byte = [&](size_t n) { return static_cast<uint8_t>(content[i + n]); };
    // A frame begins with eleven set bits. The first such place decides, even if its fields turn
    // out reserved or bad.
    if (byte(0) != 0xFF || byte(1) < 0xE0) continue;
    // The bytes FF FB 90 44 give version 3, layer 1, bitrate index 9 and rate index 0:
    // "MPEG1.0!Layer3!128!44100!JS Stereo!None!Original!NonCopyright".
    const uint8_t version = byte(1) >> 3 & 3, layer = byte(1) >> 1 & 3;
    std::string adn;
    for (const std::string_view text :
         {Versions[version], Layers[layer], Bitrate(version, layer, byte(2) >> 4),
          SampleRates[version][byte(2) >> 2 & 3], ChannelModes[byte(3) >> 6], Emphases[byte(3) & 3]})
      adn.append(text).append("!");
    return adn + (byte(3) & 4 ? "Original" : "NonOriginal") + (byte(3) & 8 ? "!Copyright" : "!NonCopyright");
  }
  return {};
}
