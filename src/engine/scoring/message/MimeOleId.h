// A Message-ID or Content-ID of the form that one family of mail programs makes: "000901c6aa10$4f3c2a10$0100a8c0@host"
// holds the time to 100 nanoseconds and the address of the computer. Forgers seldom get both right.
#pragma once
#include "engine/scoring/message/Ip.h"
#include "engine/scoring/mime/BlockDate.h"

class TMimeOleId {
public:
  enum TFlag : uint32_t { ShortTime = 1, WrongTime = 2, WrongIp = 4, NotHexa = 8 };

  bool IsOle = false;
  uint32_t Flags = 0;
  TBlock IdBlock;        // without angle brackets
  double DateTime = 0;   // days since 1899-12-30
  uint64_t FileTime = 0; // 100 nanoseconds since 1601
  TTime UnixTime = 0;
  TIp Ip;
  int32_t Counter = -1; // the digits in front of the time

  void Clear() { *this = TMimeOleId(); }
  void Parse(TBlock identifier, const TBlockDate &date);
};
