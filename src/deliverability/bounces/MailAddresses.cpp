/*
 * Finds addresses in loosely written texts and fields, and cuts such texts into lines. Functions
 * that take a TBlock by reference move its beginning forward, so that a caller can loop until it
 * is empty; the characters themselves stay as they are.
 */
#include "deliverability/bounces/MailAddresses.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/regex/RegExpr.h"
#include <algorithm>

namespace {

const TRegExpr &AddressExpression() {
  static const TRegExpr expression("(?i)([\\w\\.\\-_+]+)@([\\w\\.\\-_]+)\\.(\\w{2,9})");
  return expression;
}

} // namespace

// `max` counts different addresses and ends the search before the sorting, so the result is the
// first ones of the text, not of the alphabet.
std::vector<std::string> GetEmails(TBlock text, int max) {
  std::vector<std::string> addresses;
  TRegExpr expression(AddressExpression().Program());
  while (IsNotEmptyBlock(text) && expression.ExecInPlace(text)) {
    const TBlock found(expression.Match(0));
    const auto same = [found](const std::string &known) { return BlockCompareStr(found, known); };
    if (std::none_of(addresses.begin(), addresses.end(), same)) addresses.push_back(found.Str());
    if (max > 0 && static_cast<int>(addresses.size()) >= max) break;
    // MatchPos counts from 1: a match at the very beginning has position 1 and moves the text by
    // its length only.
    OffsetBlock(text, expression.MatchPos(0) - 1 + expression.MatchLen(0));
  }
  std::sort(addresses.begin(), addresses.end(), [](const std::string &a, const std::string &b) {
    return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(), [](char x, char y) {
      return static_cast<uint8_t>(LowerNoAccentTable[x]) < static_cast<uint8_t>(LowerNoAccentTable[y]);
    });
  });
  return addresses;
}

std::string FirstEmail(TBlock text) {
  const std::vector<std::string> found = GetEmails(text, 1);
  return found.empty() ? std::string() : found.front();
}

std::string NextAddress(TBlock &text) {
  static const TRegExpr address(
      "(?i)[^\\s<>()\\[\\]:;,\"'@\\\\][^\\s<>()\\[\\]:;,\"@\\\\]*@[a-z0-9_.\\-]+\\.[a-z][a-z0-9\\-]+");
  TRegExpr expression(address.Program());
  if (!expression.ExecInPlace(text)) {
    text = TBlock();
    return {};
  }
  const std::string found(expression.Match(0));
  OffsetBlock(text, expression.MatchPos(0) - 1 + expression.MatchLen(0));
  return found;
}

std::string AddressWithin(const std::string &text) {
  TBlock rest(text);
  return NextAddress(rest);
}

void CorrectEntityLTGT(std::string &field) {
  StrReplace(field, "&lt;", "<");
  StrReplace(field, "&gt;", ">");
}

std::string AddressOfField(TBlock field) {
  std::string text = field.Str();
  CorrectEntityLTGT(text);
  const TBlock whole(text);
  // Only the first of several addresses is kept. A comma in a quoted name doesn't end it: of
  // "Berg, Anne" in quotes, with her address behind, nothing is lost.
  TBlock first(whole.Ptr, PosOutsideQuotes(whole, ','));
  BlockTrim(first);
  // "a@x.example <b@x.example>": the name may be an address too.
  const size_t open = first.View().rfind('<'), close = first.View().rfind('>');
  // Without a '<' `open` is npos, the largest value, so a lone '>' changes nothing.
  if (close != std::string_view::npos && open < close) first = TBlock(first.View().substr(open, close - open + 1));
  TBlock address, name;
  ParseBlockEmail(first, address, name);
  return BlockTrim(address).Str();
}

void MyBlockNextLine(TBlock &text, TBlock &line) {
  const size_t end = text.View().find('\n');
  if (end == std::string_view::npos) {
    line = text;
    text = TBlock();
    return;
  }
  line = TBlock(text.Ptr, static_cast<int32_t>(end));
  // Must come before the '\r' is dropped, while Len still covers it: "ab\r\ncd" has Len 3, moves
  // on by 4 to "cd", and only then shrinks to "ab".
  OffsetBlock(text, line.Len + 1);
  while (line.Len > 0 && line.Ptr[line.Len - 1] == '\r') --line.Len;
}

// Behind a separator the rest of its row of dashes goes too, as do dashes that begin the next
// line.
void TrimLineStart(TBlock &text) { BlockLeftTrimChars(text, "\t\n\r -"); }
