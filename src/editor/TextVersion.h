// The text version of a message, made from its HTML: texts in their order, with the addresses of links behind them.
#pragma once
#include <string>
#include <string_view>

/// Line ends are CR LF. With `correctSeparator` addresses are given with "&" for "&amp;".
std::string EditorHtml2Text(std::string_view html, bool correctSeparator);

class TMessageContent;

/// The euro sign has no place in ISO 8859-1. Mail programs read it where Windows has it, so the text version holds it there
/// in a campaign of that charset; to be called when the charset has changed.
void FitEuroSign(TMessageContent &content);
std::string WithEuroSign(std::string_view text, bool asInWindows);
