// Colours, sizes and style declarations as mail writes them, to tell what a reader can't see.
#pragma once
#include "engine/blocks/Block.h"

/// A colour is 0xRRGGBB or one of these.
inline constexpr int32_t NoColor = -1, ImageBackground = -2;

/// "#FFF", "rgb(100%,0,0)", a name. A short number isn't doubled: "#FFF" is 0xFFFFF0, and rules count on it.
int32_t ParseHtmlColor(TBlock value);
/// Too close to tell a text from its background?
bool ColorCompare(int32_t color, int32_t background);

// These leave the colour or the size as it was when there is nothing to read.

bool GetTagColor(TBlock tag, int32_t &color);
bool GetTagBackgroundColor(TBlock tag, int32_t &color);
bool GetStyleColor(TBlock style, int32_t &color);
bool GetStyleBackgroundColor(TBlock style, int32_t &color);

/// The old sizes 1 to 7, "+1", "-2", become points.
void ParseHtmlFontSize(TBlock value, uint8_t &size);
void GetTagFontSize(TBlock tag, std::string_view paramName, uint8_t &size);
/// 0 for what isn't displayed.
void GetStyleFontSize(TBlock style, uint8_t &size);

/// The value of the first declaration of that name.
bool GetStyleProp(TBlock style, std::string_view name, TBlock &value);
bool GetStylePropValue(TBlock style, TBlock name, TBlock &value);
/// One declaration after the other; `style` shrinks. False at the end, or at one without a name.
bool GetFirstStyleProp(TBlock &style, TBlock &name, TBlock &value);
bool GetNextStyleProp(TBlock &style, TBlock &name, TBlock &value);
