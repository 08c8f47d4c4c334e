/*
 * Collects the pieces of one parameter as the caller offers items to Take, and joins them in
 * Value. The pieces are views, so the text behind the items must live until Value has run. Value
 * sorts them, undoes the percent escapes and converts the charset last, on the joined bytes.
 */
#include "engine/scoring/mime/ContinuedParam.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/mime/Charset.h"
#include <algorithm>

namespace {

constexpr size_t MostPieces = 100;

bool SkipStar(TBlock &text) {
  if (IsEmptyBlock(text) || *text.Ptr != '*') return false;
  OffsetBlock(text, 1);
  return true;
}

void AppendPercentDecoded(TBlock text, std::string &result) {
  for (int32_t i = 0; i < text.Len; ++i) {
    const TBlock digits(text.Ptr + i + 1, 2);
    // A "%" without two hex digits behind it stays as it is; "%C3" becomes the one byte 0xC3.
    const bool escape = text.Ptr[i] == '%' && i + 2 < text.Len && BlockTestAllBitSet(digits, cbHexa);
    result += escape ? static_cast<char>(BlockToHexa(digits)) : text.Ptr[i];
    if (escape) i += 2;
  }
}

} // namespace

bool TContinuedParam::Take(TBlock item) {
  BlockLeftTrim(item);
  if (!BlockBeginByStr(item, name_)) return false;
  OffsetBlock(item, TBlock(name_).Len);
  if (!SkipStar(item)) return false;
  TBlock number;
  BlockBeforeBitClear(item, cbDigit, number);
  // Without a number, as in "name*=", the piece counts as encoded; "name*1=" is plain and
  // "name*1*=" is encoded.
  const bool encoded = IsEmptyBlock(number) || SkipStar(item);
  BlockLeftTrim(item);
  if (IsEmptyBlock(item) || *item.Ptr != '=') return false;
  OffsetBlock(item, 1);
  BlockTrimQuotes(item);
  // Pieces beyond the limit are dropped, yet the item still counts as taken.
  if (pieces_.size() < MostPieces) pieces_.push_back({BlockToInt(number, 0), encoded, item});
  return true;
}

std::string TContinuedParam::Value() const {
  std::vector<TPiece> pieces = pieces_;
  std::stable_sort(pieces.begin(), pieces.end(), [](const TPiece &a, const TPiece &b) { return a.Number < b.Number; });
  TCharset charset;
  std::string value;
  for (const TPiece &piece : pieces) {
    TBlock text = piece.Text;
    // Only the piece with the lowest number can carry the charset and language, and only with both
    // quotes.
    if (&piece == pieces.data() && piece.Encoded && BlockCharCount(text, '\'') >= 2) {
      TBlock name, language;
      BlockBeforeChar(text, '\'', false, name);
      BlockBeforeChar(text, '\'', false, language);
      charset.SetName(name);
    }
    if (piece.Encoded) AppendPercentDecoded(text, value);
    else value += text.View();
  }
  if (value.empty()) return value;
  TBlock converted(value);
  // Converted only after joining, because a character of several bytes may be split between two
  // pieces.
  charset.BlockToCp1252(converted, converted);
  value.resize(static_cast<size_t>(converted.Len));
  return value;
}
