#include "engine/regex/RegexSearch.h"

RegexBytes RegexByteSets::Get(uint32_t set) const {
  RegexBytes bytes;
  for (int c = 0; c < 256; ++c) bytes[c] = Has(set, static_cast<uint8_t>(c));
  return bytes;
}

uint32_t RegexByteSets::Add(const RegexBytes &bytes) {
  for (uint32_t set = 0; set < count_; ++set)
    if (Get(set) == bytes) return set;
  if (count_ % 8 == 0) tables_.emplace_back();
  for (int c = 0; c < 256; ++c) tables_.back()[c] |= static_cast<uint8_t>(bytes[c] << (count_ % 8));
  return count_++;
}
