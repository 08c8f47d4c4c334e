// Blocks as keys of the standard's hash tables, whatever their letter case and accents.
#pragma once
#include "engine/blocks/Block.h"

struct TFoldedHash {
  size_t operator()(TBlock block) const {
    uint64_t hash = 14695981039346656037u;
    for (char c : block.View()) hash = (hash ^ LowerNoAccentTable[c]) * 1099511628211u;
    return hash;
  }
};
struct TFoldedEqual {
  bool operator()(TBlock a, TBlock b) const { return BlockCompare(a, b); }
};
