// Identifiers of pictures in the message must agree with each other and with those of the message.
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/judging/LsMsg.h"

namespace {

// The number itself is reported: CheckCid appends it to "$Forged cid", so a changed value changes
// the cause text. Zero has to stay the value for no forgery, because CheckCid compares with it.
enum TForgery : int32_t {
  NoForgery = 0,
  WrongForm = 2,
  SameMillisecond = 3,
  OtherComputer = 4, // than the message's own
  OtherPicture = 5,  // they come from different computers
  RoundDistance = 6, // to the message's time
  OtherHour = 7,     // the same time as the boundary but for the hour
  WrongNumbers = 9,
  MessageIdentifier = 11,
};

constexpr uint64_t Second = 10'000'000, Hour = 3600 * Second;

TBlock AfterAt(TBlock text) {
  BlockAfterChar(text, '@', false, text);
  return text;
}

} // namespace

void TlsMsg::CheckCid() {
  // Zero means that no picture has named a computer yet. ContentIdForgery fills it from the first
  // one and holds the later ones against it, so it must outlive the loop.
  uint32_t address = 0;
  int32_t kind = NoForgery;
  for (const TBlockPart *part : Mime.Parts) {
    TBlock id = part->ContentId;
    if (IsEmptyBlock(id)) continue;
    BlockUnWrap(id, '<', '>');
    kind = ContentIdForgery(id, address);
    // The first forged picture decides the kind, so a message is scored at most once here however
    // many pictures it has.
    if (kind != NoForgery) break;
  }
  // The score is withheld when the message answers an identifier whose Flags are 0.
  if (IsEmptyBlock(InReplyToInfo.IdBlock) || InReplyToInfo.Flags != 0)
    AddScoreIf(kind != NoForgery, 200, "$Forged cid" + std::to_string(kind));
}

/// `address`: the computer that the pictures before came from.
int32_t TlsMsg::ContentIdForgery(TBlock contentId, uint32_t &address) {
  TMimeOleId id;
  id.Parse(contentId, HeaderDate);
  int32_t kind = NoForgery;
  if (id.IsOle) {
    if (id.Flags != 0) return WrongForm;
    if (MsgIdInfo.IsOle) {
      if (id.FileTime / 10'000 == MsgIdInfo.FileTime / 10'000) return SameMillisecond;
      // Only the low halves are subtracted, which is exact because the high halves must be equal.
      // If the picture is later than the message, the unsigned result wraps to a huge number and
      // fails the upper limit. So only pictures 10 to 90 milliseconds earlier, in exact steps of
      // 10, count: a distance of 300'000 is 30 milliseconds and is reported.
      const uint32_t distance = static_cast<uint32_t>(MsgIdInfo.FileTime) - static_cast<uint32_t>(id.FileTime);
      if (id.FileTime >> 32 == MsgIdInfo.FileTime >> 32 && distance % 100'000 == 0 && distance >= 100'000 &&
          distance <= 900'000)
        return RoundDistance;
      if (!id.Ip.Private && id.Ip.GetValue() != MsgIdInfo.Ip.GetValue() &&
          !BlockContainStr(MimeOleBlock, "MimeOLE V6.00."))
        return OtherComputer;
    }
    if (address != 0 && address != id.Ip.GetValue()) return OtherPicture;
    if (address == 0) address = id.Ip.GetValue();
    if (BoundInfo.IsOle) {
      // Zone is written as hours and minutes, so -500 / 100 gives -5. The cast and the product
      // wrap, and subtracting them still adds five hours as wanted. Minutes of a zone are dropped:
      // 530 counts as five hours.
      const uint64_t boundary = BoundInfo.FileTime - static_cast<uint64_t>(HeaderDate.Zone / 100) * Hour;
      constexpr uint64_t millisecond = 10'000;
      if (boundary / (24 * Hour) == id.FileTime / (24 * Hour) &&
          boundary % Hour / millisecond == id.FileTime % Hour / millisecond && boundary / Hour != id.FileTime / Hour)
        return OtherHour;
    }
    if (MsgIdInfo.IsOle && BoundInfo.IsOle && MsgIdInfo.FileTime / Second == BoundInfo.FileTime / Second &&
        !BlockCompare(AfterAt(contentId), AfterAt(MsgIdBlock)))
      kind = MessageIdentifier;
  }
  // Each pair of digits has to begin with 0: "part1.01020304.05060708@" passes,
  // "part1.12020304.05060708@" is WrongNumbers.
  if (ExecRegex(contentId, "^part1\\.[0-9]{8}\\.[0-9]{8}@") &&
      !ExecRegex(contentId, "^part1\\.(0[0-9]){4}\\.(0[0-9]){4}@"))
    return WrongNumbers;
  return BlockCompare(contentId, MsgIdBlock) ? int32_t{MessageIdentifier} : kind;
}
