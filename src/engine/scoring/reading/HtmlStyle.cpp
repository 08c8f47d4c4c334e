/*
 * Reads colours, font sizes and declarations out of tag parameters and style texts, and judges
 * whether a colour stands out from its background. The style getters walk the declarations one by
 * one until a name matches, then pass the value to a colour or size parser. Colours come out as
 * 0xRRGGBB or a negative special value, sizes as numbers from 0 to 72. The caller's colour or size
 * stays untouched when the parameter or declaration isn't there. Names and values are views into
 * the caller's text, which must outlive them.
 */
#include "engine/scoring/reading/HtmlStyle.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/HashTab.h"
#include "engine/scoring/reading/HtmlItem.h"
#include <algorithm>
#include <charconv>
#include <cmath>

namespace {

struct THtmlColor {
  std::string_view Name;
  uint32_t Value;
};
// clang-format off
constexpr THtmlColor colorNames[] = {
  {"AliceBlue", 0xF0F8FF}, {"AntiqueWhite", 0xFAEBD7}, {"Aqua", 0x00FFFF}, {"Aquamarine", 0x7FFFD4},
  {"Azure", 0xF0FFFF}, {"Beige", 0xF5F5DC}, {"Bisque", 0xFFE4C4}, {"Black", 0x000000}, {"BlanchedAlmond", 0xFFEBCD},
  {"Blue", 0x0000FF}, {"BlueViolet", 0x8A2BE2}, {"Brown", 0xA52A2A}, {"BurlyWood", 0xDEB887},
  {"CadetBlue", 0x5F9EA0}, {"Chartreuse", 0x7FFF00}, {"Chocolate", 0xD2691E}, {"Coral", 0xFF7F50},
  {"CornflowerBlue", 0x6495ED}, {"Cornsilk", 0xFFF8DC}, {"Crimson", 0xDC143C}, {"Cyan", 0x00FFFF},
  {"DarkBlue", 0x00008B}, {"DarkCyan", 0x008B8B}, {"DarkGoldenRod", 0xB8860B}, {"DarkGray", 0xA9A9A9},
  {"DarkGreen", 0x006400}, {"DarkKhaki", 0xBDB76B}, {"DarkMagenta", 0x8B008B}, {"DarkOliveGreen", 0x556B2F},
  {"Darkorange", 0xFF8C00}, {"DarkOrchid", 0x9932CC}, {"DarkRed", 0x8B0000}, {"DarkSalmon", 0xE9967A},
  {"DarkSeaGreen", 0x8FBC8F}, {"DarkSlateBlue", 0x483D8B}, {"DarkSlateGray", 0x2F4F4F}, {"DarkTurquoise", 0x00CED1},
  {"DarkViolet", 0x9400D3}, {"DeepPink", 0xFF1493}, {"DeepSkyBlue", 0x00BFFF}, {"DimGray", 0x696969},
  {"DodgerBlue", 0x1E90FF}, {"Feldspar", 0xD19275}, {"FireBrick", 0xB22222}, {"FloralWhite", 0xFFFAF0},
  {"ForestGreen", 0x228B22}, {"Fuchsia", 0xFF00FF}, {"Gainsboro", 0xDCDCDC}, {"GhostWhite", 0xF8F8FF},
  {"Gold", 0xFFD700}, {"GoldenRod", 0xDAA520}, {"Gray", 0x808080}, {"Green", 0x008000}, {"GreenYellow", 0xADFF2F},
  {"HoneyDew", 0xF0FFF0}, {"HotPink", 0xFF69B4}, {"IndianRed", 0xCD5C5C}, {"Indigo", 0x4B0082}, {"Ivory", 0xFFFFF0},
  {"Khaki", 0xF0E68C}, {"Lavender", 0xE6E6FA}, {"LavenderBlush", 0xFFF0F5}, {"LawnGreen", 0x7CFC00},
  {"LemonChiffon", 0xFFFACD}, {"LightBlue", 0xADD8E6}, {"LightCoral", 0xF08080}, {"LightCyan", 0xE0FFFF},
  {"LightGoldenRodYellow", 0xFAFAD2}, {"LightGrey", 0xD3D3D3}, {"LightGreen", 0x90EE90}, {"LightPink", 0xFFB6C1},
  {"LightSalmon", 0xFFA07A}, {"LightSeaGreen", 0x20B2AA}, {"LightSkyBlue", 0x87CEFA}, {"LightSlateBlue", 0x8470FF},
  {"LightSlateGray", 0x778899}, {"LightSteelBlue", 0xB0C4DE}, {"LightYellow", 0xFFFFE0}, {"Lime", 0x00FF00},
  {"LimeGreen", 0x32CD32}, {"Linen", 0xFAF0E6}, {"Magenta", 0xFF00FF}, {"Maroon", 0x800000},
  {"MediumAquaMarine", 0x66CDAA}, {"MediumBlue", 0x0000CD}, {"MediumOrchid", 0xBA55D3}, {"MediumPurple", 0x9370D8},
  {"MediumSeaGreen", 0x3CB371}, {"MediumSlateBlue", 0x7B68EE}, {"MediumSpringGreen", 0x00FA9A},
  {"MediumTurquoise", 0x48D1CC}, {"MediumVioletRed", 0xC71585}, {"MidnightBlue", 0x191970}, {"MintCream", 0xF5FFFA},
  {"MistyRose", 0xFFE4E1}, {"Moccasin", 0xFFE4B5}, {"NavajoWhite", 0xFFDEAD}, {"Navy", 0x000080},
  {"OldLace", 0xFDF5E6}, {"Olive", 0x808000}, {"OliveDrab", 0x6B8E23}, {"Orange", 0xFFA500},
  {"OrangeRed", 0xFF4500}, {"Orchid", 0xDA70D6}, {"PaleGoldenRod", 0xEEE8AA}, {"PaleGreen", 0x98FB98},
  {"PaleTurquoise", 0xAFEEEE}, {"PaleVioletRed", 0xD87093}, {"PapayaWhip", 0xFFEFD5}, {"PeachPuff", 0xFFDAB9},
  {"Peru", 0xCD853F}, {"Pink", 0xFFC0CB}, {"Plum", 0xDDA0DD}, {"PowderBlue", 0xB0E0E6}, {"Purple", 0x800080},
  {"Red", 0xFF0000}, {"RosyBrown", 0xBC8F8F}, {"RoyalBlue", 0x4169E1}, {"SaddleBrown", 0x8B4513},
  {"Salmon", 0xFA8072}, {"SandyBrown", 0xF4A460}, {"SeaGreen", 0x2E8B57}, {"SeaShell", 0xFFF5EE},
  {"Sienna", 0xA0522D}, {"Silver", 0xC0C0C0}, {"SkyBlue", 0x87CEEB}, {"SlateBlue", 0x6A5ACD},
  {"SlateGray", 0x708090}, {"Snow", 0xFFFAFA}, {"SpringGreen", 0x00FF7F}, {"SteelBlue", 0x4682B4},
  {"Tan", 0xD2B48C}, {"Teal", 0x008080}, {"Thistle", 0xD8BFD8}, {"Tomato", 0xFF6347}, {"Turquoise", 0x40E0D0},
  {"Violet", 0xEE82EE}, {"VioletRed", 0xD02090}, {"Wheat", 0xF5DEB3}, {"White", 0xFFFFFF}, {"WhiteSmoke", 0xF5F5F5},
  {"Yellow", 0xFFFF00}, {"YellowGreen", 0x9ACD32}, {"WindowText", 0x000000}};
// clang-format on

constexpr std::string_view sizeNames[] = {"xx-small", "x-small", "small", "medium", "large", "x-large", "xx-large"};
/// In points: of those names, and of the old sizes 1 to 7.
constexpr uint8_t sizes[] = {7, 10, 12, 14, 18, 24, 36};
constexpr int32_t largestSize = 72;

bool IsSign(char c) { return c == '+' || c == '-'; }

// -1 marks a component that can't be read and makes ParseRgb give up. "50%" becomes 50 * 255 / 100
// = 127.
int32_t ParseColorComponent(TBlock text) {
  BlockTrim(text);
  if (IsEmptyBlock(text)) return -1;
  if (text.Ptr[text.Len - 1] != '%') return BlockToInt(text, -1);
  --text.Len;
  if (IsEmptyBlock(text) || !BlockTestAllBitSet(text, cbDigit)) return -1;
  // The cap holds the result to 2,550,000; a percentage of ten digits would otherwise not fit into
  // 32 bits.
  return static_cast<int32_t>(std::min(BlockToInt(text, 0), 1000000) * int64_t(255) / 100);
}

/// Components beyond 255 aren't cut: they spill into each other, as they always did.
int32_t ParseRgb(TBlock components) {
  BlockTrim(components);
  BlockUnWrap(components, '(', ')');
  int32_t color = 0;
  for (int i = 0; i < 3; ++i) {
    TBlock component = components;
    if (i < 2) BlockBeforeChar(components, component, ',');
    const int32_t value = ParseColorComponent(component);
    if (value == -1) return NoColor;
    // rgb(255,0,0) runs through 255, 65,280 and 16,711,680, which is 0xFF0000; rgb(0,256,0) spills
    // into 0x010000. The sum is unsigned because large components can overflow, which is undefined
    // for signed numbers.
    color = static_cast<int32_t>(static_cast<uint32_t>(color) * 256 + static_cast<uint32_t>(value));
  }
  return color;
}

/// Three components of two digits each, taken from the thirds of the number.
int32_t ParseHexColor(TBlock digits) {
  if (IsNotEmptyBlock(digits) && !BlockTestAllBitSet(digits, cbHexa)) return NoColor;
  const auto digit = [&](int32_t i) { return i < digits.Len ? HexValueTable[static_cast<uint8_t>(digits.Ptr[i])] : 0; };
  // Rounded up, with missing digits read as 0: "12345" has thirds of 2 and gives 0x123450. With
  // twelve digits the thirds are 4 long and the pairs start at 0, 4 and 8. No digits at all give
  // 0, black.
  const int32_t third = (digits.Len + 2) / 3;
  int32_t color = 0;
  for (int32_t i = 0; i < 3; ++i) color = color * 256 + digit(i * third) * 16 + digit(i * third + 1);
  return color;
}

/// The number of a name; NoColor for an unknown one.
int32_t FindColorName(TBlock name) {
  // Built once, on the first call; the language guards the initialisation when several threads
  // arrive together.
  static const struct TNames : THashTab {
    TNames() : THashTab(LowerKeys) {
      for (const THtmlColor &color : colorNames) Insert(color.Name, color.Value);
    }
  } names;
  const int32_t index = names.FindKey(name);
  return index < 0 ? NoColor : static_cast<int32_t>(names.GetData(index));
}

bool GetParamColor(TBlock tag, std::string_view name, int32_t &color) {
  TBlock value;
  if (!GetTagParam(tag, name, value)) return false;
  // A value that is there but can't be read sets the colour to NoColor, and the result is still
  // true.
  color = ParseHtmlColor(value);
  return true;
}

/// The size in points of "12px", "1.5em", "10"; false when it is no number.
bool ParseStyleSize(TBlock value, uint8_t &size) {
  int32_t factor = 1;
  // One em counts as 10, so "1.5em" is 15; px and pt are taken alike.
  if (BlockEndByStr(value, "em")) factor = 10;
  if (factor == 10 || BlockEndByStr(value, "px") || BlockEndByStr(value, "pt")) value.Len -= 2;
  if (!IsBlockNumeric(value, true, true)) return false;
  double number = BlockToInt(value, 0);
  if (BlockChrPos(value, '.') >= 0) {
    // from_chars accepts a minus sign but no plus.
    if (*value.Ptr == '+') OffsetBlock(value, 1);
    const char *end = value.Ptr + value.Len;
    const auto [stop, error] = std::from_chars(value.Ptr, end, number);
    if (error != std::errc() || stop != end) return false;
  }
  // Clamped before the cast, so the number fits the byte and can't become NoSize, 255. A negative
  // size ends as 0, "12.5px" as 13.
  size = static_cast<uint8_t>(std::lround(std::clamp(number * factor, 0.0, double(largestSize))));
  return true;
}

/// Comments that begin right here, as many as there are.
void SkipStyleComments(TBlock &style) {
  while (BlockBeginByStr(style, "/*")) {
    TBlock comment, rest = style;
    // Stepping over the opening mark first keeps its star from serving as the start of the closing
    // one. Without a closing mark just these two bytes are dropped and the rest is read as style.
    OffsetBlock(rest, 2);
    if (BlockCaseStrPos(rest, "*/") >= 0) BlockBeforeStr(rest, comment, "*/");
    style = rest;
    BlockLeftTrim(style);
  }
}

} // namespace

int32_t ParseHtmlColor(TBlock value) {
  if (const int32_t rgb = BlockStrPos(value, "rgb("); rgb >= 0) {
    // An offset of 3 keeps the parenthesis, which ParseRgb unwraps.
    OffsetBlock(value, rgb + 3);
    return ParseRgb(value);
  }
  TBlock digits = value;
  if (const int32_t mark = BlockChrPos(value, '#'); mark >= 0) OffsetBlock(digits, mark + 1);
  // The whole value is tried as a name before it is read as hex digits. The "#" is optional:
  // "FF0000" reads like "#FF0000".
  const int32_t named = FindColorName(value);
  return named != NoColor ? named : ParseHexColor(digits);
}

bool ColorCompare(int32_t color, int32_t background) {
  // Each channel must differ by less than 24. NoColor and ImageBackground are negative, so an
  // unknown colour never counts as close, here or in the test below.
  if (color > 0 && background > 0) {
    const auto isClose = [=](int shift) {
      return std::abs((color >> shift & 0xFF) - (background >> shift & 0xFF)) < 24;
    };
    if (isClose(0) && isClose(8) && isClose(16)) return true;
  }
  // On white, light greys count as close a little further out: 0xE5E5E5 is 26 away and fails
  // above, but masks to 0xE0E0E0.
  return background == 0xFFFFFF && (color & 0xF0F0F0) == 0xE0E0E0;
}

bool GetTagColor(TBlock tag, int32_t &color) { return GetParamColor(tag, "color", color); }

bool GetTagBackgroundColor(TBlock tag, int32_t &color) {
  TBlock value;
  if (!GetTagParam(tag, "background", value)) return GetParamColor(tag, "bgcolor", color);
  // Differs from NoColor, so THtmlStack::Push takes it as a set background that hides an outer
  // one, and as a negative number it never makes text invisible.
  color = ImageBackground;
  return true;
}

bool GetStyleColor(TBlock style, int32_t &color) {
  TBlock value;
  if (!GetStyleProp(style, "color", value)) return false;
  color = ParseHtmlColor(value);
  return true;
}

bool GetStyleBackgroundColor(TBlock style, int32_t &color) {
  TBlock value;
  const auto holdsImage = [&](std::string_view name) {
    return GetStyleProp(style, name, value) && BlockContainStr(value, "url(");
  };
  // The order decides: an image by its own property, then the plain colour, then the shorthand.
  // holdsImage leaves what it found in value, so the last colour branch reads a "background" that
  // has no url(.
  if (holdsImage("background-image")) color = ImageBackground;
  else if (GetStyleProp(style, "background-color", value)) color = ParseHtmlColor(value);
  else if (holdsImage("background")) color = ImageBackground;
  else if (IsNotEmptyBlock(value)) color = ParseHtmlColor(value);
  else return false;
  return true;
}

void ParseHtmlFontSize(TBlock value, uint8_t &size) {
  if (!IsBlockNumeric(value, true, false)) return;
  // A sign makes the number relative to 3: "+1" is 4 and gives 14, "-2" is 1 and gives 7. The
  // first clamp keeps the sum small, the second keeps the index inside the table.
  const int32_t number = std::clamp(BlockToInt(value, 0), -10, 10) + (IsSign(*value.Ptr) ? 3 : 0);
  size = sizes[std::clamp(number, 1, 7) - 1];
}

void GetTagFontSize(TBlock tag, std::string_view paramName, uint8_t &size) {
  TBlock value;
  if (GetTagParam(tag, paramName, value)) ParseHtmlFontSize(value, size);
}

void GetStyleFontSize(TBlock style, uint8_t &size) {
  TBlock value;
  // Tested first, so that no font-size can make an element visible that isn't displayed.
  if (GetStyleProp(style, "display", value) && BlockCompareStr(value, "none")) {
    size = 0;
    return;
  }
  if (!GetStyleProp(style, "font-size", value)) return;
  BlockTrim(value);
  // A percentage depends on the size around the element, which isn't known here, so size stays.
  if (IsEmptyBlock(value) || BlockEndByStr(value, "%")) return;
  const auto name = std::find_if(std::begin(sizeNames), std::end(sizeNames),
                                 [&](std::string_view known) { return BlockCompareStr(value, known); });
  if (name != std::end(sizeNames)) size = sizes[name - std::begin(sizeNames)];
  else ParseStyleSize(value, size);
}

bool GetStyleProp(TBlock style, std::string_view name, TBlock &value) {
  return GetStylePropValue(style, TBlock(name), value);
}

bool GetStylePropValue(TBlock style, TBlock name, TBlock &value) {
  // style is this function's own copy, so the caller's block stays whole. value serves each step
  // of the search and is overwritten even when the result is false.
  TBlock found;
  for (bool is = GetFirstStyleProp(style, found, value); is; is = GetNextStyleProp(style, found, value))
    if (BlockCompare(found, name)) return true;
  return false;
}

bool GetFirstStyleProp(TBlock &style, TBlock &name, TBlock &value) {
  BlockUnquote(style);
  return GetNextStyleProp(style, name, value);
}

bool GetNextStyleProp(TBlock &style, TBlock &name, TBlock &value) {
  // From "color:red;font-size:0" the first call gives "color" and "red" and leaves "font-size:0".
  // Blanks, semicolons and comments must go first, or they would become part of the name. A
  // semicolon inside quotes doesn't end the declaration.
  BlockLeftTrimBitSet(style, cbBlank | cbSemicolon);
  SkipStyleComments(style);
  BlockUnquote(style);
  TBlock declaration;
  BlockBeforeUnquotedChar(style, ';', false, declaration);
  BlockBeforeChar(declaration, ':', true, name);
  value = declaration;
  return IsNotEmptyBlock(name);
}
