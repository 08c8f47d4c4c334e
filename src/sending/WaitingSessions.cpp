/*
 * Keeps sessions that wait on the platform in step with the campaign. After each save,
 * LookAtPeople marks in the background who has left the list, and LookAtCampaign asks about
 * sessions whose message or people no longer fit. MaySend puts similar questions before another
 * send. A withdrawal goes through the routing sessions, and only the verdict Refused confirms it;
 * then PlanAnew hands on the time and the message's digest for a new plan. Questions already put
 * are kept in answered_, so that the next save doesn't repeat them.
 */
#include "sending/WaitingSessions.h"
#include "base/Errors.h"
#include "campaign/ReachedPeople.h"
#include "routing/OpenSessions.h"
#include "routing/SessionPeople.h"
#include "sending/DoubtfulPeople.h"
#include "sending/PlannedSend.h"
#include "sending/RecipientWalk.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <QScopedValueRollback>
#include <unordered_set>

TWaitingSessions::TWaitingSessions(TSession &session, TRoutingSessions &routing, TRowlistSource &lists)
    : session_(session), routing_(routing), lists_(lists) {
  connect(&routing, &TRoutingSessions::Lost, this, &TWaitingSessions::Lost);
  connect(&session.Campaign, &TCampaign::DirtyChanged, this, [this](bool isDirty) {
    if (isDirty) return;
    LookAtPeople(); // it was saved
    LookAtCampaign();
  });
}

// With `people` the question is whether to write to them again, and a yes frees them. Without, the
// whole plan is lost: if its time has passed the person is merely told, otherwise a new plan for
// the same time is offered.
void TWaitingSessions::Lost(TDateTime planned, const std::vector<std::string> &people) {
  if (!people.empty()) {
    if (AskWhetherToRepeat(session_.Ask, session_.Campaign.Name(), people)) routing_.FreeLost(people);
    return;
  }
  const std::string text = LocFormat("qsWaitingSessionLost", DateAndTimeInWords(planned));
  // Taken before the question opens, so PlanAnew carries the digest of the message as it stood
  // then.
  const std::string message = DigestOfPlan(session_);
  if (planned <= TDateTime::Now()) return session_.Ask.Tell(text, Picture::Stopped);
  if (AskAct(session_.Ask, {.text = text + "||" + Loc("qsWaitingSessionLostQuestion"),
                            .caption = Loc("qsDialogCaptionAttention"),
                            .acts = {"qsWaitingSessionLostYes"},
                            .leave = "qsWaitingSessionLostNo"}))
    emit PlanAnew(planned, message);
}

/// Once a session has begun, nobody leaves it with a whole list: another one comes for the next message.
void FindGone(const TListNow &now) {
  const int column = now.List.GetFieldByContent(ContentKind::Email);
  std::unordered_set<std::string> present;
  for (const TRow row : now.List.Rows())
    if (column >= 0) present.insert(KeyOfAddress(row.GetField(column), now.List));
  const TOpenSessions sessions(now.Blacklists);
  for (const TOpenSession &session : sessions.Items()) {
    // Skips sessions that began no later than the present list of people, and those whose people
    // aren't kept in this folder.
    if (session.Start <= now.PeopleSince || !TSessionPeople(now.Folder, session.Id).Exist()) continue;
    std::vector<std::string> gone = sessions.AddressesOf(session.Id);
    std::erase_if(gone, [&](const std::string &address) { return present.contains(KeyOfAddress(address, now.List)); });
    // Set as a whole each time, even when empty, so that somebody who has come back to the list is
    // no longer among the gone.
    sessions.SetGone(session.Id, gone);
  }
}

void TWaitingSessions::LookAtPeople() {
  const TCampaign &campaign = session_.Campaign;
  if (session_.Flags.GetAppFlag(AppFlag::Sending) || !TSessionPeople::AreAny(campaign.Folder)) return;
  // The job works on its own copy of this, while the member stays for EndAtOnce until the job
  // ends. The division brings PeopleSince to the unit of a session's start, with which FindGone
  // compares it.
  saved_ = {campaign.Folder, session_.Folders.Blacklists, campaign.Recipients,
            converttoint(campaign.Preferences.PeopleSince) / 1000};
  comparing_ = session_.Jobs.Start<bool>([saved = saved_](TJob &, bool &) { FindGone(saved); },
                                         {.OnEnd = [this](bool &) { saved_ = {}; }});
}

// Does the comparison here and now if the job hasn't finished. Starting over is harmless, because
// FindGone sets the result of each session anew.
void TWaitingSessions::EndAtOnce() {
  if (!comparing_.Running()) return;
  comparing_.Drop();
  try {
    FindGone(saved_);
  } catch (const ETovarelle &) { // a disk that isn't there just now
  }
}

/// It may have been cancelled on the platform's page, or have left.
bool TWaitingSessions::StillWaits(const TDelayedRoutingID &waiting, RoutingVerdict *answer) {
  const auto platform = routing_.Platform();
  // Nobody can be asked, so the session counts as waiting, and `answer` keeps what the caller put
  // there.
  if (!platform) return true;
  RoutingVerdict verdict = RoutingVerdict::NoAnswer;
  session_.Ask.RunWithProgress(Loc("qsWaitingSessionAsked"), true, [&](TProgress &progress) {
    // Leaving out an empty list changes nobody; the call is made for its verdict.
    verdict = platform->LeaveOut(waiting.Id, {}, progress.Stop());
  });
  if (answer) *answer = verdict;
  // No answer counts as waiting too: taking a session for gone when it isn't could write to its
  // people twice.
  if (verdict == RoutingVerdict::Confirmed || verdict == RoutingVerdict::Held || verdict == RoutingVerdict::NoAnswer)
    return true;
  // The id is copied, as `waiting` may be gone by the time this runs. Refused settles the matter,
  // so the session is dropped; after other verdicts the platform is asked about its state.
  QTimer::singleShot(0, this, [this, id = waiting.Id, verdict] { // once the save has ended
    verdict == RoutingVerdict::Refused ? routing_.Withdrawn(id) : routing_.Ask();
  });
  return false;
}

void TWaitingSessions::LookAtCampaign() {
  const auto isBusy = [this](AppFlag flag) { return session_.Flags.GetAppFlag(flag); };
  // The questions below let events through, and a save during them would lead here again;
  // isAsking_ stops that.
  if (isAsking_ || isBusy(AppFlag::Sending) || isBusy(AppFlag::Loading) || routing_.Waiting().empty()) return;
  const QScopedValueRollback asking(isAsking_, true);
  const std::string message = DigestOfPlan(session_);
  // A copy, since the waiting sessions may change while a question stands open.
  const std::vector<TDelayedRoutingID> sessions = routing_.Waiting();
  const std::vector<std::string> unreached = FindMissing();
  for (const TDelayedRoutingID &waiting : sessions) {
    if (waiting.Message.empty() || waiting.SendDate <= TDateTime::Now()) continue;
    // True only the first time for this session and this digest or address. After a no, later
    // saves of the same message stay silent, while a further change gives another digest and asks
    // again.
    const auto isNew = [&](const std::string &what) { return answered_.insert(waiting.Id + " " + what).second; };
    const bool isOther = waiting.Message != message && isNew(message);
    std::vector<std::string> missing;
    std::ranges::copy_if(unreached, std::back_inserter(missing), isNew);
    // StillWaits comes last, because it asks the platform and shows progress.
    if ((!isOther && missing.empty()) || !StillWaits(waiting)) continue;
    if (MayWithdraw(waiting, missing)) Withdraw(waiting, {waiting.SendDate, message});
  }
}

std::unordered_set<std::string> TWaitingSessions::PeopleOf(const std::string &id) const {
  std::unordered_set<std::string> people;
  // Without a proper routing id nobody is known, and callers take the empty set for that.
  if (!IsRoutingId(id)) return people;
  for (const std::string &address : routing_.PeopleOf(id)) people.insert(LowerText(address));
  return people;
}

/// How many of its people a send would write to: another list came, say, or everybody was included again.
int TWaitingSessions::CountTwice(const std::string &id) const {
  const TCampaign &campaign = session_.Campaign;
  const std::unordered_set<std::string> people = PeopleOf(id);
  if (people.empty()) return 0;
  const TTestAddresses tests(campaign.Preferences.TestEmails);
  // Walks the list as a send would, so that only people who would really get the message are
  // counted.
  TRecipientWalk walk(campaign.Recipients, tests, false, nullptr);
  int count = 0;
  for (TNextDest next; walk.GetNextDest(next);) count += people.contains(LowerText(next.Address));
  return count;
}

/// Who would get the message now, and stands in no session. When a send ended before its list did, the others are for the
/// next one.
std::vector<std::string> TWaitingSessions::FindMissing() const {
  const TCampaign &campaign = session_.Campaign;
  if (campaign.Record && !campaign.Record->HasSendEnded()) return {};
  const TTestAddresses tests(campaign.Preferences.TestEmails);
  TRecipientWalk walk(campaign.Recipients, tests, false, nullptr);
  std::vector<std::string> missing;
  for (TNextDest next; walk.GetNextDest(next);) missing.push_back(next.Address);
  if (missing.empty()) return missing; // as after most saves
  std::unordered_set<std::string> people;
  for (const TDelayedRoutingID &waiting : routing_.Waiting()) {
    people.merge(PeopleOf(waiting.Id));
    if (!IsRoutingId(waiting.Id)) continue;
    // Whom the platform leaves out isn't new: his database, say, doesn't name him any more.
    for (const std::string &address : TOpenSessions(session_.Folders.Blacklists).AddressesOf(waiting.Id))
      people.insert(LowerText(address));
  }
  // If nobody is known from any session, everybody would seem missing, so nothing is claimed.
  if (people.empty()) return {};
  std::erase_if(missing, [&](const std::string &address) { return people.contains(LowerText(address)); });
  if (missing.empty()) return missing;
  // The lists are created only when somebody is left to check against them. Who may not be written
  // to isn't missing.
  const TRowlistsAnswer lists = lists_.CreateRowlists(false);
  std::erase_if(missing, [&](const std::string &address) { return !MayBeWrittenTo(address, lists.Lists.get()); });
  return missing;
}

// Asks in turn about a plan made elsewhere, about waiting sessions that share people with this
// send, and about sessions already under way. The first refusal ends the send.
bool TWaitingSessions::MaySend(TDateTime scheduled) {
  if (const std::string plan = TextOfOthersPlan(session_.Campaign.RecordPlaces()); !plan.empty()) {
    const TActQuestion question{.text = plan + "||" + Loc("qsPlannedElsewhereToo"),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsSendAnyway"},
                                .leave = "qsDontSend",
                                .enterLeaves = true};
    if (!AskAct(session_.Ask, question)) return false;
  }
  const std::string message = DigestOfPlan(session_);
  const std::vector<TDelayedRoutingID> sessions = routing_.Waiting();
  for (const TDelayedRoutingID &waiting : sessions) {
    const int count = IsRoutingId(waiting.Id) ? CountTwice(waiting.Id) : 0;
    if (count == 0 || !StillWaits(waiting)) continue;
    TActQuestion question{.text = LocFormat("qsWaitingSessionToo", DateAndTimeInWords(waiting.SendDate), count),
                          .caption = Loc("qsDialogCaptionAttention"),
                          .acts = {"qsWaitingSessionTooWithdraw"},
                          .leave = "qsDontSend"};
    // Sending both is offered only when the messages differ; the same one isn't to reach the same
    // people twice.
    if (waiting.Message != message) question.acts.push_back("qsWaitingSessionTooBoth");
    const TAct act = AskAct(session_.Ask, question);
    if (act == "qsWaitingSessionTooBoth") continue;
    if (act) Withdraw(waiting, {scheduled, message});
    // Also after a withdrawal: this send stops here, and PlanAnew takes it up with the scheduled
    // time once the platform has confirmed.
    return false;
  }
  return MaySendMeanwhile();
}

/// Once everybody is included again the platform may still be trying some with the earlier message.
bool TWaitingSessions::MaySendMeanwhile() {
  const auto platform = routing_.Platform();
  const TOpenSessions open(session_.Folders.Blacklists);
  const std::vector<TDelayedRoutingID> planned = routing_.Waiting();
  for (const std::string &id : ParseTokens(session_.Campaign.Preferences.Routing.Ids, ";")) {
    // Sessions still waiting were dealt with in MaySend, so only those that are open but no longer
    // planned are looked at.
    const bool isPlanned = std::ranges::find(planned, id, &TDelayedRoutingID::Id) != planned.end();
    if (!platform || isPlanned || !IsRoutingId(id) || !open.Has(id)) continue;
    const int count = CountTwice(id);
    if (count == 0) continue;
    RoutingVerdict verdict = RoutingVerdict::NoAnswer;
    session_.Ask.RunWithProgress(Loc("qsWaitingSessionAsked"), true,
                                 [&](TProgress &progress) { verdict = platform->LeaveOut(id, {}, progress.Stop()); });
    // With these verdicts there is no question. All others, no answer included, lead to one.
    if (verdict == RoutingVerdict::Over || verdict == RoutingVerdict::Refused || verdict == RoutingVerdict::InDoubt ||
        verdict == RoutingVerdict::NotFound)
      continue;
    if (!AskAct(session_.Ask, {.text = LocFormat("qsSendingSessionToo", count),
                               .caption = Loc("qsDialogCaptionAttention"),
                               .acts = {"qsWaitingSessionTooBoth"},
                               .leave = "qsDontSend",
                               .enterLeaves = true}))
      return false;
  }
  return true;
}

/// `missing`: who gets nothing from it.
bool TWaitingSessions::MayWithdraw(const TDelayedRoutingID &waiting, const std::vector<std::string> &missing) const {
  const std::string time = DateAndTimeInWords(waiting.SendDate);
  TActQuestion question{.text = LocFormat("qsWaitingSessionChanged", time),
                        .caption = Loc("qsDialogCaptionAttention"),
                        .acts = {"qsWaitingSessionChangedYes"},
                        .leave = "qsWaitingSessionChangedNo"};
  // Missing people outweigh a changed message: if both hold, only this question is put.
  if (!missing.empty()) {
    question.text = LocFormat("qsWaitingSessionWithout", time, static_cast<int>(missing.size()), NamesOf(missing));
    question.leave = "qsWaitingSessionWithoutNo";
  }
  return AskAct(session_.Ask, question).has_value();
}

/// The program may end right after this save: then its next start asks for the new plan.
void TWaitingSessions::Withdraw(const TDelayedRoutingID &waiting, const TNext &next) {
  const TCampaign &campaign = session_.Campaign;
  // The plan may no longer be what the person was asked about, so nothing is withdrawn. Clearing
  // answered_ lets the questions come again, and the platform is asked afresh to tell him how
  // things stand.
  if (campaign.Seen.AreTouched(campaign.Folder)) { // somebody wrote there while the question stood open
    answered_.clear();
    RoutingVerdict verdict = RoutingVerdict::NoAnswer; // he may have canceled it
    const bool waits = StillWaits(waiting, &verdict);
    return session_.Ask.Tell(
        waits ? LocFormat("qsWaitingSessionOther", DateAndTimeInWords(waiting.SendDate))
              : Loc(verdict == RoutingVerdict::Refused ? "qsNoLongerPlanned" : "qsWaitingSessionStays"),
        Picture::Stopped);
  }
  // Stored before the request goes out, so that an end of the program in between doesn't lose the
  // plan.
  RememberPlannedSend(session_.Settings, {campaign.Folder, waiting.SendDate, campaign.Preferences.CampaignId});
  // `waiting` and `next` are captured by value, because the answer may come after the caller's
  // variables are gone.
  routing_.Withdraw(waiting.Id, [=, this](RoutingVerdict verdict) {
    QTimer::singleShot(0, this, [=, this] { Withdrawn(waiting, next, verdict); }); // once the save has ended
  });
}

void TWaitingSessions::Withdrawn(const TDelayedRoutingID &waiting, const TNext &next, RoutingVerdict verdict) {
  if (verdict == RoutingVerdict::NoAnswer) { // it may be withdrawn all the same: the next start asks for the new plan
    // A retry goes through Withdraw again, with its look at the folder. With "later" the
    // remembered plan stays.
    if (AskAct(session_.Ask, {.text = Loc("qsWithdrawUnknown"),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsRetry"},
                              .leave = "qsLater"}))
      Withdraw(waiting, next);
    return;
  }
  // Any other verdict means that the session stays, so the plan remembered in Withdraw is
  // forgotten again.
  if (verdict != RoutingVerdict::Refused) {
    const TCampaign &campaign = session_.Campaign;
    ForgetPlannedSend(session_.Settings, {campaign.Folder, {}, campaign.Preferences.CampaignId});
    return session_.Ask.Tell(Loc("qsWaitingSessionStays"), Picture::Stopped);
  }
  // The old session leaves the waiting ones before the new plan is announced, so that the two
  // don't meet there.
  routing_.Withdrawn(waiting.Id);
  emit PlanAnew(next.Time, next.Message);
}
