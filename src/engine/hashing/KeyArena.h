// Memory for many short texts. What was added stays at its place until Clear.
#pragma once
#include "engine/blocks/Block.h"
#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

class TKeyArena {
public:
  /// Returns the copy.
  TBlock Add(TBlock text) {
    const auto length = static_cast<size_t>(text.Len);
    if (length > room_) AddPiece(length);
    char *copy = free_;
    std::memcpy(copy, text.Ptr, length);
    free_ += length;
    room_ -= length;
    return TBlock(copy, text.Len);
  }
  void Clear() { *this = TKeyArena(); }

private:
  /// Pieces grow with the whole, so that a small table stays small.
  void AddPiece(size_t length) {
    const size_t size = std::max(length, std::clamp<size_t>(total_, 512, 256 * 1024));
    pieces_.push_back(std::make_unique_for_overwrite<char[]>(size));
    free_ = pieces_.back().get();
    room_ = size;
    total_ += size;
  }

  std::vector<std::unique_ptr<char[]>> pieces_;
  char *free_ = nullptr;
  size_t room_ = 0, total_ = 0;
};
