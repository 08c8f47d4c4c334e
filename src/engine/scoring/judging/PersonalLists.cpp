// The lists that a user keeps himself: a line "-entry" refuses a sender, "+entry" wants him, "=entry" wants what is
// copied to somebody. An entry is an address, a display name or an IP address, with "*" at its ends for the rest.
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/judging/LsMsg.h"

namespace {

// 5000 goes beyond both limits of 1000 in Filter; -1000 is enough only if the header added no
// points.
constexpr int32_t ListScore = 5000, CopyScore = -1000;

// "10.*" is an IP entry, and so are a lone "*" and a name made of digits.
bool IsIpEntry(TBlock entry) { return entry.View().find_first_not_of("0123456789.:*") == std::string_view::npos; }

bool Matches(TBlock entry, const TMailBox &box) {
  const TBlock value = BlockChrPos(entry, '@') >= 0 ? box.Address : box.Name;
  return IsNotEmptyBlock(value) && BlockMatch(value, entry);
}

} // namespace

// The entries add up and none ends the list: a sender both refused and wanted gets 5000 - 5000 =
// 0. The whole score is returned, not just the change.
int32_t TlsMsg::ApplyPersonalList(TBlock list) {
  while (IsNotEmptyBlock(list)) {
    TBlock entry;
    BlockFirstLine(list, entry);
    BlockRightTrim(entry);
    // One character for the kind and at least one for the entry.
    if (entry.Len < 2) continue;
    const char kind = *entry.Ptr;
    OffsetBlock(entry, 1);
    SpamState.WhitePhase = kind == '+' || kind == '=';
    if (kind == '-') ApplyBlackEntry(entry);
    else if (kind == '+') ApplyWhiteEntry(entry);
    else if (kind == '=') ApplyCopyEntry(entry);
    SpamState.WhitePhase = false;
  }
  return SpamState.Score;
}

void TlsMsg::ApplyBlackEntry(TBlock entry) {
  if (IsIpEntry(entry)) {
    if (IsNotEmptyBlock(FirstHopIpBlock) && BlockMatch(FirstHopIpBlock, entry))
      SpamState.AddScore(ListScore, "IP=" + FirstHopIpBlock.Str());
    return;
  }
  const std::pair<std::string_view, const TMailBox *> boxes[] = {
      {"From=", &FromBox}, {"Return-Path=", &ReturnPathBox}, {"Reply-to=", &ReplyToBox}, {"Sender=", &SenderBox}};
  // An entry counts once, even if several boxes match.
  for (const auto &[name, box] : boxes)
    if (Matches(entry, *box)) {
      SpamState.AddScore(ListScore, std::string(name) + entry.Str());
      return;
    }
}

void TlsMsg::ApplyWhiteEntry(TBlock entry) {
  if (IsIpEntry(entry)) {
    if (IsNotEmptyBlock(FirstHopIpBlock) && BlockMatch(FirstHopIpBlock, entry))
      SpamState.AddScore(-ListScore, "IP=" + FirstHopIpBlock.Str());
    return;
  }
  // Comes before the test for neighbours, so a return path may match with "*" even within the own
  // domain.
  if (Matches(entry, ReturnPathBox)) {
    SpamState.AddScore(-ListScore, "Return-Path=" + entry.Str());
    return;
  }
  // Spam likes to come from a neighbour, or from the recipient himself.
  const TBlock recipient = RecipientBox.Address;
  // With a single recipient at example.org, "*@example.org" doesn't want a sender from there, but
  // a full address does.
  if (BlockCompare(FromBox.Domain, RecipientBox.Domain) && Recipients.size() <= 1 && BlockChrPos(entry, '*') >= 0)
    return;
  const std::pair<std::string_view, const TMailBox *> boxes[] = {
      {"From=", &FromBox}, {"Reply-to=", &ReplyToBox}, {"Sender=", &SenderBox}};
  for (const auto &[name, box] : boxes) {
    // A box that holds the recipient's own address never counts, nor does one with a name but no
    // address.
    if (IsEmptyBlock(box->Address) || (IsNotEmptyBlock(recipient) && BlockContain(box->Address, recipient))) continue;
    if (!Matches(entry, *box)) continue;
    SpamState.AddScore(-ListScore, std::string(name) + entry.Str());
    return;
  }
}

void TlsMsg::ApplyCopyEntry(TBlock entry) {
  if (IsIpEntry(entry)) return;
  for (const TMailBox &box : Recipients) {
    // The user's own address among the recipients is no copy to somebody.
    if (BlockCompare(box.Address, RecipientBox.Address)) continue;
    if (Matches(entry, box)) SpamState.AddScore(CopyScore, "Copy to " + box.Address.Str());
    return;
  }
}
