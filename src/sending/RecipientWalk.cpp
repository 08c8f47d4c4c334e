#include "sending/RecipientWalk.h"
#include "base/Errors.h"
#include "data/SentState.h"
#include "sending/QualificationRules.h"
#include "shared/Ask.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>

TTestAddresses::TTestAddresses(std::string_view text) {
  for (std::string &address : FillTestEmails(text, true)) {
    if (address.empty() || IsTestEmail(address)) continue;
    lower_.push_back(LowerText(address));
    items_.push_back(std::move(address));
  }
}

bool TTestAddresses::IsTestEmail(std::string_view address) const {
  return !lower_.empty() && std::find(lower_.begin(), lower_.end(), LowerText(TrimView(address))) != lower_.end();
}

TRecipientWalk::TRecipientWalk(const TDataList &list, const TTestAddresses &tests, bool isTest,
                               std::shared_ptr<const TRowlists> lists)
    : list_(list), tests_(tests), noted_(list), isTest_(isTest), lists_(std::move(lists)),
      email_(list.GetFieldByContent(ContentKind::Email)), sent_(list.GetFieldByContent(ContentKind::Sent)) {
  if (isTest_) FindTestRows();
  else PassOverReached();
}

/// A person who was reached in one row isn't written to for another.
void TRecipientWalk::PassOverReached() {
  for (const TRow row : list_.Rows())
    if (IsSent(row, sent_))
      if (key_ = LowerText(TrimView(row.GetField(email_))); !key_.empty()) given_.Insert(BlockOf(key_), 0);
}

void TRecipientWalk::FindTestRows() {
  for (int i = 0; i < list_.GetCount(); ++i) {
    const std::string_view address = TrimView(list_.Get(i).GetField(email_));
    if (!address.empty() && tests_.IsTestEmail(address)) testRows_.emplace(LowerText(address), i);
  }
}

bool TRecipientWalk::GetNextDest(TNextDest &next) { return isTest_ ? NextTest(next) : NextRow(next); }

bool TRecipientWalk::NextTest(TNextDest &next) {
  do {
    if (index_ >= static_cast<int>(tests_.Items().size())) return false;
    next.Address = tests_.Items()[static_cast<size_t>(index_++)];
  } while (noted_.Has(next.Address) || !MayBeWrittenTo(next.Address, lists_.get()));
  const auto found = testRows_.find(LowerText(next.Address));
  next.Row = found == testRows_.end() ? TRow() : list_.Get(found->second);
  if (next.Row) {
    next.Row.GetFields(fields_);
  } else {
    address_ = next.Address;
    fields_.assign(static_cast<size_t>(std::max(list_.GetfieldCount(), email_ + 1)), {});
    if (email_ >= 0) fields_[static_cast<size_t>(email_)] = address_; // its key is made from it
  }
  next.Recipient = {fields_, next.Row ? found->second + 1 : -1};
  return true;
}

bool IsUsableAddress(std::string_view address, const TTestAddresses &tests, const TNotedAddresses &noted) {
  return (IsEmail(address) || IsEmail(CorrectEmail(address)) || tests.IsTestEmail(address)) && !noted.Has(address);
}

bool MayBeWrittenTo(std::string_view address, const TRowlists *lists) {
  return !lists ||
         (!lists->IsInBlackList(address) && !lists->IsInBounceList(address) && !lists->IsInAbusesList(address));
}

bool TRecipientWalk::NextRow(TNextDest &next) {
  for (;; ++index_) {
    if (index_ >= list_.GetCount()) {
      if (!turns_ || turns_->empty() || turn_ == TTriedPeople::Refused || list_.GetCount() == 0) return false;
      turn_ = static_cast<TTriedPeople::Turn>(turn_ + 1);
      index_ = 0;
    }
    const TRow row = list_.Get(index_);
    if (IsSent(row, sent_)) continue;
    const std::string_view address = TrimView(row.GetField(email_));
    if (!IsUsableAddress(address, tests_, noted_)) continue;
    key_ = LowerText(address);
    if (turns_ && TTriedPeople::TurnOf(key_, *turns_) != turn_) continue;
    if (!given_.Insert(BlockOf(key_), 0) || !MayBeWrittenTo(address, lists_.get())) continue;
    row.GetFields(fields_);
    next.Address = address;
    next.Row = row;
    next.Recipient = {fields_, ++index_};
    return true;
  }
}

bool HasMore(TRecipientWalk &walk) {
  TNextDest next;
  return walk.GetNextDest(next);
}

int CountDest(TRecipientWalk &walk, int maximum, TQualification *qualities, TProgress *progress, int rows) {
  constexpr int step = 1 << 12;
  TNextDest next;
  int count = 0;
  while ((maximum <= 0 || count < maximum) && walk.GetNextDest(next)) {
    if (++count % step == 0 && progress && !progress->Step(count, rows)) throw EAbort();
    if (qualities) qualities->Add(next.Address);
  }
  return count;
}
