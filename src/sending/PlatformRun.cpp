/*
 * Prepares one message for all recipients in a work folder of the campaign and leaves the delivery
 * to a derived class. Work leads through it: it cleans up, takes its turn, and calls Prepare,
 * whose WriteRecipients picks the people; then comes HandOver, and last the counts, the journal
 * and the cleaning. WriteDown, Conclude and TakeBack are for the derived class. They share
 * areWrittenDown_, by which Work decides who counts as reached and whether a failure counts as
 * errors.
 */
#include "sending/PlatformRun.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/OpenFolder.h"
#include "campaign/ReachedPeople.h"
#include "campaign/RecordFile.h"
#include "message/HeaderInfos.h"
#include "message/MsgBuilder.h"
#include "routing/SessionPeople.h"
#include "sending/DoubtfulPeople.h"
#include "sending/ListsOfRun.h"
#include "sending/RecipientWalk.h"
#include "sending/smtp/TimeSinceStart.h"
#include "shared/DebugStore.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Machine.h"
#include "shared/MessageProofs.h"
#include <span>

TPlatformRun::TPlatformRun(TMailPlan plan, SendMode engine)
    : plan_([&] {
        // plan_ is const, so the engine and its headers have to be settled here, before the plan
        // is moved in.
        plan.Message.Mode = engine;
        DropHeadersOf(engine, plan.Message.HeaderLines);
        return std::move(plan);
      }()) {
  // Read from plan_, since the parameter has been moved from by now.
  progress_.Counts.Maximum = progress_.Counts.Remaining = plan_.Maximum;
}

TPlatformRun::~TPlatformRun() = default;

// Tells others at most once in each OthersInterval, however often it is called, and nothing more
// once the people are written down.
void TPlatformRun::KeepPlace() {
  if (!record_ || areWrittenDown_ || TimeSinceStart() < told_ + plan_.OthersInterval) return;
  told_ = TimeSinceStart();
  record_->Tell(TSendRecord::Turn::Taken);
}

void TPlatformRun::ShowPercent(int percent) {
  KeepPlace();
  Change([&](TMailProgress &progress) { progress.Percent = percent; });
}

std::string TPlatformRun::Work() {
  std::string status;
  const TOpenFolder place(plan_.CampaignFolder);
  try {
    // Has to come before ForcePath and the new work folder, which lies below the folder of such
    // leftovers.
    DeleteSessionWork(plan_.CampaignFolder);
    const std::string parent = SessionWorkFolder(plan_.CampaignFolder);
    ForcePath(parent);
    work_ = std::make_unique<TWorkFolder>(parent);
    if (!plan_.IsTest) TakeTurn(plan_);
    const std::string file = Prepare();
    // Asked only after Prepare, whose walk has told LeaveOut whom it skipped. With a Maximum of 0
    // nobody was to get it, so the empty result isn't put down to others.
    const bool isSent = !plan_.IsTest && plan_.Maximum > 0 && AreAllReachedElsewhere();
    if (addresses_.empty())
      status = isSent ? TextOfSentMeanwhile(plan_.Recipients, *others_) : Loc("qsSendCanceledNoDest");
    else if (!stopped_) status = HandOver(file);
    // The status is empty when the person stopped during Prepare, so that HandOver was skipped, or
    // when HandOver itself returned nothing. Both go past the counts and the journal.
    if (status.empty()) throw EAbort(); // stopped in time
    // The message is handed over as a whole, so the count is all or nothing: with 500 addresses,
    // "OK" makes 500 delivered.
    const int count = static_cast<int>(addresses_.size());
    Change([&](TMailProgress &progress) {
      if (status == "OK") progress.Counts.Delivered = count;
      else if (!areWrittenDown_) progress.Counts.Errors = count; // else nobody knows yet
    });
    if (count > 0 && plan_.WriteJournal)
      journal_.Write(place.Place(), addresses_.front() + " ... " + addresses_.back(), SubjectOf(plan_.Message), status);
  } catch (const EAbort &) {
    stopped_ = true;
    Change([](TMailProgress &progress) { progress.Counts.Processed = 0; });
  } catch (const std::exception &error) {
    status = error.what();
  }
  // Outside the try block, so that people who were written down stay reached even when HandOver
  // has thrown afterwards.
  if (areWrittenDown_) reached_ = addresses_;
  if (areWrittenDown_ && isWholeList_) record_->ReachEndOfList();
  record_.reset();
  // record_ is gone by now, so the KeepPlace in here does nothing.
  ShowPercent(-1);
  try {
    work_.reset();
    DeleteSessionWork(plan_.CampaignFolder);
  } catch (const std::exception &) {
    // The next campaign that is opened tries again.
  }
  return status.empty() ? "OK" : status;
}

std::string TPlatformRun::Prepare() {
  const std::string recipients = WorkFile("Recipients.txt"), message = WorkFile("PowerMTA.eml");
  const bool isRouting = plan_.Message.Mode == SendMode::Routing, hasHtml = plan_.Message.HasHtml;
  TMessageSnapshot letter = plan_.Message;
  std::vector<std::string> headers;
  if (!letter.CompanyKey.empty()) { // the platform makes the Message-IDs, which prove nothing when mails come back
    // Takes what stands between the first character and the '@': "<abc@host>" gives "abc".
    const std::string id = GetFullMessageID("letter", 10), tag(TDataLines::LetterProof);
    letter.LetterId = id.substr(1, id.find('@') - 1);
    headers.push_back("X-Letter: <" + letter.LetterId + (isRouting ? "[" + tag + "]" : "{" + tag + "}") + "@letter>");
  }
  TMsgBuilder builder(std::move(letter), {.Html = hasHtml, .ExtraHeaders = headers, .RecipientsFile = recipients});
  // The builder was only given the name of this file. It must be complete before SaveToFile makes
  // the message.
  WriteRecipients({builder.Campaign(), builder.Usage(), isRouting ? '\t' : plan_.Recipients.GetSplit()}, recipients);
  if (plan_.DebugRecord && plan_.DebugRecord->IsOpen())
    plan_.DebugRecord->AddStream("streamrecipients.txt", ReadFile(recipients));
  if (!stopped_) builder.SaveToFile(message);
  return message;
}

void TPlatformRun::WriteRecipients(const TDataLines &lines, const std::string &file) {
  TSafeFile target(file);
  target.Write(lines.GetFirstLine() + "\r\n");
  const TDataList people = plan_.IsTest ? plan_.Recipients : PeopleLeft(plan_, *others_);
  const std::shared_ptr<const TRowlists> lists = !plan_.IsTest && plan_.ReadLists ? plan_.ReadLists() : nullptr;
  TRecipientWalk walk(people, plan_.Tests, plan_.IsTest, plan_.Lists);
  if (!plan_.IsTest) walk.TakeLast(TTriedPeople(plan_.CampaignFolder).Before());
  std::string line;
  constexpr size_t Told = 100; // addresses between two looks at the page
  // The limit counts addresses that were written, not rows: whoever is left out below makes room
  // for the next one.
  for (TNextDest next; !stopped_ && static_cast<int>(addresses_.size()) < plan_.Maximum && walk.GetNextDest(next);) {
    if (lists && !MayBeWrittenTo(next.Address, lists.get())) {
      LeaveOut(next.Address);
      continue;
    }
    if (HasSameMessage(KeyOfAddress(next.Address, people))) {
      LeaveOut(next.Address, TUnreached::Elsewhere);
      continue;
    }
    lines.Getline(next.Recipient, line);
    target.Write(line += "\r\n");
    addresses_.push_back(next.Address);
    // Each of the first 100 addresses is shown, after that only the 200th, the 300th and so on.
    if (addresses_.size() > Told && addresses_.size() % Told != 0) continue;
    Change([&](TMailProgress &progress) { progress.Address = next.Address; });
    KeepPlace();
  }
  target.Commit();
  // False when the walk ended at Maximum with people still to come: Work then doesn't note the end
  // of the list.
  isWholeList_ = !stopped_ && !HasMore(walk);
  const int count = static_cast<int>(addresses_.size());
  Change([&](TMailProgress &progress) {
    progress.Counts.Processed = count;
    progress.Counts.Remaining = std::max(plan_.Maximum - count, 0);
    if (!addresses_.empty()) progress.Address = addresses_.back();
  });
}

void TPlatformRun::WriteDown(TDateTime leavesAt, MessageFate fate) {
  if (plan_.IsTest || areWrittenDown_) return;
  std::vector<std::string> keys;
  for (const std::string &address : addresses_) keys.push_back(KeyOfAddress(address, plan_.Recipients));
  std::optional<int32_t> minute;
  // Whole minutes in UTC: 119,999 milliseconds give 1.
  if (leavesAt) minute = static_cast<int32_t>(LocalToUTC(leavesAt).Milliseconds() / 60'000);
  record_->Write(keys, fate, minute);
  // Set only after Write has returned: if that throws, the people don't count as reached.
  areWrittenDown_ = true;
}

const std::string &TPlatformRun::SendId() const { return record_->Id(); }

void TPlatformRun::Conclude(MessageFate fate) {
  // Without an earlier WriteDown, as in a test, record_ isn't touched.
  if (areWrittenDown_) record_->Conclude(fate);
}

bool TPlatformRun::TakeBack() {
  // True when there was nothing to take back. The flag is cleared whether or not Conclude
  // succeeds, so Work reports nobody as reached and may count errors.
  if (!std::exchange(areWrittenDown_, false)) return true;
  return record_->Conclude(MessageFate::Refused);
}
