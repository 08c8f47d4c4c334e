/*
 * Decodes the conversation index and marks it bad if its length, time or variant byte doesn't fit
 * the message.
 */
#include "engine/scoring/message/ThreadIndex.h"
#include "engine/blocks/BlockDecode.h"

namespace {

constexpr TTime Year2000 = 946'684'800, Hour = 3'600, TwelveDays = 1'036'800;

bool IsWrongTime(TTime time, const TBlockDate &date) {
  if (time < Year2000) return true;
  if (date.Error) return time > ttToday() + Hour;
  // An index equal to the local time shows a missing zone shift: at 10:00 +0200 it should say
  // 08:00.
  return time > date.UtcTime + TwelveDays || (date.ZoneSeconds != 0 && time == date.LocalTime);
}

} // namespace

void TThreadIndex::Parse(TBlock header, const TBlockDate &date) {
  constexpr size_t firstLength = 22, answerLength = 5, variantByte = 14;
  Clear();
  if (IsEmptyBlock(header)) return;
  Present = true;
  IndexBlock = header;
  std::string bytes;
  BlockUnBase64Str(header, bytes);
  // 32 bytes pass as 22 and two answers; 30 don't.
  if (bytes.size() < firstLength || (bytes.size() - firstLength) % answerLength != 0) {
    Bad = true;
    return;
  }
  for (size_t i = 0; i < sizeof FileTime; ++i) FileTime = FileTime << 8 | static_cast<uint8_t>(bytes[i]);
  UnixTime = Ft2Tt(FileTime);
  const auto variant = static_cast<uint8_t>(bytes[variantByte]);
  Bad = IsWrongTime(UnixTime, date) || variant < 0x80 || variant > 0xBF;
}
