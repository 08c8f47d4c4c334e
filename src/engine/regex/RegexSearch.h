// How the matcher finds the places worth an attempt: sets of bytes, and the plan made for each alternative
// that a match can begin with. Nothing here decides a match; it only passes over positions that can't begin one.
#pragma once
#include <array>
#include <bitset>
#include <cstdint>
#include <vector>

using RegexBytes = std::bitset<256>;

/// All byte sets of a program. Eight of them share a table of 256 bytes, one bit each.
class RegexByteSets {
public:
  uint32_t Add(const RegexBytes &bytes);
  bool Has(uint32_t set, uint8_t c) const { return tables_[set >> 3][c] >> (set & 7) & 1; }
  RegexBytes Get(uint32_t set) const;

private:
  std::vector<std::array<uint8_t, 256>> tables_;
  uint32_t count_ = 0;
};

/// An alternative that a match can begin with. Where a program has such starts, each is searched through the
/// whole subject before the next is tried: "b|a" finds the b of "ab".
struct RegexStart {
  enum class Where : uint8_t { Anywhere, AtFirstBytes, AtSubjectStart, Nowhere };
  uint32_t Record = 0;
  Where Places = Where::Anywhere;
  uint32_t FirstBytes = 0;
};
