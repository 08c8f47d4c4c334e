// Small work on HTML texts. Tags are found without letter case.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

/// A plain text as HTML, its line ends as "<BR>". See StringToHtml for texts that must fit any charset.
std::string HtmlToText(std::string_view text);
/// Adds the line and a line end: "<BR>" in HTML, else CR LF.
void AddLnToStr(std::string &text, std::string_view line, bool html);
/// Names the charset in the page's head unless a META tag does so already.
void AddMetaCharset(std::string &html, std::string_view charset);
/// Removes the first tag that begins with the text ("META http-equiv="), and the CR LF behind it; the number of tags removed.
int DeleteTagContaining(std::string_view text, std::string &html);

int FontSizePx2Pt(int pixels);
/// A colour holds red in its lowest byte, then green and blue. Gives "#rrggbb".
std::string ColorToHtml(uint32_t colour);
/// The colour as opaque.
uint32_t ToLongword(uint32_t colour);
