// A block is a view of bytes that somebody else owns: a length and a pointer. Parsing cuts blocks into
// smaller blocks and copies nothing. The bytes are single-byte text (Windows-1252) and may hold zeros.
//
// Conventions of every operation on blocks:
//   - what an operation changes is a reference parameter, and comes first when it is cut or trimmed;
//   - positions count from 0, -1 is "not found";
//   - "case-insensitive" compares the bytes' images in LowerNoAccentTable;
//   - only operations documented as "in place" write into the bytes. They take the same view, and
//     their caller vouches that the bytes behind it are writable.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

struct TBlock {
  // This order is part of the scoring library's interface.
  int32_t Len = 0;
  const char *Ptr = nullptr;

  constexpr TBlock() = default;
  constexpr TBlock(const char *ptr, int32_t len) : Len(len), Ptr(ptr) {}
  constexpr TBlock(std::string_view text) : Len(static_cast<int32_t>(text.size())), Ptr(text.data()) {}
  TBlock(const std::string &text) : TBlock(std::string_view(text)) {}
  constexpr TBlock(const char *text) : TBlock(std::string_view(text)) {}

  constexpr std::string_view View() const { return Ptr ? std::string_view(Ptr, static_cast<size_t>(Len)) : std::string_view(); }
  std::string Str() const { return std::string(View()); }
  /// The bytes, for operations that work in place.
  char *Writable() const { return const_cast<char *>(Ptr); }
};
