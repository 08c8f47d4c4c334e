/*
 * Reads counter and clock out of a MIME boundary of the "_NextPart_" form and checks the time
 * against the message's date. A boundary of another form leaves the object cleared; one whose
 * parts are not hexadecimal is marked Bad and gets no time.
 */
#include "engine/scoring/message/MimeOleBound.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/message/FileClock.h"

void TMimeOleBound::Parse(TBlock boundary, const TBlockDate &date, int32_t zoneOffset) {
  static const TRegExpr form = NewRegex(R"(_NextPart_[0-9a-zA-Z]{3}(_[0-9a-zA-Z]+)?_[0-9a-zA-Z]{8}\.[0-9a-zA-Z]{8}$)");
  constexpr int64_t ticksPerSecond = 10'000'000;
  Clear();
  if (!ExecRegex(boundary, form.Program())) return;
  IsOle = true;
  BoundBlock = boundary;
  TBlock head, counter, high, low;
  BlockBeforeLastChar(boundary, '_', false, head);
  // The last part of the head is the counter: "0001" in "----=_NextPart_000_0001", or "000" where
  // the optional part is absent.
  BlockAfterLastChar(head, '_', false, counter);
  BlockAfterLastChar(boundary, '_', false, low);
  BlockBeforeChar(low, high, '.');
  Bad = !IsHexa(counter) || !IsHexa(high) || !IsHexa(low);
  if (IsHexa(counter)) Counter = static_cast<int32_t>(BlockToHexa(counter));
  if (Bad) return;
  FileTime = static_cast<uint64_t>(BlockToHexa(high)) << 32 | BlockToHexa(low);
  UnixTime = Ft2Tt(FileTime);
  DateTime = FileTimeToDays(FileTime);
  Bad = !IsPlausibleClock(DateTime, UnixTime, date);
  ZoneOffset = zoneOffset;
  // With an offset of 3600 seconds this takes off 36,000,000,000 ticks.
  UtcFileTime = FileTime - static_cast<uint64_t>(zoneOffset * ticksPerSecond);
  UtcTime = UnixTime - zoneOffset;
}
