#include "campaign/ReachedPeople.h"
#include "base/Errors.h"
#include "campaign/CampaignFiles.h"
#include "data/RowsWhere.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_set>

namespace {

TBlock KeyBlock(std::string_view key) { return TBlock(key.data(), static_cast<int32_t>(key.size())); }

int SentField(const TCustomDataList &list) { return list.GetFieldByContent(ContentKind::Sent); }
int KeyField(const TCustomDataList &list) { return list.GetFieldByContent(ContentKind::Md5); }

/// Keys that meet a condition, looked for by several threads.
template <class TIs> std::vector<std::string> KeysWhere(const THashTab &people, const TIs &is) {
  const auto size = static_cast<size_t>(people.TableSize());
  std::vector<std::vector<std::string>> found(PartsOf(size));
  EachPart(size, [&](size_t part, size_t first, size_t end) {
    auto i = static_cast<int32_t>(first) - 1;
    std::string key;
    for (people.Next(i); i >= 0 && i < static_cast<int32_t>(end); people.Next(i)) {
      people.getStr(i, key);
      if (is(key)) found[part].push_back(key);
    }
  });
  for (size_t part = 1; part < found.size(); ++part) std::ranges::move(found[part], std::back_inserter(found[0]));
  return std::move(found[0]);
}

} // namespace

std::string KeyOfAddress(std::string_view address, const TDataList &list) {
  return lowercaseStringToMd5(TrimView(address), list.GetCodePage());
}

bool IsKeyOfAddress(std::string_view text) { return text.size() == 22; }

THashTab &TReachedPeople::Own() {
  if (people_ && people_.use_count() == 1) return *people_;
  const auto own = std::make_shared<THashTab>(THashTab::ExactKeys);
  if (people_) {
    own->SetCapacity(people_->Count());
    TBlock key;
    for (int32_t i = people_->First(); i >= 0; people_->Next(i)) {
      people_->getBlock(i, key);
      own->Insert(key, people_->GetData(i));
    }
  }
  people_ = own;
  return *people_;
}

int32_t TReachedPeople::IndexOf(std::string_view key) const { return people_ ? people_->FindKey(KeyBlock(key)) : -1; }

void TReachedPeople::Add(std::string_view key, SentState state) {
  const auto data = static_cast<uint32_t>(state);
  const int32_t index = IndexOf(key);
  if (index < 0) Own().Insert(KeyBlock(key), data);
  else if (people_->GetData(index) != data) Own().SetData(IndexOf(key), data);
}

void TReachedPeople::Remember(const TRow &row, int sent, int md5) {
  const SentState state = ReadSentState(row.GetField(sent));
  if (state != SentState::NotSent && !row.IsEmptyField(md5)) Add(row.GetField(md5), state); // else it is nobody yet
}

void TReachedPeople::Remember(const TRow &row) { Remember(row, SentField(row.Table()), KeyField(row.Table())); }

void TReachedPeople::Remember(const TDataList &list) {
  const int sent = SentField(list), md5 = KeyField(list);
  const auto isNew = [&](const TRow &row) {
    return IsSent(row, sent) && StateOf(row.GetField(md5)) != ReadSentState(row.GetField(sent));
  };
  for (const TRow row : RowsWhere(list.Rows(), isNew)) Remember(row, sent, md5);
}

/// What the row should say and doesn't; NotSent when all is well.
SentState TReachedPeople::Missing(const TRow &row, int sent, int md5) const {
  if (!people_ || IsSent(row, sent)) return SentState::NotSent;
  const int32_t index = IndexOf(row.GetField(md5));
  return index < 0 ? SentState::NotSent : static_cast<SentState>(people_->GetData(index));
}

std::vector<TRow> TReachedPeople::Among(const TDataList &list) const {
  return RowsWhere(list.Rows(), [this, md5 = KeyField(list)](const TRow &row) { return Has(row.GetField(md5)); });
}

void TReachedPeople::Restore(TDataList &list) const {
  if (!people_) return;
  const int sent = SentField(list), md5 = KeyField(list);
  list.BeginUpdate();
  for (const TRow row :
       RowsWhere(list.Rows(), [&](const TRow &each) { return Missing(each, sent, md5) != SentState::NotSent; }))
    Restore(row, sent, md5);
  list.EndUpdate();
}

void TReachedPeople::Restore(const TRow &row) const { Restore(row, SentField(row.Table()), KeyField(row.Table())); }

void TReachedPeople::Restore(const TRow &row, int sent, int md5) const {
  const SentState state = Missing(row, sent, md5);
  if (state != SentState::NotSent) row.SetField(sent, SentStateText(state));
}

/// By which the set knows him.
static std::string SuccessorIn(const TRow &row, std::string_view key) {
  std::string name;
  for (const int field : row.Table().Fields().OfNames()) (name += ' ') += TrimView(row.GetField(field));
  return std::string(key) + "=" + lowercaseStringToMd5(name);
}

void TReachedPeople::NoteSuccessor(std::string_view key, const TRow &row) { successors_.insert(SuccessorIn(row, key)); }

bool TReachedPeople::IsSuccessor(std::string_view key, const TRow &row) const {
  return !successors_.empty() && successors_.contains(SuccessorIn(row, key));
}

void TReachedPeople::ForgetSuccessors(std::string_view key) {
  const std::string begin = std::string(key) + "=";
  const auto first = successors_.lower_bound(begin);
  successors_.erase(first, std::find_if_not(first, successors_.end(),
                                            [&](const std::string &each) { return each.starts_with(begin); }));
}

int TReachedPeople::Count() const {
  int count = people_ ? people_->Count() : 0;
  if (barred_)
    for (const std::string &key : *barred_) count -= IndexOf(key) >= 0;
  return count;
}

void TReachedPeople::Bar(const TRow &row, SentState state) {
  const std::string key(row.GetField(KeyField(row.Table())));
  const bool isNew = !IsSent(row, SentField(row.Table())) && IndexOf(key) < 0;
  const bool wasBarred = IsBarred(row);
  Set(row, state);
  if (state != SentState::NotSent && (isNew || wasBarred)) SetBarred(key, true);
}

bool TReachedPeople::IsBarred(const TRow &row) const { return IsBarred(row.GetField(KeyField(row.Table()))); }

void TReachedPeople::SetBarred(const std::string &key, bool isBarred) {
  if ((barred_ && barred_->contains(key)) == isBarred) return;
  if (!barred_) barred_ = std::make_shared<TKeys>();
  else if (barred_.use_count() > 1) barred_ = std::make_shared<TKeys>(*barred_); // copies share it
  if (isBarred) barred_->insert(key);
  else barred_->erase(key);
}

void TReachedPeople::Clear() {
  if (!cleared_) cleared_ = people_;
  decided_.clear();
  people_.reset();
  barred_.reset();
  successors_.clear();
}

void TReachedPeople::TakeBackClearing(const TReachedPeople &before) {
  if (!before.people_) return;
  const auto isMissing = [](const TReachedPeople &people) {
    return [&people](const std::string &key) { return people.IndexOf(key) < 0; };
  };
  if (cleared_ && !before.cleared_) { // nobody has heard of it
    const TReachedPeople since = std::exchange(*this, before);
    if (since.people_)
      for (const std::string &key : KeysWhere(*since.people_, isMissing(*this))) Add(key, since.StateOf(key));
    return;
  }
  for (const std::string &key : KeysWhere(*before.people_, isMissing(*this))) {
    Add(key, before.StateOf(key));
    SetBarred(key, before.IsBarred(key));
    if (before.Has(key)) decided_.insert_or_assign(key, TDecision{SentState::Sent, TRecord::Why::MayGetItAgain});
  }
}

void TReachedPeople::FreeAgain(const TReachedPeople &before, const TReachedPeople &then) {
  if (!before.people_) return;
  for (const std::string &key : KeysWhere(
           *before.people_, [&](const std::string &each) { return then.IndexOf(each) < 0 && IndexOf(each) >= 0; })) {
    SetBarred(key, false);
    ForgetSuccessors(key);
    Own().Delete(IndexOf(key));
    decided_.insert_or_assign(key, TDecision{SentState::NotSent, TRecord::Why::MayGetItAgain});
  }
}

void TReachedPeople::SetState(const TRow &row, SentState state) {
  decided_.insert_or_assign(std::string(row.GetField(KeyField(row.Table()))),
                            TDecision{state, TRecord::Why::MayGetItAgain});
  Set(row, state);
}

void TReachedPeople::Set(const TRow &row, SentState state) {
  const std::string_view key = row.GetField(KeyField(row.Table()));
  SetBarred(std::string(key), false);
  if (state == SentState::NotSent) ForgetSuccessors(key); // he may get it there
  if (state != SentState::NotSent) Add(key, state);
  else if (IndexOf(key) >= 0) Own().Delete(IndexOf(key));
  row.SetField(SentField(row.Table()), SentStateText(state));
}

void TReachedPeople::RazSent(TDataList &list, bool set, std::span<const std::string> except) {
  if (!set) Clear();
  list.BeginUpdate();
  for (const TRow row :
       list.Rows()) // who is cleared isn't decided about: others may reach him before the record is told
    set ? SetState(row, SentState::Sent) : Set(row, SentState::NotSent);
  list.EndUpdate();
  for (const std::string &key : except) {
    decided_.insert_or_assign(key, TDecision{SentState::Sent, TRecord::Why::MayGetItAgain});
    Add(key, SentState::Sent);
  }
  if (!except.empty()) ShowIn(list);
}

void TReachedPeople::Free(TDataList &list, std::span<const std::string> addresses) {
  if (addresses.empty()) return;
  THashTab free(THashTab::ExactKeys);
  for (const std::string &address : addresses) {
    const std::string key = KeyOfAddress(address, list);
    free.Insert(KeyBlock(key), 0);
    ForgetSuccessors(key);
    const SentState state = StateOf(key);
    if (state == SentState::Sent) Own().Delete(IndexOf(key));
    else if (state != SentState::NotSent) continue;
    // Also of those who are included again: the record tells who has the message already.
    decided_.insert_or_assign(key, TDecision{SentState::NotSent, TRecord::Why::NotReached});
  }
  const int sent = SentField(list), md5 = KeyField(list);
  list.BeginUpdate();
  for (const TRow row : list.Rows())
    if (ReadSentState(row.GetField(sent)) == SentState::Sent && free.FindKey(KeyBlock(row.GetField(md5))) >= 0)
      row.SetField(sent, "");
  list.EndUpdate();
}

void TReachedPeople::Tell(TRecord &record) {
  std::vector<std::string> freed, unreached, reached;
  if (cleared_) {
    record.TakeBackAll();
    std::string key;
    for (int32_t i = cleared_->First(); i >= 0; cleared_->Next(i)) {
      cleared_->getStr(i, key);
      if (record.StateOf(key) == TRecord::State::Unknown && !decided_.contains(key)) freed.push_back(key);
    }
  }
  for (const auto &[key, decision] : decided_) {
    const bool isFreed = record.StateOf(key) == TRecord::State::Freed;
    const bool isNotReached = decision.Why == TRecord::Why::NotReached; // else he still counts as having it
    if (decision.State == SentState::NotSent && (isNotReached || !isFreed))
      (isNotReached ? unreached : freed).push_back(key);
    if (decision.State == SentState::Sent && isFreed) reached.push_back(key);
  }
  record.TakeBack(freed, TRecord::Why::MayGetItAgain);
  record.TakeBack(unreached);
  record.Add(reached);
  cleared_.reset();
  decided_.clear();
}

bool TReachedPeople::MeetRecord(TRecord &record, TDataList &list, const TStateOf &stateOf, TRecord::Sender sender) {
  Tell(record);
  record.Read(sender);
  if (!record.HasNews()) return false;
  record.Each(
      [this](std::string_view key) {
        if (IndexOf(key) < 0 || IsBarred(key)) Add(key, SentState::Sent);
        SetBarred(std::string(key), false);
      },
      [this](std::string_view key) {
        if (StateOf(key) == SentState::Sent) Own().Delete(IndexOf(key));
      });
  ShowIn(list, stateOf);
  return true;
}

std::vector<std::string> TReachedPeople::Received() const {
  return people_ ? KeysWhere(*people_, [&](const std::string &key) { return HasReceived(key); })
                 : std::vector<std::string>();
}

std::vector<std::string> TReachedPeople::UnknownTo(const TRecord &record) const {
  if (!people_) return {};
  return KeysWhere(*people_, [&](const std::string &key) {
    return record.StateOf(key) == TRecord::State::Unknown && !IsBarred(key);
  });
}

void TReachedPeople::Reach(TDataList &list, std::span<const std::string> addresses) {
  for (const std::string &address : addresses)
    if (const std::string key = KeyOfAddress(address, list); IndexOf(key) < 0) Add(key, SentState::Sent);
  ShowIn(list);
}

void TReachedPeople::ReachElsewhere(TDataList &list, std::span<const std::string> addresses) {
  for (const std::string &address : addresses)
    decided_.insert_or_assign(KeyOfAddress(address, list), TDecision{SentState::Sent, TRecord::Why::MayGetItAgain});
  Reach(list, addresses);
}

/// The rows say what is known of their people.
void TReachedPeople::ShowIn(TDataList &list, const TStateOf &stateOf) {
  const int sent = SentField(list), md5 = KeyField(list), email = list.GetFieldByContent(ContentKind::Email);
  if (sent < 0 || md5 < 0) return;
  const auto isWrong = [&](const TRow &row) {
    const std::string_view key = row.GetField(md5);
    return !key.empty() && ReadSentState(row.GetField(sent)) != StateOf(key);
  };
  list.BeginUpdate();
  for (const TRow row : RowsWhere(list.Rows(), isWrong)) {
    const std::string key(row.GetField(md5));
    if (stateOf && StateOf(key) == SentState::Sent) Add(key, std::max(SentState::Sent, stateOf(row.GetField(email))));
    row.SetField(sent, SentStateText(StateOf(key)));
  }
  list.EndUpdate();
}

bool TReachedPeople::ShowFates(TDataList &list, const TFateOf &fateOf) {
  const int sent = SentField(list), md5 = KeyField(list), email = list.GetFieldByContent(ContentKind::Email);
  if (sent < 0 || md5 < 0) return false;
  bool isAnyFree = false;
  list.BeginUpdate();
  for (const TRow row : list.Rows()) {
    const std::string_view key = row.GetField(md5);
    const SentState known = ReadSentState(row.GetField(sent));
    if (known == SentState::NotSent || IsBarred(key)) continue;
    SentState fate = fateOf(key, known);
    if (fate == SentState::Bounced && key != KeyOfAddress(row.GetField(email), list))
      fate = SentState::NotSent; // from his former address
    if (fate == known) continue;
    if (fate == SentState::NotSent) {
      const std::string person(key);
      SetState(row, fate);
      decided_.at(person).Why = TRecord::Why::NotReached; // it came back
      isAnyFree = true;
      continue;
    }
    Add(key, fate);
    row.SetField(sent, SentStateText(fate));
  }
  list.EndUpdate();
  return isAnyFree;
}

SentState TReachedPeople::StateOf(std::string_view key) const {
  const int32_t index = IndexOf(key);
  return index < 0 ? SentState::NotSent : static_cast<SentState>(people_->GetData(index));
}

void TReachedPeople::TakeOver(TDataList &list, const TReachedPeople &before, const TReachedPeople &theirs) {
  const auto take = [&](const std::string &key) {
    const SentState former = before.StateOf(key), now = theirs.StateOf(key), own = StateOf(key);
    if (now == former || now == own) return;
    const SentState state = own == former ? now : std::max(own, now);
    state == SentState::NotSent ? Own().Delete(IndexOf(key)) : Add(key, state);
  };
  for (const TReachedPeople *people : {&before, &theirs}) {
    const std::shared_ptr<THashTab> known = people->people_;
    const auto isOther = [&](const std::string &key) { return theirs.StateOf(key) != before.StateOf(key); };
    if (known)
      for (const std::string &key : KeysWhere(*known, isOther)) take(key);
    const std::shared_ptr<TKeys> barred = people->barred_;
    for (const std::string &who : barred ? *barred : TKeys())
      if (before.IsBarred(who) != theirs.IsBarred(who)) SetBarred(who, theirs.IsBarred(who));
  }
  for (const std::string &who : before.successors_) // somebody has freed the address, and he may have the message since
    if (!theirs.successors_.contains(who)) successors_.erase(who);
  successors_.insert(theirs.successors_.begin(), theirs.successors_.end());
  ShowIn(list);
}

std::string TReachedPeople::Text(const TDataList &list) const {
  if (!people_) return "";
  std::vector<bool> stands(static_cast<size_t>(people_->TableSize()));
  const int sent = SentField(list), md5 = KeyField(list);
  for (const TRow row : list.Rows())
    if (const int32_t index = IsSent(row, sent) ? IndexOf(row.GetField(md5)) : -1; index >= 0)
      stands[static_cast<size_t>(index)] = true;
  std::string text, key;
  for (int32_t i = people_->First(); i >= 0; people_->Next(i)) {
    if (stands[static_cast<size_t>(i)]) continue;
    people_->getStr(i, key);
    text += key + '\t' + std::to_string(people_->GetData(i)) + "\r\n";
  }
  if (barred_)
    for (const std::string &who : *barred_) text += who + "\t-\r\n";
  for (const std::string &who : successors_) text += Replace(who, "=", "\t=") + "\r\n";
  return text;
}

void TReachedPeople::ReadText(std::string_view text) {
  *this = {};
  AddText(text);
}

void TReachedPeople::AddText(std::string_view text) {
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    const size_t end = std::min(line.find_first_of("\t\r"), line.size());
    if (line.substr(end).starts_with("\t-")) {
      SetBarred(std::string(line.substr(0, end)), true);
      continue;
    }
    if (line.substr(end).starts_with("\t=")) {
      const std::string_view name = line.substr(end + 1);
      successors_.insert(std::string(line.substr(0, end)).append(name.substr(0, name.find('\r'))));
      continue;
    }
    Add(line.substr(0, end), std::max(SentState::Sent, ReadSentState(line.substr(end))));
  }
}

std::vector<std::string> AddressesOf(const TDataList &list, std::span<const std::string> keys) {
  const int md5 = KeyField(list), email = list.GetFieldByContent(ContentKind::Email);
  if (keys.empty() || md5 < 0) return {};
  std::unordered_set<std::string_view> wanted, here;
  const bool isShort = list.GetCount() < std::ssize(keys); // an earlier campaign may have reached a million others
  if (isShort)
    for (const TRow row : list.Rows()) here.insert(row.GetField(md5));
  for (const std::string &key : keys)
    if (!isShort || here.contains(key)) wanted.insert(key);
  std::set<std::string> addresses;
  for (const TRow row : RowsWhere(list.Rows(), [&](const TRow &row) { return wanted.contains(row.GetField(md5)); }))
    addresses.emplace(row.GetField(email));
  return {addresses.begin(), addresses.end()};
}

void ShareSentFlags(TDataList &list) {
  TReachedPeople reached;
  reached.Remember(list);
  reached.Restore(list);
}
