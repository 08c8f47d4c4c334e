// Tells whether somebody has written a file since, at the cost of a look at its folder.
#pragma once
#include <cstdint>
#include <string>

struct TFileStamp {
  int64_t Time = 0, Size = 0;
  uint64_t Number = 0; // each save makes a new file, also twice within a tick of the clock
  /// All zero for a file that is missing.
  static TFileStamp Of(const std::string &path);
  explicit operator bool() const { return Number != 0; }
  bool operator==(const TFileStamp &) const = default;
};
