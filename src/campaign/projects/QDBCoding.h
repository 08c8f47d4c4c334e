// How the record store (QDB.h) codes bytes: compressed items, and all of a file that has a password.
#pragma once
#include <array>
#include <cstddef>
#include <string>
#include <string_view>

/// An item that is stored in blocks: a length of 16 bits (the lowest byte first), then the block. It expands to at most
/// 32,768 bytes. Its first byte:
///   80  the other bytes are the data
///   any other: words of 16 bits (the highest byte first) and 16 elements after each, from its highest bit on:
///     0  one byte
///     1  two bytes, DD DL: L + 3 bytes that stand DDD bytes before
///        with DDD = 0 two more, NN BB: L * 256 + NN + 16 times the byte BB
/// Throws std::invalid_argument when the blocks make no sense or give more than `limit`.
std::string Expand(std::string_view blocks, size_t limit);

using TQDBDigest = std::array<unsigned char, 20>;
/// SHA-1
TQDBDigest Hash(std::string_view text);

/// Enciphers a part of a file, or deciphers it: both are the same. The key begins anew with each piece of 524,288 bytes.
void Shroud(std::string &part, const TQDBDigest &key);
