// Where the next mark stands in a text that is read from start to end. Hostile mail repeats what needs a far
// search, an open comment or quote; each search begins where the last one ended, so that all of them together
// read the text once.
#pragma once
#include "engine/blocks/Block.h"
#include <cstring>

class TAhead {
public:
  /// The first hit at or after `from`, null without one. `search(from)` looks for it.
  template <class TSearch> const char *Find(const char *from, TSearch search) {
    if (!searchedFrom_ || from < searchedFrom_ || (hit_ && from > hit_)) {
      searchedFrom_ = from;
      hit_ = search(from);
    }
    return hit_;
  }
  const char *FindChar(const char *from, const char *end, char c) {
    return Find(from, [&](const char *p) {
      return p < end ? static_cast<const char *>(std::memchr(p, c, static_cast<size_t>(end - p))) : nullptr;
    });
  }

private:
  const char *searchedFrom_ = nullptr, *hit_ = nullptr;
};
