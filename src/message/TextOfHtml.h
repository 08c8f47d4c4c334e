// HTML as a text for people whose mail program shows no HTML: texts in their order, with the addresses of links behind them.
#pragma once
#include <array>
#include <string>
#include <string_view>

/// Line ends are CR LF. With `correctSeparator` addresses are given with "&" for "&amp;".
std::string EditorHtml2Text(std::string_view html, bool correctSeparator);
/// That text, and those that earlier versions made: without marks of lists, and with more columns in one line; then without lines
/// between parts, with all empty lines, and with what nobody sees; then without pictures that are no links, and with what the
/// page's styles hide; then with raised digits as others, and with what is struck out; then with empty lines around lists within
/// lists; then with numbers that the page doesn't show, with one blank between columns, and with pictures' words among the others;
/// then with lines in one that only their looks part; then without marks for the columns in which a row says nothing. Campaigns
/// keep such texts, and digests of them.
std::array<std::string, 9> TextsOfHtml(std::string_view html);
/// Mail programs take an address in a text to end at its first blank. Names of fields keep theirs.
std::string AddressInText(std::string_view address);
/// A digest of that text: it tells whether a text made earlier still says what the HTML does.
std::string DigestOfText(std::string_view html);
/// The text of a conditional content, which stands within another text. One without any HTML stays as it is.
std::string TextOfContent(std::string_view text);
/// Raised digits for charsets that don't have them: "10^6", where "?" or plain ones would say another number.
std::string WithDigitsOf(int codePage, std::string_view text);
/// A page as a part of another: without the tags that make a page of it.
std::string PartOfPage(std::string_view html);
/// A page shows no blanks where a line begins or ends, and editors lose them. Those of a text that stands within a line are
/// no-break spaces there, and become blanks again.
std::string WithShownEnds(std::string_view html);
std::string WithPlainEnds(std::string_view html);
