// Reads the dates of mail headers, whatever their form: day names and months in English and French, zones as
// numbers or names, two-digit years, comments. An instant is a TTime.
#pragma once
#include "engine/blocks/Block.h"
#include <cstdint>
#include <ctime>

/// Seconds since 1970-01-01 00:00:00.
using TTime = int64_t;

struct TBlockDate {
  TBlock Text;
  TTime UtcTime = 0;   // 0 when there is no valid date
  TTime LocalTime = 0; // as written; -1 when the fields form no date
  int32_t Zone = 0;    // +0200 is 200, -0430 is -430
  int32_t ZoneSeconds = 0;
  uint8_t Weekday = 0; // 1 (Sunday) to 7, 0 when none was read
  bool Error = false;  // some word didn't fit, or there is no valid date
};

/// -1 when there is no such day or time. Years from 1970 to 3000.
TTime ttEncode(int year, int month, int day, int second, int minute, int hour);
/// Midnight at the start of the local day. Taken anew by each call: ask once for each message scored.
TTime ttToday();
/// Days since 1899-12-30.
double Tt2Dt(TTime time);
/// The system's form of date and time; no time at midnight.
std::string ttFormat(TTime time);
/// `format` holds yyyy, yy, mmm ("Jan"), mm, dd, hh, nn, ss; anything else is copied.
std::string ttToStr(std::string_view format, TTime time);
TTime st2tt(const std::tm &systemTime);
/// From a count of 100 nanoseconds since 1601; -1 before 1970.
TTime Ft2Tt(uint64_t fileTime);

void ClearBlockDate(TBlockDate &date);
/// Folds the text to ASCII in place.
void ParseBlockDate(TBlock text, TBlockDate &date);
/// Reads the beginning of a text by a format like "yyyymmddhhnnss". `time` may be -1 though every number fits.
bool DecodeDateBlock(std::string_view format, TBlock text, TTime &time);
