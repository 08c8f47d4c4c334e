// Feeds any bytes to the decoders and to the readers of headers and parts. Each gets memory of exactly the
// size it may use, so that the sanitizers see every byte too many; decoding in place must give the same.
#include "engine/blocks/BlockDecode.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include <cstdlib>
#include <cstring>
#include <memory>

namespace {

// Unlike assert, this also works in builds with NDEBUG, and the fuzzer takes the abort as a
// finding.
void Check(bool holds) {
  if (!holds) std::abort();
}

/// A copy with nothing behind it.
struct TExactCopy {
  explicit TExactCopy(std::string_view text)
      : bytes(new char[text.size()]), block(bytes.get(), static_cast<int32_t>(text.size())) {
    std::memcpy(bytes.get(), text.data(), text.size());
  }
  // Has to stay before block, whose initializer reads the pointer.
  std::unique_ptr<char[]> bytes;
  TBlock block;
};

// Decodes into separate memory and in place, then encodes the same bytes and expects them back. A
// capacity of 0 means "no limit".
void DecodeBase64(std::string_view text, int32_t capacity) {
  for (bool raw : {false, true}) {
    const TExactCopy source(text), inPlace(text);
    // With a limit the memory is exactly that large; without one the decoder's own estimate of the
    // length has to be enough.
    TExactCopy output(std::string(
        capacity > 0 ? static_cast<size_t>(capacity) : static_cast<size_t>(BlockUnBase64Len(source.block.Len)), 'x'));
    TBlock apart(output.block.Ptr, capacity);
    BlockUnBase64(source.block, apart, raw);
    Check(capacity <= 0 || apart.Len <= capacity);
    // In place, the source is also the output, so a larger capacity would promise memory that is
    // not there.
    if (capacity > source.block.Len) continue;
    TBlock same(inPlace.block.Ptr, capacity);
    BlockUnBase64(inPlace.block, same, raw);
    Check(same.View() == apart.View());
  }
  std::string encoded, decoded;
  StrBase64(text, capacity % 2 == 0, Base64Chars, '=', encoded);
  StrUnBase64(encoded, decoded);
  Check(decoded == text);
}

void DecodeOthers(std::string_view text) {
  // Separate copies, because decoding in place overwrites its text and the next decoder needs the
  // original.
  const TExactCopy source(text), inPlace(text), encoded(text);
  TExactCopy output(text);
  TBlock apart = output.block, same = inPlace.block, decoded;
  BlockDecodeQuotedprintable(source.block, apart);
  BlockDecodeQuotedprintable(same, same);
  Check(apart.View() == same.View());
  if (BlockUudecode(encoded.block, decoded))
    Check(decoded.Ptr >= encoded.block.Ptr && decoded.Ptr + decoded.Len <= encoded.block.Ptr + encoded.block.Len);
  int32_t width, height;
  Base64JpegSize(source.block, width, height);
  Base64PngSize(source.block, width, height);
}

void ReadHeader(std::string_view text, bool unfold) {
  const TExactCopy copy(text);
  TBlock line, name, value;
  // Both searches come before BlockParseHeader, which rewrites the copy when it unfolds.
  BlockFindHeaderLine(copy.block, "subject", line);
  Check(BlockHeaderSize(copy.block) <= copy.block.Len);
  TBlockList list;
  int32_t broken = 0;
  const int32_t length = BlockParseHeader(copy.block, list, unfold, broken);
  Check(length >= 0 && length <= copy.block.Len);
  for (TBlock field : list) {
    Check(field.Ptr >= copy.block.Ptr && field.Ptr + field.Len <= copy.block.Ptr + copy.block.Len);
    BlockParseHeaderLine(field, name, value, true);
    BlockToken(field, "a", '=');
  }
}

void CutParts(std::string_view text) {
  const TExactCopy copy(text);
  TBlock rest = copy.block, boundary, part;
  // The first line of the input serves as the boundary, so the fuzzer can vary it together with
  // the parts.
  BlockFirstLine(rest, boundary);
  while (BlockFindNextPart(rest, part, boundary) > 0)
    Check(part.Ptr >= copy.block.Ptr && part.Ptr + part.Len <= copy.block.Ptr + copy.block.Len);
}

void Match(std::string_view text, uint32_t options) {
  const TExactCopy copy(text);
  TBlock rest = copy.block, keyword, address, name;
  BlockFirstLine(rest, keyword);
  TBlockList words;
  GetBlockWordList(rest, words, cbBlank);
  // At most 20 words are tried, which keeps long inputs quick.
  for (int32_t i = 0; i < words.Count() && i < 20; ++i) {
    // Goes in as the word where the match starts and may come back further on, but never outside
    // the list.
    int32_t index = i;
    BlockMatchKeyword(words[i], keyword, options, &index, &words);
    Check(index >= i && index < words.Count());
    BlockMatchPattern(words[i], keyword);
    BlockContainSpacedWord(words[i], keyword, ".-");
  }
  ParseBlockEmail(rest, address, name);
  IsBlockEmail(rest);
  BlockBeginByIp(rest, address);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  // Three bytes steer the run, and at least one is left as text.
  if (size < 4) return 0;
  const std::string_view text(reinterpret_cast<const char *>(data) + 3, size - 3);
  // The first byte picks the reader. The next two form a number from 0 to 65535, low byte first:
  // 34 and 12 in hexadecimal give 1234, or 4660.
  switch (data[0] % 5) {
  case 0: DecodeBase64(text, data[1] | data[2] << 8); break;
  case 1: DecodeOthers(text); break;
  case 2: ReadHeader(text, data[1] & 1); break;
  case 3: CutParts(text); break;
  case 4: Match(text, data[1] | data[2] << 8); break;
  }
  return 0;
}
