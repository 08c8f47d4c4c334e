// How the matcher finds the places worth an attempt: sets of bytes, needles of several sets in a row, and the
// plan made for each alternative that a match can begin with. Nothing here decides a match; it only passes
// over positions that can't begin one.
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
  const RegexBytes &Get(uint32_t set) const { return sets_[set]; }

private:
  std::vector<std::array<uint8_t, 256>> tables_;
  std::vector<RegexBytes> sets_;
};

/// Bytes that every match of an alternative holds in a row, such as "@" and a letter in "\w+@[a-z]+".
struct RegexNeedle {
  static constexpr uint32_t NotFound = 0xFFFFFFFF;

  /// A test that sixteen places take at once. It accepts what its set accepts, and a little more.
  struct TProbe {
    uint32_t Offset = 0;
    uint8_t Mask = 0;
    uint8_t Value = 0;
  };

  std::vector<uint32_t> Sets; // none: there is no needle
  TProbe Probes[2];           // for the two rarest of them
  // Where the needle stands: how many bytes a match has before it, and which ones these can be.
  uint32_t MinBefore = 0;
  uint32_t MaxBefore = 0;
  uint32_t BytesBefore = 0;

  /// The first place at or after from.
  uint32_t Find(const RegexByteSets &sets, const uint8_t *text, uint32_t length, uint32_t from) const;

private:
  bool IsAt(const RegexByteSets &sets, const uint8_t *text) const;
};

/// An alternative that a match can begin with. Where a program has such starts, each is searched through the
/// whole subject before the next is tried: "b|a" finds the b of "ab".
struct RegexStart {
  enum class Where : uint8_t { AtFirstBytes, AtSubjectStart, Nowhere };
  uint32_t Record = 0;
  uint32_t FlatRecord = 0;
  Where Places = Where::AtFirstBytes;
  uint32_t FirstBytes = 0;
  /// It begins with an unlimited run of the first bytes: where an attempt fails, the others in the run do too.
  bool FailsForWholeRun = false;
  RegexNeedle Needle;
  /// Everything else that each match holds in a row: looked for when an attempt takes long.
  std::vector<RegexNeedle> Needed;
};
