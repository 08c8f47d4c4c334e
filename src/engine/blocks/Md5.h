// MD5 digests in the two text forms that are stored and exchanged: 32 hexadecimal characters and 22 of
// Base64. StringToMD5 of the lower-cased address is the key of a recipient everywhere in the system: it
// recognises people, it protects nothing.
#pragma once
#include "engine/blocks/Block.h"
#include <array>
#include <iosfwd>

struct TMD5Context {
  std::array<uint32_t, 4> State{};
  uint64_t BitCount = 0;
  std::array<uint8_t, 64> Buffer{}; // input that doesn't fill a whole round yet
};
using TMD5Digest = std::array<uint8_t, 16>;

void MD5Init(TMD5Context &context);
void MD5Update(TMD5Context &context, const void *bytes, size_t count);
/// Also clears the context.
TMD5Digest MD5Final(TMD5Context &context);

TMD5Digest MD5Buffer(const void *bytes, size_t count);
TMD5Digest MD5String(std::string_view text);
/// Of the text with A-Z in lower case; other letters stay as they are.
TMD5Digest MD5StringLower(std::string_view text);
/// Of the whole stream, whose position is kept.
TMD5Digest MD5Stream(std::istream &stream);
TMD5Digest BlockToMD5Digest(TBlock block);

/// Upper-case hexadecimal.
std::string MD5DigestToStr(const TMD5Digest &digest);
/// 22 characters, without the closing "==".
std::string MD5Base64(const TMD5Digest &digest);
std::string BlockToMD5(TBlock block);
std::string StringToMD5(std::string_view text);
