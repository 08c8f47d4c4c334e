/*
 * Recognises hexadecimal digits, converts file times to days and tests such a clock against the
 * current time and the message's date.
 */
#include "engine/scoring/message/FileClock.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <ctime>

bool IsHexa(TBlock text) {
  const auto isDigit = [](char c) {
    const char lower = static_cast<char>(c | 0x20);
    return (c >= '0' && c <= '9') || (lower >= 'a' && lower <= 'f');
  };
  return IsNotEmptyBlock(text) && std::all_of(text.Ptr, text.Ptr + text.Len, isDigit);
}

double FileTimeToDays(uint64_t fileTime) {
  constexpr uint64_t ticksPerSecond = 10'000'000;
  constexpr double firstDay = -109'205, secondsPerDay = 86'400; // 1601-01-01
  // Counts beyond the signed range give 0, which TMimeOleId flags as a wrong time.
  if (fileTime > INT64_MAX) return 0;
  // The integer division comes first and drops fractions of a second.
  return static_cast<double>(fileTime / ticksPerSecond) / secondsPerDay + firstDay;
}

bool IsPlausibleClock(double days, TTime time, const TBlockDate &date) {
  constexpr double firstDay = 32'874, daysAhead = 1'000; // 1990-01-01
  constexpr TTime week = 604'800;
  // The upper bound moves with the current time, so a clock that is refused today can pass later.
  const bool inBounds = days >= firstDay && days <= Tt2Dt(std::time(nullptr)) + daysAhead;
  return inBounds || std::abs(time - date.UtcTime) <= week;
}
