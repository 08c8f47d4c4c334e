/*
 * Computes MD5 digests and turns them into text, with Crypto++ doing the arithmetic of a single
 * 64-byte round. A context goes through MD5Init, any number of MD5Update calls and then MD5Final,
 * which pads the input and empties the context. The other digest functions wrap that sequence, and
 * the text functions encode the resulting 16 bytes.
 */
#include "engine/blocks/Md5.h"
#include "engine/blocks/BlockDecode.h"
#include <algorithm>
#include <bit>
#include <cstring>
#include <istream>
// Must stand before the include: md5.h provides the namespace Weak, used below, only when this is
// set.
#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <crypto++/md5.h>

namespace {

static_assert(std::endian::native == std::endian::little, "MD5 reads and writes its numbers low byte first");

void DigestRound(TMD5Context &context, const uint8_t *bytes) {
  std::array<uint32_t, 16> words;
  std::memcpy(words.data(), bytes, sizeof words);
  CryptoPP::Weak::MD5::Transform(context.State.data(), words.data());
}

} // namespace

void MD5Init(TMD5Context &context) {
  context = TMD5Context();
  CryptoPP::Weak::MD5::InitState(context.State.data());
}

void MD5Update(TMD5Context &context, const void *bytes, size_t count) {
  auto *input = static_cast<const uint8_t *>(bytes);
  // Taken from the bit count before it grows, so it is what earlier calls left in Buffer: after 70
  // bytes, 6.
  size_t waiting = context.BitCount / 8 % context.Buffer.size();
  context.BitCount += uint64_t(count) * 8;
  while (count > 0) {
    if (waiting == 0 && count >= context.Buffer.size()) {
      DigestRound(context, input);
      input += context.Buffer.size();
      count -= context.Buffer.size();
      continue;
    }
    const size_t taken = std::min(count, context.Buffer.size() - waiting);
    std::memcpy(context.Buffer.data() + waiting, input, taken);
    input += taken;
    count -= taken;
    waiting += taken;
    if (waiting == context.Buffer.size()) {
      DigestRound(context, context.Buffer.data());
      waiting = 0;
    }
  }
}

TMD5Digest MD5Final(TMD5Context &context) {
  static constexpr std::array<uint8_t, 64> padding = {0x80};
  // Kept aside because the padding also passes through MD5Update, which adds to BitCount.
  const uint64_t bitCount = context.BitCount;
  const size_t waiting = bitCount / 8 % 64;
  // Fills up to 8 bytes short of a round, where the length goes. With 3 bytes waiting it adds 53;
  // with 60 there is no room left, so it adds 60 and the length ends the next round.
  MD5Update(context, padding.data(), (waiting < 56 ? 56 : 120) - waiting);
  MD5Update(context, &bitCount, sizeof bitCount);
  TMD5Digest digest;
  std::memcpy(digest.data(), context.State.data(), sizeof digest);
  context = TMD5Context();
  return digest;
}

TMD5Digest MD5Buffer(const void *bytes, size_t count) {
  TMD5Context context;
  MD5Init(context);
  MD5Update(context, bytes, count);
  return MD5Final(context);
}

TMD5Digest MD5String(std::string_view text) { return MD5Buffer(text.data(), text.size()); }

TMD5Digest MD5StringLower(std::string_view text) {
  std::string lower(text);
  std::transform(lower.begin(), lower.end(), lower.begin(),
                 [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; });
  return MD5String(lower);
}

TMD5Digest MD5Stream(std::istream &stream) {
  stream.clear();
  const auto position = stream.tellg();
  stream.seekg(0);
  TMD5Context context;
  MD5Init(context);
  std::array<char, 4096> piece;
  // The last, short piece makes read fail but still has bytes to count: 5000 bytes come as 4096
  // and 904.
  while (stream.read(piece.data(), piece.size()) || stream.gcount() > 0)
    MD5Update(context, piece.data(), static_cast<size_t>(stream.gcount()));
  // Reaching the end set the fail bit, with which seekg would do nothing.
  stream.clear();
  stream.seekg(position);
  return MD5Final(context);
}

TMD5Digest BlockToMD5Digest(TBlock block) { return MD5String(block.View()); }

std::string MD5DigestToStr(const TMD5Digest &digest) {
  std::string text;
  text.reserve(2 * digest.size());
  for (uint8_t byte : digest) text.append({HexDigits[byte >> 4], HexDigits[byte & 15]});
  return text;
}

std::string MD5Base64(const TMD5Digest &digest) {
  std::string text;
  // 16 bytes make 24 characters of Base64, the last two of them '='; cutting at 22 drops just
  // those.
  StrBase64(TBlock(reinterpret_cast<const char *>(digest.data()), static_cast<int32_t>(digest.size())), false,
            Base64Chars, '=', text);
  text.resize(22);
  return text;
}

std::string BlockToMD5(TBlock block) { return MD5Base64(BlockToMD5Digest(block)); }

std::string StringToMD5(std::string_view text) { return MD5Base64(MD5String(text)); }
