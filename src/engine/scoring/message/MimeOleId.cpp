/*
 * Takes an identifier of three parts, joined by dollar signs, apart into counter, time and
 * address. Parse stops at the first part that does not fit, so the fields behind it keep their
 * cleared values.
 */
#include "engine/scoring/message/MimeOleId.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/message/FileClock.h"

namespace {

constexpr int32_t HalfLength = 8; // hexadecimal digits of a 32-bit number
constexpr int32_t ShortLocal = 15;

/// "0100a8c0" is 192.168.0.1: the last byte stands first.
uint32_t ReversedIp(TBlock digits) {
  const uint32_t value = BlockToHexa(digits);
  // 0x0100A8C0 becomes 0xC0A80001.
  return value >> 24 | (value >> 8 & 0xFF00) | (value << 8 & 0xFF0000) | value << 24;
}

} // namespace

void TMimeOleId::Parse(TBlock identifier, const TBlockDate &date) {
  static const TRegExpr form = NewRegex(R"(^[0-9a-z]+\$[0-9a-z]+\$[0-9a-z]+@)");
  static const TRegExpr hexaForm = NewRegex(R"(^[0-9a-f]+\$[0-9a-f]+\$[0-9a-f]+@)");
  Clear();
  BlockUnWrap(identifier, '<', '>');
  IdBlock = identifier;
  if (!ExecRegex(identifier, form.Program())) return;
  IsOle = true;
  TBlock rest, high, low;
  BlockBeforeChar(identifier, rest, '@');
  // With 15 characters or fewer in front of the "@", IsOle stays set, but nothing is decoded or
  // flagged.
  if (rest.Len <= ShortLocal) return;
  if (!ExecRegex(IdBlock, hexaForm.Program())) {
    Flags |= NotHexa;
    return;
  }
  BlockBeforeChar(rest, high, '$');
  BlockBeforeChar(rest, low, '$');
  if (high.Len < HalfLength) {
    Flags |= ShortTime;
    return;
  }
  // The last 8 digits are the upper half of the time, those before them the counter:
  // "000901c6aa10" gives 9 and "01c6aa10". With no digits in front, Counter stays -1.
  const TBlock counter(high.Ptr, high.Len - HalfLength);
  if (IsHexa(counter)) Counter = static_cast<int32_t>(BlockToHexa(counter));
  OffsetBlock(high, counter.Len);
  if (low.Len != HalfLength) return;
  FileTime = static_cast<uint64_t>(BlockToHexa(high)) << 32 | BlockToHexa(low);
  UnixTime = Ft2Tt(FileTime);
  DateTime = FileTimeToDays(FileTime);
  if (DateTime == 0 || !IsPlausibleClock(DateTime, UnixTime, date)) Flags |= WrongTime;
  // An address is read from exactly 8 digits; otherwise the time stored above still stands.
  if (rest.Len != HalfLength) return;
  Ip.SetValue(ReversedIp(rest));
  if (Ip.Invalid) Flags |= WrongIp;
}
