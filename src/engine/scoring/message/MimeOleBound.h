// A MIME boundary of the same family of mail programs, "----=_NextPart_000_0001_01C6AA10.4F3C2A10": it holds the
// local time of the message.
#pragma once
#include "engine/scoring/mime/BlockDate.h"

class TMimeOleBound {
public:
  bool IsOle = false;
  bool Bad = false;
  TBlock BoundBlock;
  double DateTime = 0;   // days since 1899-12-30
  uint64_t FileTime = 0; // 100 nanoseconds since 1601, as written
  TTime UtcTime = 0;     // once the zone of the message's date is taken off
  TTime UnixTime = 0;    // as written
  int32_t Counter = -1;
  uint64_t UtcFileTime = 0;
  int32_t ZoneOffset = 0; // seconds

  void Clear() { *this = TMimeOleBound(); }
  void Parse(TBlock boundary, const TBlockDate &date, int32_t zoneOffset);
};
