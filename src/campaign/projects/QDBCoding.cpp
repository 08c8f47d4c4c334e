/*
 * Holds the two codings of a QDB file: the compression of single items and the enciphering of data
 * and index. Expand walks through the blocks of an item and lets a TBlockExpander append each to
 * the same output; damaged input ends in std::invalid_argument. Hash makes the key that Shroud
 * takes.
 */
#include "campaign/projects/QDBCoding.h"
#include <algorithm>
#include <cryptopp/sha.h>
#include <cstdint>
#include <stdexcept>

namespace {

constexpr size_t blockLimit = 32'768, pieceLength = 524'288;
constexpr unsigned char storedBlock = 0x80;

class TBlockExpander {
public:
  // start_ marks where this block's output begins; the length limit and the reach of copies count
  // from there, not from the start of the item.
  TBlockExpander(std::string_view block, std::string &out) : block_(block), out_(out), start_(out.size()) {}

  void Expand() {
    if (Next() == storedBlock) return Append(block_.substr(1));
    while (at_ < block_.size()) {
      // Two statements, because in one expression the order of the two reads wouldn't be fixed. Of
      // the 16 bits, highest first, a set one means a copy and a clear one a plain byte.
      unsigned control = Next() << 8;
      control |= Next();
      for (unsigned bit = 0x8000; bit && at_ < block_.size(); bit >>= 1)
        if (control & bit) Copy();
        else Append(std::string(1, static_cast<char>(Next())));
    }
  }

private:
  unsigned Next() {
    if (at_ >= block_.size()) throw std::invalid_argument("a block ends too early");
    return static_cast<unsigned char>(block_[at_++]);
  }
  void Append(std::string_view bytes) {
    if (out_.size() - start_ + bytes.size() > blockLimit) throw std::invalid_argument("a block is too long");
    out_ += bytes;
  }
  void Copy() {
    const unsigned first = Next(), second = Next();
    // The bytes 0x01 0x23 give distance 1 * 16 + 2 = 18 and low 3, so 6 bytes are copied.
    const size_t distance = first * 16 + (second >> 4), low = second & 15;
    if (distance == 0) {
      // Distance 0 means a run of one byte: 0x00 0x01 0x04 0x41 gives 256 + 4 + 16 = 276 times
      // "A".
      const size_t count = low * 256 + Next() + 16;
      return Append(std::string(count, static_cast<char>(Next())));
    }
    if (distance > out_.size() - start_) throw std::invalid_argument("a copy begins before its block");
    for (size_t i = 0; i < low + 3; ++i) Append(std::string(1, out_[out_.size() - distance])); // it may overlap itself
  }

  const std::string_view block_;
  std::string &out_;
  const size_t start_;
  size_t at_ = 0;
};

} // namespace

std::string Expand(std::string_view blocks, size_t limit) {
  std::string out;
  while (!blocks.empty()) {
    if (blocks.size() < 2) throw std::invalid_argument("a block has no length");
    const size_t length = static_cast<unsigned char>(blocks[0]) + size_t{static_cast<unsigned char>(blocks[1])} * 256;
    if (length == 0 || length > blocks.size() - 2) throw std::invalid_argument("a block has another length");
    TBlockExpander(blocks.substr(2, length), out).Expand();
    // Checked after each block, so the output passes the limit by one block at most before this
    // throws.
    if (out.size() > limit) throw std::invalid_argument("an item is too long");
    blocks.remove_prefix(2 + length);
  }
  return out;
}

TQDBDigest Hash(std::string_view text) {
  TQDBDigest digest;
  CryptoPP::SHA1().CalculateDigest(digest.data(), reinterpret_cast<const unsigned char *>(text.data()), text.size());
  return digest;
}

// Works by exclusive or, so the same call with the same key enciphers and deciphers.
void Shroud(std::string &part, const TQDBDigest &key) {
  uint32_t seed = 0;
  for (size_t i = 0; i < key.size(); ++i) seed ^= uint32_t{key[i]} << (i % 4 * 8);
  uint32_t state = 0;
  // Relies on unsigned numbers wrapping at 32 bits. Other constants would make existing files
  // unreadable.
  const auto step = [&state] { state = state * 1664525 + 1013904223; };
  for (size_t piece = 0; piece < part.size(); piece += pieceLength) {
    // Full words use all four bytes of a state, the lowest first; each byte left over takes a new
    // state. With 10 bytes, steps come before bytes 0, 4, 8 and 9.
    const size_t length = std::min(pieceLength, part.size() - piece), words = length / 4 * 4;
    state = seed;
    for (size_t i = 0; i < length; ++i) {
      if (i % 4 == 0 || i >= words) step();
      part[piece + i] = static_cast<char>(part[piece + i] ^ (i < words ? state >> (i % 4 * 8) : state));
    }
  }
}
