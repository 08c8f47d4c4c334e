/*
 * Keeps byte sets as single bits in shared tables and finds the first place where a needle's sets
 * match in a row. The search tests sixteen places at once with two cheap probes and confirms hits
 * against the full sets, since the probes may accept too much.
 */
#include "engine/regex/RegexSearch.h"

#include <algorithm>
#include <bit>
#include <cstring>

uint32_t RegexByteSets::Add(const RegexBytes &bytes) {
  // Equal sets share one index. The tenth distinct set gets index 9, which is bit 1 of the second
  // table.
  const auto known = std::find(sets_.begin(), sets_.end(), bytes);
  if (known != sets_.end()) return static_cast<uint32_t>(known - sets_.begin());
  const size_t bit = sets_.size() % 8;
  if (bit == 0) tables_.emplace_back();
  for (size_t c = 0; c < 256; ++c) tables_.back()[c] |= static_cast<uint8_t>(bytes[c] << bit);
  sets_.push_back(bytes);
  return static_cast<uint32_t>(sets_.size() - 1);
}

namespace {

using TSixteenBytes = uint8_t __attribute__((vector_size(16)));
using TTwoWords = std::array<uint64_t, 2>;

/// A byte that isn't zero for each of the sixteen places from text on that passes both probes.
TTwoWords ProbeSixteen(const uint8_t *text, const RegexNeedle::TProbe &a, const RegexNeedle::TProbe &b) {
  TSixteenBytes atA, atB;
  std::memcpy(&atA, text + a.Offset, sizeof(atA));
  std::memcpy(&atB, text + b.Offset, sizeof(atB));
  return std::bit_cast<TTwoWords>(((atA & a.Mask) == a.Value) & ((atB & b.Mask) == b.Value));
}

} // namespace

bool RegexNeedle::IsAt(const RegexByteSets &sets, const uint8_t *text) const {
  for (size_t i = 0; i < Sets.size(); ++i)
    if (!sets.Has(Sets[i], text[i])) return false;
  return true;
}

uint32_t RegexNeedle::Find(const RegexByteSets &sets, const uint8_t *text, uint32_t length, uint32_t from) const {
  static_assert(std::endian::native == std::endian::little, "the first place is sought in the lowest byte");
  const auto size = static_cast<uint32_t>(Sets.size());
  if (length < size) return NotFound;
  // The check above keeps this from wrapping. With probe offsets below size, a block that ends
  // within places reads no byte past the text.
  const uint32_t places = length - size + 1;
  const auto findInSixteen = [&](uint32_t first) {
    const TTwoWords hits = ProbeSixteen(text + first, Probes[0], Probes[1]);
    if ((hits[0] | hits[1]) == 0) return NotFound;
    for (uint32_t half = 0; half < 2; ++half)
      for (uint64_t word = hits[half]; word != 0;) {
        const auto byte = static_cast<uint32_t>(std::countr_zero(word)) / 8;
        const uint32_t place = first + half * 8 + byte;
        // The last block may begin before from: with 20 places and from at 16 it covers 4 to 19,
        // and hits below 16 are passed over.
        if (place >= from && IsAt(sets, text + place)) return place;
        // Clears the rejected hit so that the next one can be found.
        word &= ~(uint64_t{0xFF} << (byte * 8));
      }
    return NotFound;
  };
  for (; from + 16 <= places; from += 16)
    if (const uint32_t place = findInSixteen(from); place != NotFound) return place;
  if (from >= places) return NotFound;
  // The last sixteen places overlap those before them.
  if (places >= 16) return findInSixteen(places - 16);
  for (; from < places; ++from)
    if (IsAt(sets, text + from)) return from;
  return NotFound;
}
