// The header field "Thread-Index": 22 bytes in Base64 that begin with the time when the conversation began, and 5 more
// for each answer.
#pragma once
#include "engine/scoring/mime/BlockDate.h"

class TThreadIndex {
public:
  bool Present = false;
  bool Bad = false;
  TBlock IndexBlock;
  uint64_t FileTime = 0; // 100 nanoseconds since 1601
  TTime UnixTime = 0;

  void Clear() { *this = TThreadIndex(); }
  void Parse(TBlock header, const TBlockDate &date);
};
