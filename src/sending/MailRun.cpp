#include "sending/MailRun.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/FolderState.h"
#include "campaign/OpenFolder.h"
#include "campaign/ReachedPeople.h"
#include "campaign/RecordFile.h"
#include "message/MsgBuilder.h"
#include "sending/DoubtfulPeople.h"
#include "sending/smtp/ServerAnswer.h"
#include "sending/smtp/TimeSinceStart.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cerrno>
#include <climits>

namespace {

constexpr size_t LargestBatch = 100;
constexpr int FewOfDomain = 3;    // put off in a row, until its other people wait
constexpr int SampledPeople = 10; // until a message that is refused in a row counts as refused by everybody
constexpr int RelayAgrees = 250;
/// Enough to be announced while as many others are written to, also on a disk that takes 10 ms to flush and a server that
/// takes a thousand messages a second; a machine that goes down costs at most two such groups their message.
constexpr size_t AnnouncedGroup = 100;

/// Somebody who tries their settings waits for the answer.
constexpr std::chrono::milliseconds TestRetryPause{400};

} // namespace

TDataList PeopleLeft(const TMailPlan &plan, TRecord &record) {
  TDataList people = plan.Recipients;
  TReachedPeople reached;
  reached.Remember(people);
  reached.MeetRecord(record, people, {}, TRecord::Sender::This);
  return people;
}

std::string SubjectOf(const TMessageSnapshot &message) {
  for (const auto &[name, value] : message.HeaderLines)
    if (HeaderIndex(name) == static_cast<int>(HeaderKind::Subject)) return value;
  return "";
}

struct TMailRun::TSubject {
  explicit TSubject(const TMessageSnapshot &message)
      : context(message), text(SubjectOf(message), context, TextForm::Header) {}
  TTemplateContext context;
  TTemplate text;
};

TMailRun::TMailRun(TMailPlan plan) : plan_(std::move(plan)), client_(plan_.Smtp, plan_.ProtocolLog) {
  progress_.Counts.Maximum = progress_.Counts.Remaining = plan_.Maximum;
  client_.RetryPause = plan_.IsTest ? std::min(plan_.RetryPause, TestRetryPause) : plan_.RetryPause;
  client_.LongestPause = std::max(client_.RetryPause, std::min(client_.LongestPause, 5 * client_.RetryPause));
  if (!plan_.IsTest) client_.Patience = plan_.Patience;
  client_.RefusalPatience = plan_.RefusalPatience;
  client_.OnAway = [this](const std::string &text, MendAt) {
    if (!stopped_) text.empty() ? ShowStep(sends_) : ShowAction(text);
    KeepPlace();
  };
}

TMailRun::~TMailRun() = default;

void TMailRun::Pause() {
  const std::lock_guard lock(mutex_);
  pauseAsked_ = true;
  progress_.Action = Loc("qsSendPausing");
}

/// What the run waits for. Who has asked for a pause goes on reading that it comes.
void TMailRun::ShowAction(std::string action) {
  const std::lock_guard lock(mutex_);
  progress_.Action = std::move(action);
  if (pauseAsked_ && !stopped_) progress_.Action += " " + Loc("qsSendPausesThen");
}

void TMailRun::ShowStep(const std::string &text) {
  const std::lock_guard lock(mutex_);
  progress_.Action = pauseAsked_ ? Loc("qsSendPausing") : text;
}

void TMailRun::Resume() {
  const std::lock_guard lock(mutex_);
  pauseAsked_ = false;
  progress_.IsPaused = false;
  changed_.notify_all();
}

void TMailRun::Stop() {
  TSendRun::Stop();
  ShowAction(Loc("qsSendStopping"));
  client_.StopWaiting();
}

void TMailRun::Interrupt() {
  Stop();
  client_.Interrupt();
}

/// Only its greeting tells. A server that can't be reached now is tried again with the first message.
bool TMailRun::IsRelay() {
  const TTrackingInfos &tracking = plan_.Message.Tracking;
  try {
    return (tracking.Active
                ? client_.CheckDrovantaTracking(tracking.wwwRoot, tracking.HitUrl, tracking.UsbUrl, "02", "01")
                : client_.CheckDrovanta()) == RelayAgrees;
  } catch (const EFinalRefusal &) {
    throw; // another try could lock the account
  } catch (const ESpamError &) {
    return false;
  }
}

std::string TMailRun::Work() {
  std::string status = "OK";
  try {
    if (plan_.AsksForRelay && (hasFoundRelay_ = IsRelay())) {
      client_.CloseSession();
      return status;
    }
    AddHistory(Loc("qsSendModeSMTP"));
    Begin();
    client_.BeforeEnd = [this](const std::vector<TDelivery> &deliveries) { WriteDown(deliveries); };
    client_.MayGet = [this](const std::string &address) { return !IsListedNow(address); };
    client_.OnVerdict = [this](TSPAM::Verdict verdict) { Conclude(verdict); };
    builder_ = std::make_unique<TMsgBuilder>(plan_.Message);
    isPersonal_ = builder_->IsPersonal();
    subject_ = std::make_unique<TSubject>(builder_->Campaign());
    SendAll();
    if (!plan_.IsTest && !stopped_ && hasDelivered_)
      SendNoticeCopy(client_, plan_.Notice, plan_.Message, Progress().Counts.Delivered);
  } catch (const EAbort &) {
    stopped_ = true;
  } catch (const ESpamError &error) {
    status = error.what();
    mendAt_ = error.Place;
  } catch (const EFileError &error) {
    // Who was reached can't be written down.
    const bool isFull = error.SystemError() == ENOSPC || error.SystemError() == EDQUOT;
    status = LocFormat(isFull ? "qsSendNoDisk" : "qsSendNoFolder", error.what());
  } catch (const std::exception &error) {
    status = error.what();
  }
  client_.CloseSession();
  if (announcing_.valid()) announcing_.wait();
  for (const TLetter &letter : later_)
    AddUnreached(letter.IsHeldBack ? TUnreached::HeldBack : TUnreached::Later, letter, letter.Reason);
  for (const TLetter &letter : elsewhere_) PassOver(letter.Address);
  if (tried_) tried_->Save();
  std::ranges::move(onItsWay_, std::back_inserter(reached_)); // without a verdict nobody knows
  const bool isForNobody = Progress().Counts.Processed == 0 || AreAllReachedElsewhere();
  if (status == "OK" && !hasFoundRelay_ && !plan_.IsTest && !stopped_ && plan_.Maximum > 0 && isForNobody)
    status = TextOfSentMeanwhile(plan_.Recipients, *others_);
  record_.reset();
  place_.reset();
  return status;
}

void TMailRun::Begin() {
  if (!plan_.IsTest) {
    place_ = std::make_unique<TOpenFolder>(plan_.CampaignFolder);
    TakeTurn(plan_);
    tried_ = std::make_unique<TTriedPeople>(plan_.CampaignFolder);
    lists_ = std::make_unique<TListsOfRun>(plan_.ReadLists, plan_.ListsInterval);
    people_ = PeopleLeft(plan_, *others_);
    // Of another program that ended a moment ago.
    for (const std::string &address : AddressesOf(people_, others_->Doubtful(TRecord::Doubt::Nobodys)))
      unreached_.push_back({TUnreached::Unconfirmed, address, Loc("qsSmtpUnconfirmed")});
  } else {
    people_ = plan_.Recipients;
  }
  for (std::optional<TRecipientWalk> *walk : {&walk_, &scout_}) {
    walk->emplace(people_, plan_.Tests, plan_.IsTest, plan_.Lists);
    if (tried_) (*walk)->TakeLast(tried_->Before());
  }
  if (!tried_ || tried_->Before()->empty()) return;
  TRecipientWalk left(people_, plan_.Tests, false, plan_.Lists);
  left.TakeLast(tried_->Before());
  TNextDest first;
  if (!left.GetNextDest(first) || !tried_->Before()->contains(LowerText(first.Address))) return;
  tried_->BeginRound();
  for (std::optional<TRecipientWalk> *walk : {&walk_, &scout_}) (*walk)->TakeLast(tried_->Before());
}

/// Each was refused before: as long as they are few, that says nothing of the server.
bool TMailRun::WasRefused(const TLetter &letter) const {
  if (!tried_ || tried_->Before()->size() * 10 > static_cast<size_t>(people_.GetCount())) return false;
  return TTriedPeople::TurnOf(LowerText(letter.Address), *tried_->Before()) == TTriedPeople::Refused;
}

void TMailRun::SendAll() {
  for (TBatch batch; !stopped_ && Take(batch); batch.clear()) {
    TakeMore(batch);
    client_.MostFailedInRow = WasRefused(batch.front()) ? INT_MAX : TSPAM::FewFailed;
    Send(batch);
    SeeWhetherAllArePutOff();
    RestIfDue();
  }
  SendToRefusedElsewhere();
  if (record_ && !stopped_ && IsEndOfList()) record_->ReachEndOfList();
  SendLater();
}

std::vector<std::string> TMailRun::Scout() {
  std::vector<std::string> keys;
  for (TNextDest next; keys.size() < AnnouncedGroup && scouted_ < plan_.Maximum && scout_->GetNextDest(next);) {
    keys.push_back(KeyOfAddress(next.Address, people_));
    ++scouted_;
  }
  return keys;
}

/// Called when all who were announced have been taken. The next are announced meanwhile, so that nobody waits.
void TMailRun::AnnounceNext() {
  if (ahead_.empty()) announces_ = ahead_ = Scout();
  try {
    announcing_.valid() ? announcing_.get() : record_->Announce(announces_);
  } catch (const EFileError &) {
    if (!IsFolderBack()) throw;
    record_->Announce(announces_);
  }
  record_->TakeAnnounced(ahead_);
  announced_ += static_cast<int>(ahead_.size());
  announces_ = std::exchange(ahead_, Scout());
  if (ahead_.empty()) return;
  announces_.insert(announces_.end(), ahead_.begin(), ahead_.end());
  announcing_ = std::async(std::launch::async, [this] { record_->Announce(announces_); });
}

/// Waits for its disk or share when that is what keeps the program from writing there.
bool TMailRun::IsFolderBack() {
  const auto isAway = [this] { return StateOfFolder(plan_.CampaignFolder, *place_) == FolderState::Away; };
  if (!record_ || (!isAway() && !record_->IsCutOff())) return false;
  client_.CloseSession();
  while (isAway()) {
    ShowAction(LocFormat("qsFolderAway", LastFolder(plan_.CampaignFolder)));
    Wait(std::chrono::seconds(1));
    if (stopped_) throw EAbort();
  }
  if (!DirectoryExists(plan_.CampaignFolder)) return false;
  if (announcing_.valid()) announcing_.wait();
  announcing_ = {}; // what it has announced may be lost
  place_ = std::make_unique<TOpenFolder>(plan_.CampaignFolder);
  record_->GoOn();
  KeepTurn();
  AwaitTurn(); // others took this send for gone
  return true;
}

/// Not every share tells other computers that the campaign is taken: they see that the record grows.
void TMailRun::KeepPlace() {
  if (!others_ || TimeSinceStart() < looked_ + plan_.OthersInterval) return;
  looked_ = TimeSinceStart();
  try {
    KeepTurn();
  } catch (const EFileError &) { // whoever writes there next waits for the folder
  }
}

void TMailRun::GiveWay() {
  client_.CloseSession();
  try {
    AwaitTurn();
  } catch (const EFileError &) {
    if (!IsFolderBack()) throw;
  }
}

void TMailRun::LookAtOthers() {
  if (!others_ || TimeSinceStart() < looked_ + plan_.OthersInterval) return;
  KeepPlace();
  if (HasLostTurn()) GiveWay();
  const std::vector<std::string> awaited = others_->Doubtful(TRecord::Doubt::Awaited);
  awaited_ = {awaited.begin(), awaited.end()};
}

bool TMailRun::IsReachedElsewhere(const std::string &address) const {
  const std::string key = KeyOfAddress(address, people_);
  return others_ && (others_->HasReached(key) || HasSameMessage(key));
}

bool TMailRun::IsListedNow(const std::string &address) const {
  return IsReachedElsewhere(address) || (lists_ && !MayBeWrittenTo(address, lists_->Now().get()));
}

bool TMailRun::IsAwaited(const std::string &address) const {
  return !awaited_.empty() && IsReachedElsewhere(address) && awaited_.contains(KeyOfAddress(address, people_));
}

void TMailRun::PassOver(const std::string &address) {
  LeaveOut(address, IsReachedElsewhere(address) ? TUnreached::Elsewhere : TUnreached::LeftOut);
}

/// The next person. False when nobody is left, or enough were taken.
bool TMailRun::Take(TBatch &batch) {
  for (TNextDest next; Progress().Counts.Remaining > 0 && walk_->GetNextDest(next);) {
    if (record_ && taken_++ == announced_) AnnounceNext();
    if (!sampled_.contains(LowerText(next.Address)) && Take(batch, next)) return true;
  }
  return false;
}

/// False when this person doesn't get the message now.
bool TMailRun::Take(TBatch &batch, const TNextDest &next) {
  LookAtOthers(); // may wait until the run is stopped, as the announcement before it
  Change([&](TMailProgress &progress) {
    ++progress.Counts.Processed;
    --progress.Counts.Remaining;
  });
  const bool isAwaited = IsAwaited(next.Address);
  if (!isAwaited && IsListedNow(next.Address)) {
    PassOver(next.Address);
    return false;
  }
  TLetter &letter = (isAwaited ? elsewhere_ : batch).emplace_back();
  letter.Address = next.Address;
  letter.Row = next.Row;
  letter.Fields.assign(next.Recipient.Fields.begin(), next.Recipient.Fields.end());
  letter.Recipient = {letter.Fields, next.Recipient.RowIndex};
  if (isAwaited) return false;
  if (fullDomains_.contains(EmailDomain(letter.Address))) {
    PutBehind(std::move(letter));
    batch.pop_back();
    return false;
  }
  Change([&](TMailProgress &progress) { progress.Address = letter.Address; });
  return true;
}

bool TMailRun::IsEndOfList() {
  for (TNextDest next; walk_->GetNextDest(next);)
    if (!sampled_.contains(LowerText(next.Address))) return false;
  return true;
}

/// Somebody whose provider takes no more for now.
void TMailRun::PutBehind(TLetter letter) {
  letter.Reason = fullDomains_.at(EmailDomain(letter.Address));
  letter.IsHeldBack = true;
  if (tried_) tried_->Failed(letter.Address, false); // killed, the next run would begin with them
  Change([](TMailProgress &progress) { ++progress.Counts.Later; });
  later_.push_back(std::move(letter));
  later_.back().Recipient.Fields = later_.back().Fields;
}

void TMailRun::TakeMore(TBatch &batch) {
  if (isPersonal_ || !plan_.SendingPackets) return;
  size_t most = LargestBatch;
  if (plan_.PauseCount > 0) most = std::min(most, static_cast<size_t>(std::max(1, plan_.PauseCount - sincePause_)));
  while (batch.size() < most && Take(batch)) {
  }
}

void TMailRun::Build(const TBatch &batch) {
  if (isPersonal_) {
    ShowStep(LocFormat("qsPerso", batch.front().Address));
    builder_->Substitute(&batch.front().Recipient, message_);
  } else if (message_.Pieces().empty() || (plan_.NewMessageIds && batch.size() == 1)) { // its id may name him
    builder_->Substitute(batch.size() == 1 ? &batch.front().Recipient : nullptr, message_);
  } else if (plan_.NewMessageIds) {
    builder_->ChangeMessageID(message_);
  }
}

void TMailRun::Send(TBatch &batch) {
  Build(batch);
  ShowStep(sends_ = batch.size() == 1 ? Loc("qsSend") : LocFormat("qsSends", batch.size()));
  std::vector<TDelivery> deliveries;
  for (const TLetter &letter : batch) deliveries.push_back({letter.Address});
  try {
    client_.send(deliveries, message_);
  } catch (const EFileError &error) { // the message that it is about wasn't completed
    if (IsFolderBack()) {
      TBatch rest = TakeRest(batch, deliveries);
      return Send(rest);
    }
    Judge(batch, deliveries, error.what());
    throw;
  } catch (const ERefusedInRow &error) {
    TBatch rest = TakeRest(batch, deliveries);
    bool goesOn = false;
    try {
      goesOn = HoldBackRefusing();
    } catch (const std::exception &) { // nobody has tried the rest
      Judge(rest, std::vector<TDelivery>(rest.size()), "");
      throw;
    }
    if (stopped_) return Judge(rest, std::vector<TDelivery>(rest.size()), "");
    if (goesOn) return SendToOthers(rest);
    Judge(rest, std::vector<TDelivery>(rest.size(), {.State = DeliveryState::Failed}), error.what());
    throw;
  } catch (const std::exception &error) {
    Judge(batch, deliveries, error.what());
    throw;
  }
  Judge(batch, deliveries, "");
}

/// To whom the message didn't get before it was interrupted.
TMailRun::TBatch TMailRun::TakeRest(TBatch &batch, const std::vector<TDelivery> &deliveries) {
  TBatch rest, done;
  std::vector<TDelivery> verdicts;
  for (size_t i = 0; i < batch.size(); ++i) {
    const bool isLeft = deliveries[i].State == DeliveryState::Failed;
    TBatch &letters = isLeft ? rest : done;
    letters.push_back(std::move(batch[i]));
    letters.back().Recipient.Fields = letters.back().Fields;
    if (!isLeft) verdicts.push_back(deliveries[i]);
  }
  Judge(done, verdicts, "");
  return rest;
}

/// False when it is everybody's: people of other providers are refused as well, or there are none.
bool TMailRun::HoldBackRefusing() {
  if (plan_.IsTest) return false;
  fullDomains_.insert(refusing_.begin(), refusing_.end());
  const bool saysNothing = client_.MostFailedInRow == INT_MAX; // these people have failed before, and others got it
  if (takesSamples_ || (saysNothing && hasDelivered_) || ReachesOthers(WhyNot::Refused)) return true;
  return refusing_.size() < TSPAM::FewFailed && HasOtherDomains("");
}

/// Tries a few people from all over the list, of providers that haven't done the same.
bool TMailRun::ReachesOthers(WhyNot others) {
  if (plan_.IsTest) return false;
  const int before = Progress().Counts.Delivered;
  takesSamples_ = true;
  TBatch batch;
  for (int i = 0; i < SampledPeople && !stopped_ && TakeSample(batch, others); ++i, batch.clear()) {
    if (!batch.empty()) Send(batch);
    fullDomains_.insert(refusing_.begin(), refusing_.end());
    if (Progress().Counts.Delivered > before) break;
  }
  takesSamples_ = false;
  return Progress().Counts.Delivered > before;
}

/// Somebody whose turn hasn't come. False when there is nobody.
bool TMailRun::TakeSample(TBatch &batch, WhyNot others) {
  if (Progress().Counts.Remaining <= 0) return false;
  std::set<std::string> failing;
  for (const auto &[domain, reason] : fullDomains_) failing.insert(domain);
  if (others == WhyNot::PutOff)
    for (const TLetter &letter : later_) failing.insert(EmailDomain(letter.Address));
  TRecipientWalk all(people_, plan_.Tests, false, plan_.Lists); // goes the same way as walk_
  all.TakeLast(tried_->Before());
  TNextDest next, chosen;
  std::vector<std::string_view> fields;
  unsigned count = 0;
  for (int i = 0; all.GetNextDest(next); ++i) {
    if (i < taken_ || failing.contains(EmailDomain(next.Address)) || sampled_.contains(LowerText(next.Address)))
      continue;
    if (random_() % ++count != 0) continue;
    chosen = next;
    fields.assign(next.Recipient.Fields.begin(), next.Recipient.Fields.end());
  }
  if (count == 0) return false;
  chosen.Recipient.Fields = fields;
  sampled_.insert(LowerText(chosen.Address));
  Take(batch, chosen);
  return true;
}

void TMailRun::SendToOthers(TBatch &rest) {
  TBatch others;
  for (TLetter &letter : rest) {
    if (fullDomains_.contains(EmailDomain(letter.Address))) {
      PutBehind(std::move(letter));
      continue;
    }
    others.push_back(std::move(letter));
    others.back().Recipient.Fields = others.back().Fields;
  }
  if (!others.empty()) Send(others);
}

/// Called before the line that ends a message. What it throws keeps the message back.
void TMailRun::WriteDown(const std::vector<TDelivery> &deliveries) {
  if (!record_) return;
  std::vector<std::string> addresses, keys;
  for (const TDelivery &delivery : deliveries)
    if (delivery.State == DeliveryState::Accepted) {
      addresses.push_back(delivery.Address);
      keys.push_back(KeyOfAddress(delivery.Address, people_));
    }
  if (place_->Place().empty()) throw EFileError(plan_.CampaignFolder, ENOENT);
  record_->Write(keys);
  onItsWay_ = std::move(addresses);
}

/// At once: a program that dies in the pause before the next try has sent nothing to those whom the server refused.
void TMailRun::Conclude(TSPAM::Verdict verdict) {
  if (!record_) return;
  record_->Conclude(verdict == TSPAM::Verdict::Taken      ? MessageFate::Arrived
                    : verdict == TSPAM::Verdict::NotTaken ? MessageFate::Refused
                                                          : MessageFate::Unanswered);
  if (verdict != TSPAM::Verdict::NotTaken) std::ranges::move(onItsWay_, std::back_inserter(reached_));
  onItsWay_.clear();
}

void TMailRun::AddUnreached(TUnreached::TWhy why, const TLetter &letter, std::string reason) {
  if (tried_ && why != TUnreached::Unconfirmed) tried_->Failed(letter.Address, why == TUnreached::Refused);
  unreached_.push_back(
      {why, letter.Address, Replace(reason, "\r\n", " "), Progress().Counts.Delivered, WasRefused(letter)});
}

void TMailRun::Judge(TBatch &batch, const std::vector<TDelivery> &deliveries, const std::string &error) {
  for (size_t i = 0; i < batch.size(); ++i) {
    TLetter &letter = batch[i];
    const TDelivery &delivery = deliveries[i];
    switch (delivery.State) {
    case DeliveryState::Delivered:
    case DeliveryState::Unconfirmed:
      if (!std::exchange(hasDelivered_, true)) AddHistory(LocFormat("qsFirstEmailResult", letter.Address));
      ++sincePause_;
      putOff_.erase(EmailDomain(letter.Address));
      refusing_.clear();
      if (tried_) tried_->Reached(letter.Address);
      Change([](TMailProgress &progress) { ++progress.Counts.Delivered; });
      Log(letter, delivery.State == DeliveryState::Delivered ? "OK" : Loc("qsSmtpUnconfirmed"));
      if (delivery.State == DeliveryState::Unconfirmed)
        AddUnreached(TUnreached::Unconfirmed, letter, Loc("qsSmtpUnconfirmed"));
      break;
    case DeliveryState::LeftOut: PassOver(letter.Address); break;
    case DeliveryState::Waiting: // stopped before it was sent
      if (letter.Reason.empty()) {
        Change([](TMailProgress &progress) {
          --progress.Counts.Processed;
          ++progress.Counts.Remaining;
        });
        break;
      }
      [[fallthrough]]; // it was put off before
    case DeliveryState::Later:
      Change([](TMailProgress &progress) { ++progress.Counts.Later; });
      if (delivery.State == DeliveryState::Later) letter.Reason = delivery.Reply;
      Log(letter, Loc("qsSmtpLater") + " " + letter.Reason);
      if (tried_) tried_->Failed(letter.Address, false);
      later_.push_back(std::move(letter));
      later_.back().Recipient.Fields = later_.back().Fields;
      SeeWhetherDomainIsFull(later_.back());
      break;
    default:
      const std::string reason = delivery.State == DeliveryState::Failed ? error : delivery.Reply;
      Change([](TMailProgress &progress) { ++progress.Counts.Errors; });
      Log(letter, delivery.State == DeliveryState::Failed ? error : Loc("qsBadAddress") + " " + reason);
      AddUnreached(TUnreached::Refused, letter, reason);
      letter.Reason = reason;
      if (plan_.IsTest || delivery.State == DeliveryState::Failed) break;
      const TServerAnswer answer(reason, AnswerTo::Message);
      if (!answer.IsAboutOne()) refusing_[EmailDomain(letter.Address)] = reason;
      if (answer.IsAboutAll()) SeeWhetherDomainIsFull(letter);
    }
  }
}

/// A provider may take no more from here for now, and the others' people needn't wait for that.
void TMailRun::SeeWhetherDomainIsFull(const TLetter &letter) {
  if (TServerAnswer(letter.Reason, AnswerTo::Recipient).IsAboutOne()) return;
  const std::string domain = EmailDomain(letter.Address);
  if (++putOff_[domain] == FewOfDomain && HasOtherDomains(domain)) fullDomains_[domain] = letter.Reason;
}

/// Than this one and those whose people wait.
bool TMailRun::HasOtherDomains(const std::string &domain) {
  TRecipientWalk all(people_, plan_.Tests, plan_.IsTest, plan_.Lists);
  for (TNextDest next; all.GetNextDest(next);)
    if (const std::string other = EmailDomain(next.Address); other != domain && !fullDomains_.contains(other))
      return true;
  return false;
}

/// Somebody whose mailbox is full, greylisting, or "quota exceeded" for everybody: only another try tells.
void TMailRun::SeeWhetherAllArePutOff() {
  if (isChoosy_ || client_.PutOffInRow < plan_.MostPutOff || ReachesOthers(WhyNot::PutOff)) return;
  isChoosy_ = TakeLaterAgain();
  if (!isChoosy_ && !stopped_ && !later_.empty()) throw WhyAllArePutOff();
}

ESpamError TMailRun::WhyAllArePutOff() const {
  const TServerAnswer answer(later_.back().Reason, AnswerTo::Recipient);
  return ESpamError(answer.Text(plan_.Smtp.Authentification), answer.Place(plan_.Smtp.Authentification));
}

/// Two sends have met, and the other one gives way. Whom its server has refused by now gets the message from here.
void TMailRun::SendToRefusedElsewhere() {
  for (TBatch batch; !elsewhere_.empty() && !stopped_; batch.clear()) {
    TLetter &letter = batch.emplace_back(std::move(elsewhere_.front()));
    elsewhere_.pop_front();
    letter.Recipient.Fields = letter.Fields;
    LookAtOthers();
    if (IsListedNow(letter.Address)) PassOver(letter.Address);
    else Send(batch);
  }
}

void TMailRun::SendLater() {
  for (int round = 0; round < plan_.LaterRounds && !later_.empty() && !stopped_; ++round) TakeLaterAgain();
  if (hasDelivered_ || stopped_) return;
  const std::optional<ESpamError> refusal = client_.WhyNobody();
  const bool isPutOff = !later_.empty() && TServerAnswer(later_.back().Reason, AnswerTo::Recipient).IsLater();
  if (refusal && !isPutOff) throw *refusal; // by providers whose people wait
  if (!later_.empty()) throw WhyAllArePutOff();
}

/// Once, after a pause. It ends early when everybody is put off again. False when nobody was reached.
bool TMailRun::TakeLaterAgain() {
  client_.MostFailedInRow = INT_MAX; // among these it says nothing of the server
  AddHistory(LocFormat("qsSendLaterPause", later_.size()));
  AddHistory(Loc("qsSmtpSaid") + " " + later_.back().Reason);
  client_.CloseSession();
  if (!Rest(plan_.LaterPause)) return false;
  client_.PutOffInRow = 0;
  putOff_.clear();
  fullDomains_.clear();
  const int before = Progress().Counts.Delivered;
  for (size_t left = later_.size(); left > 0 && !stopped_ && client_.PutOffInRow < plan_.MostPutOff;) {
    TBatch batch;
    const size_t most = isPersonal_ || !plan_.SendingPackets ? 1 : LargestBatch;
    for (; left > 0 && batch.size() < most; --left) TakeLater(batch);
    if (batch.empty()) continue;
    Send(batch);
    RestIfDue();
  }
  client_.MostFailedInRow = TSPAM::FewFailed;
  return Progress().Counts.Delivered > before;
}

/// Who is put off again comes behind the others.
void TMailRun::TakeLater(TBatch &batch) {
  const bool waits = fullDomains_.contains(EmailDomain(later_.front().Address));
  TLetter &letter = (waits ? later_ : batch).emplace_back(std::move(later_.front()));
  later_.pop_front();
  letter.Recipient.Fields = letter.Fields;
  if (waits) return;
  letter.IsHeldBack = false;
  Change([](TMailProgress &progress) { --progress.Counts.Later; });
  LookAtOthers();
  if (IsListedNow(letter.Address)) {
    PassOver(letter.Address);
    return batch.pop_back();
  }
  Change([&](TMailProgress &progress) { progress.Address = letter.Address; });
}

void TMailRun::Log(const TLetter &letter, std::string_view result) {
  if (plan_.WriteJournal)
    journal_.Write(place_ ? place_->Place() : plan_.CampaignFolder, letter.Address,
                   subject_->text.Render(&letter.Recipient), result);
}

void TMailRun::RestIfDue() {
  if (Progress().Counts.Remaining <= 0 && later_.empty()) return;
  bool isAsked = false;
  {
    const std::lock_guard lock(mutex_);
    isAsked = pauseAsked_;
  }
  const bool isDue = plan_.PauseCount > 0 && sincePause_ >= plan_.PauseCount && Progress().Counts.Remaining > 0;
  if (!isAsked && !isDue) return;
  sincePause_ = isDue ? 0 : sincePause_;
  client_.CloseSession();
  Rest(isAsked ? std::nullopt : std::optional(plan_.PauseLength));
}

bool TMailRun::Rest(std::optional<std::chrono::seconds> length) {
  const auto end = length ? TimeSinceStart() + *length : std::chrono::nanoseconds::max();
  {
    std::unique_lock lock(mutex_);
    progress_.IsPaused = true;
    progress_.Action = length ? "" : Loc("qsSessionPaused");
    for (auto now = TimeSinceStart(); progress_.IsPaused && !stopped_ && now < end; now = TimeSinceStart()) {
      const auto left = std::chrono::ceil<std::chrono::seconds>(end - now);
      progress_.ResumeTime = length ? IncSecond(TDateTime::Now(), left.count()) : TDateTime();
      changed_.wait_for(lock, std::min<std::chrono::nanoseconds>(std::chrono::seconds(1), end - now));
      lock.unlock();
      KeepPlace();
      lock.lock();
    }
    progress_.IsPaused = false;
    if (!length) pauseAsked_ = false; // asked for during a pause of the program: the person's comes after it
    progress_.ResumeTime = {};
  }
  if (others_ && !stopped_) GiveWay(); // somebody may have begun when he couldn't see that this send goes on
  if (lists_ && !stopped_) lists_->ReadAgain();
  return !stopped_;
}
