/*
 * Tells whether the recipients look taken from a sorted address list. The addresses, without
 * duplicates, must share the domain label of the first and have their users in ascending order.
 * When that fails, a second test looks for a repeated user name.
 */
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/MailBox.h"
#include <algorithm>

namespace {

constexpr int32_t fewestRecipients = 5;

struct TRecipient {
  explicit TRecipient(TBlock address) : Domain(address) {
    BlockBeforeChar(Domain, User, '@');
    TBlock rest = Domain;
    BlockBeforeChar(rest, Label, '.');
  }
  TBlock User, Domain, Label;
};

/// By the bytes that both have.
bool IsBefore(TBlock a, TBlock b) {
  // Bytes past the end of the shorter name don't count, so "ann" may follow "anna" without
  // breaking the order.
  const size_t common = std::min(a.View().size(), b.View().size());
  return a.View().substr(0, common) < b.View().substr(0, common);
}

bool SameInitial(TBlock a, TBlock b) { return a.View().substr(0, 1) == b.View().substr(0, 1); }

} // namespace

bool IsSortedRecipientList(const TMbArray &boxes, const TMailBox &sender) {
  TBlockList list;
  for (const TMailBox &box : boxes) list.AddBlock(box.Address, false, true);
  list.Deduplicate();
  // Counted after duplicates are gone: one address given five times counts once.
  if (list.Count() < fewestRecipients) return false;
  const TRecipient first(list[0]);
  if (IsEmptyBlock(first.Domain)) return false;

  TBlock previous = first.User;
  bool isSorted = true, sameInitial = true;
  for (int32_t i = 1; i < list.Count() && isSorted; ++i) {
    const TRecipient next(list[i]);
    if (!BlockCompare(next.Label, first.Label)) isSorted = false;
    else {
      sameInitial = sameInitial && SameInitial(next.User, previous);
      isSorted = !IsBefore(next.User, previous);
      if (isSorted) previous = next.User;
    }
  }
  // Users in order but with mixed initials don't suffice when the sender shares the first
  // recipient's domain and isn't on the list.
  const bool isOutsider = BlockCompare(first.Domain, TRecipient(sender.Address).Domain) && !list.Exists(sender.Address);
  if (isSorted && (sameInitial || !isOutsider)) return true;

  // The same person at every provider.
  return std::all_of(list.begin() + 1, list.end(), [&](TBlock address) {
    const TRecipient next(address);
    return BlockCompare(next.User, previous) && !BlockCompare(next.Domain, first.Label);
  });
}
