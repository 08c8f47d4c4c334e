// Memory for the text that is read out of a message. It keeps its place, so that what was found in the text can
// be views of it, and is used again for the next message.
#pragma once
#include "engine/blocks/Block.h"
#include <cstring>
#include <memory>

class TTextBuffer {
public:
  /// Empties the buffer; it then takes `capacity` bytes.
  void Reserve(int32_t capacity) {
    if (capacity > allocated_) {
      bytes_ = std::make_unique_for_overwrite<char[]>(static_cast<size_t>(capacity));
      allocated_ = capacity;
    }
    capacity_ = capacity;
    length_ = 0;
  }
  /// Drops what doesn't fit.
  void Add(TBlock text) {
    if (text.Len <= 0 || text.Len > capacity_ - length_) return;
    std::memcpy(bytes_.get() + length_, text.Ptr, static_cast<size_t>(text.Len));
    length_ += text.Len;
  }
  void Add(char c) { Add(TBlock(&c, 1)); }

  int32_t Length() const { return length_; }
  TBlock Text() const { return TBlock(bytes_.get(), length_); }
  TBlock From(int32_t position) const { return TBlock(bytes_.get() + position, length_ - position); }

private:
  std::unique_ptr<char[]> bytes_;
  int32_t allocated_ = 0, capacity_ = 0, length_ = 0;
};
