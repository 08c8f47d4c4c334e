/*
 * Undoes the transfer encoding first and the charset second, both in the same result buffer. For
 * header text, DecodeInlineCharset repeatedly lets GetEncodedWord split off the next encoded word,
 * copies it to the end of the output and has DecodeCharset decode it there in place. The text
 * between and behind the words is copied unchanged, except for blanks that only separate two
 * words.
 */
#include "engine/scoring/mime/DecodeCharset.h"
#include "engine/blocks/BlockDecode.h"
#include "engine/blocks/BlockSearch.h"
#include <algorithm>
#include <cstddef>
#include <cstring>

namespace {

bool IsQuotedPrintable(TBlock encoding) {
  return BlockCompareStr(encoding, "q") || BlockCompareStr(encoding, "quoted-printable");
}
bool IsBase64(TBlock encoding) { return BlockCompareStr(encoding, "b") || BlockCompareStr(encoding, "base64"); }

/// Cuts the source behind the delimiter; false when there is none.
bool CutBefore(TBlock &source, std::string_view delimiter, TBlock &before) {
  size_t at = source.View().find(delimiter);
  if (at == std::string_view::npos) return false;
  before = TBlock(source.Ptr, static_cast<int32_t>(at));
  OffsetBlock(source, static_cast<int32_t>(at + delimiter.size()));
  return true;
}

} // namespace

bool DecodeCharset(TBlock source, TBlock &result, TCharset *charset, bool raw, TBlock encoding) {
  if (IsEmptyBlock(source)) {
    result.Len = 0;
    return true;
  }
  bool known = true;
  if (IsQuotedPrintable(encoding)) {
    BlockDecodeQuotedprintable(source, result);
  } else if (IsBase64(encoding)) {
    BlockLeftTrimRclf(source);
    result.Len = source.Len;
    if (source.Len > 0) BlockUnBase64(source, result, raw);
  } else {
    known = IsEmptyBlock(encoding);
    // The two blocks may overlap, which memmove allows; when they begin at the same byte there is
    // nothing to move.
    if (result.Ptr != source.Ptr) std::memmove(result.Writable(), source.Ptr, static_cast<size_t>(source.Len));
    result.Len = source.Len;
  }
  return charset ? charset->BlockToCp1252(result, result) : known;
}

bool GetEncodedWord(TBlock text, TEncodedWord &word) {
  // Each cut moves the local `text` on, so the order of the cuts is the syntax of the word. On
  // failure the caller's text is unchanged, but some fields of `word` may already be set.
  if (!CutBefore(text, "=?", word.Before) || !CutBefore(text, "?", word.Charset) || word.Charset.Len == 0 ||
      !CutBefore(text, "?", word.Encoding) || word.Encoding.Len != 1 ||
      !(IsQuotedPrintable(word.Encoding) || IsBase64(word.Encoding)) || !CutBefore(text, "?=", word.Text))
    return false;
  word.After = text;
  return true;
}

void DecodeInlineCharset(TBlock text, TCharset &charset, std::string &decoded) {
  charset.Clear();
  decoded.clear();
  decoded.reserve(static_cast<size_t>(text.Len));
  TEncodedWord word;
  while (GetEncodedWord(text, word)) {
    charset.SetName(word.Charset);
    // Blanks between two encoded words are dropped, so "=?utf-8?Q?a?= =?utf-8?Q?b?=" gives "ab".
    // Blanks before any output are kept.
    if (decoded.empty() || !BlockTestAllBitSet(word.Before, cbBlank)) decoded.append(word.Before.View());
    size_t start = decoded.size();
    decoded.append(word.Text.View());
    // Done before decoding, so that an underscore written as "=5F" survives, and only from
    // `start`, so that earlier output keeps its own.
    if (IsQuotedPrintable(word.Encoding))
      std::replace(decoded.begin() + static_cast<ptrdiff_t>(start), decoded.end(), '_', ' ');
    TBlock content(decoded.data() + start, word.Text.Len);
    DecodeCharset(content, content, &charset, false, word.Encoding);
    decoded.resize(start + static_cast<size_t>(content.Len));
    text = word.After;
  }
  decoded.append(text.View());
}
