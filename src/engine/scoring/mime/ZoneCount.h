// How many bytes of a converted text belong to each script and kind of character. The rules ask it whether
// a text is what its charset says: a Latin text has few bytes that stand for Cyrillic or Chinese letters.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

enum TTextZone : uint8_t {
  tzControl = 0,
  tzLatin = 1,
  tzPunctuation = 2,
  tzDigit = 3,
  tzCentralEuropean = 4, // S and Z with caron, Y with diaeresis
  tzCyrillic = 5,
  tzGreek = 6,
  tzAsian = 7,
  tzUndefined = 8,
  tzForeign = 9, // any character that Windows-1252 can't hold
};

struct TZoneCount {
  std::array<uint32_t, 10> Counts{};

  uint32_t operator[](int zone) const { return Counts[static_cast<size_t>(zone)]; }
  uint32_t &operator[](int zone) { return Counts[static_cast<size_t>(zone)]; }
  void Add(const TZoneCount &other) {
    for (size_t zone = 0; zone < Counts.size(); ++zone) Counts[zone] += other.Counts[zone];
  }
};
