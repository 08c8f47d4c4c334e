// The text version of a message, made from its HTML: texts in their order, with the addresses of links behind them.
#pragma once
#include <string>
#include <string_view>

/// Line ends are CR LF. With `correctSeparator` addresses are given with "&" for "&amp;".
std::string EditorHtml2Text(std::string_view html, bool correctSeparator);
