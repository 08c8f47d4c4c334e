/*
 * Asks the routing platform's servers about a campaign's sessions and carries their answers into
 * the list on display, the recipients, the send count, the history and the records on disk. Ask
 * opens a round, Answered takes one server's answer, and EndRound closes it and sets the timer for
 * the next. Each session told goes through Take to Follow, which frees people who won't get it,
 * and at its end to Finish, after which its record answers for it. What can't be done while a send
 * runs or the list is in use is left undone, so that a later answer brings it up again.
 */
#include "routing/RoutingSessions.h"
#include "base/Errors.h"
#include "campaign/FirstSending.h"
#include "campaign/FolderState.h"
#include "campaign/RecordFile.h"
#include "campaign/SaveSending.h"
#include "online/ProxyAuthenticate.h"
#include "online/ServiceMemory.h"
#include "routing/HttpRoutingPlatform.h"
#include "routing/NotedSessions.h"
#include "routing/OpenSessions.h"
#include "routing/RoutingServer.h"
#include "routing/SessionPeople.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <array>
#include <cstdlib>
#include <unordered_map>
#include <unordered_set>

namespace {

constexpr int refreshInterval = 60'000, soonInterval = 5000, soon = 50, second = 1000; // milliseconds
constexpr const char *dateFormat = "dd/mm/yyyy hh:nn";
constexpr size_t mostIds = 10;                                // in one question
// An interrupted session may have reached some people, so they aren't freed on its account. Lost
// is set by Lose for a session that vanished before its time to leave.
constexpr int cancelledByUser = 5, interrupted = 8, lost = 9; // among the reasons

// "1-1766654444" gives 1766654444. Without a dash, npos + 1 wraps to 0 and the whole id is
// converted.
int64_t NumberOf(std::string_view id) { return converttoint(id.substr(std::min(id.find('-') + 1, id.size()))); }

std::string Joined(const std::vector<std::string> &ids, char separator) {
  std::string text;
  for (const std::string &id : ids) text += (text.empty() ? "" : std::string(1, separator)) + id;
  return text;
}

bool Contains(const std::vector<std::string> &ids, std::string_view id) {
  return std::any_of(ids.begin(), ids.end(), [&](const std::string &known) { return EqualNoCase(known, id); });
}

/// By this computer's clock. A platform that doesn't tell UTC has written its own.
std::string DateIn(const TIni &answer, const std::string &id) {
  const TDateTime utc = DecodeDateISO8601(answer.ReadString(id, "utc"), true);
  return utc ? FormatDateTime(dateFormat, UTCToLocal(utc)) : answer.ReadString(id, "date");
}

/// The platform's clock may have been put right while its machine was off, and nobody there knows by how much.
void ShowRealTime(TRoutingSession &session, int secondsLeft) {
  constexpr int64_t least = 120'000; // milliseconds; the answer took its time
  const TDateTime leaves = UTCToLocal(IncSecond(UTCTimeNow(), secondsLeft));
  // With 3600 seconds left at 09:00 the session leaves at 10:00: a planned 10:01 stays on display,
  // a planned 10:05 is replaced. Only the item on display changes, not the delayed record.
  if (std::abs(leaves.Milliseconds() - session.SendDate.Milliseconds()) < least) return;
  session.SendDate = leaves;
  session.Date = FormatDateTime(dateFormat, leaves);
}

bool IsScheduled(const std::vector<TDelayedRoutingID> &sessions) {
  return std::ranges::any_of(sessions,
                             [now = TDateTime::Now()](const auto &session) { return session.SendDate > now; });
}

} // namespace

bool TRoutingSession::IsInterrupted() const {
  return (State == RoutingState::Stopped || State == RoutingState::Moderated) && Reason == interrupted;
}

bool TRoutingSession::IsCutShort() const { return State == RoutingState::Sending && Reason == cancelledByUser; }

// Server already ends with a slash, as Answered passes it on. A session shown from its finished
// record has neither server nor AuthId here, so it gets no URL.
std::string TRoutingSession::CancelUrl() const {
  if (AuthId.empty() || Server.empty()) return "";
  return Server + "cancelCampaign2?id=" + UrlStr(Id) + "&authid=" + UrlStr(AuthId);
}

// Rounded to the nearest percent: 200 of 300 seconds give (20000 + 150) / 300 = 67. Once the send
// date has passed, the cap on now holds it at 100. The check for 0 covers a session without a send
// date as well as one that leaves at once.
int TRoutingSession::PercentWaited(TDateTime now) const {
  const int64_t all = SendDate ? SecondsBetween(EmitDate, SendDate) : 0;
  if (all == 0) return 0;
  return static_cast<int>((SecondsBetween(EmitDate, std::min(now, SendDate)) * 100 + all / 2) / all);
}

std::string TRoutingSession::TimeLeft(TDateTime now) const {
  // The difference is taken in UTC, so a change to or from summer time in between doesn't falsify
  // it. After the send date both ends are equal.
  return SendDate ? RemainingTime(LocalToUTC(std::min(now, SendDate)), LocalToUTC(SendDate)) : "";
}

TRoutingSessions::TRoutingSessions(TSession &session, TTrackingActions &tracking, TRecipients &recipients,
                                   const TCheats &cheats)
    : session_(session), tracking_(tracking), recipients_(recipients), cheats_(cheats), counters_(session.Jobs) {
  // Each round sets the timer for the next one at its end, so a slow round isn't followed by
  // another while it still runs.
  refresh_.setSingleShot(true);
  connect(&refresh_, &QTimer::timeout, this, &TRoutingSessions::Refresh);
  connect(&clock_, &QTimer::timeout, this, &TRoutingSessions::Clock);
  connect(&session.Campaign, &TCampaign::Opened, this, &TRoutingSessions::LoadCampaign);
}

// Reads the folder before the campaign is opened, for LoadCampaign to pick up. The result is put
// together in a local value first: when reading throws, ahead_ stays as it was.
void TRoutingSessions::ReadAhead(const std::string &campaignFolder) {
  TStored stored{.Folder = campaignFolder, .AreOwed = TSessionPeople::AreAny(campaignFolder)};
  stored.Records.LoadFinishedRoutingIds(campaignFolder);
  ahead_ = std::move(stored);
}

// Drops the running questions before anything else, so that no answer about the former campaign
// lands in the lists of the new one. With them go the answers that would have counted pending_
// down; unless it is reset here, Ask would take the old round for a running one and never begin
// another.
void TRoutingSessions::LoadCampaign() {
  counters_.CollectNumbersClear();
  finding_.Drop();
  resolving_.Drop();
  withdrawing_.Drop();
  refused_.clear();
  pending_ = 0;
  items_.clear();
  leftOut_.clear();
  lastError_.clear();
  const std::string &folder = session_.Campaign.Folder;
  if (session_.Campaign.IsOpen() && ahead_.Folder != folder) Try([&] { ReadAhead(folder); });
  // What was read ahead serves one opening only, so the next one reads the folder again. If
  // reading failed, the folder names differ and the records start empty.
  const TStored stored = std::exchange(ahead_, {});
  records_ = stored.Folder == folder ? stored.Records : TRoutingRecords();
  emit Changed();
  // Whoever opens a campaign that the platform had must hear whom it didn't reach, whatever page he looks at.
  stored.AreOwed || IsScheduled(records_.Delayed()) ? Ask() : Refresh();
}

const TRoutingSession *TRoutingSessions::Find(std::string_view id) const {
  const auto found =
      std::find_if(items_.begin(), items_.end(), [&](const TRoutingSession &item) { return EqualNoCase(item.Id, id); });
  return found == items_.end() ? nullptr : &*found;
}

// Finds the newest session that isn't over, as Put keeps items_ with the highest number in front.
// One that is sent to 100 percent still counts as under way while HasRefused holds, because
// TakeRefused may yet free some of its people. Test sessions don't count.
const TRoutingSession *TRoutingSessions::UnderWay() const {
  const std::vector<std::string> tests = ParseTokens(session_.Campaign.Preferences.Routing.TestIds, ";");
  const auto found = std::ranges::find_if(items_, [&](const TRoutingSession &item) {
    const bool isOver = item.State == RoutingState::Stopped || records_.IsFinishedID(item.Id) ||
                        (item.State == RoutingState::Sending && item.Percent >= 100 && !HasRefused(item));
    return !isOver && !Contains(tests, item.Id);
  });
  return found == items_.end() ? nullptr : &*found;
}

bool TRoutingSessions::IsModerated() const {
  return std::any_of(items_.begin(), items_.end(),
                     [](const TRoutingSession &item) { return item.State == RoutingState::Moderated; });
}

bool TRoutingSessions::WaitsForAnswer() const {
  return std::ranges::any_of(items_, [](const TRoutingSession &item) {
    return item.State == RoutingState::Moderated && item.IsInterrupted();
  });
}

int TRoutingSessions::CountPeople(int (*of)(const TRoutingSession &session)) const {
  int people = 0;
  const std::vector<std::string> tests = ParseTokens(session_.Campaign.Preferences.Routing.TestIds, ";");
  for (const TRoutingSession &item : items_)
    if (!Contains(tests, item.Id)) people += of(item);
  return people;
}

// Those who are free for another send are taken off: with 5 who couldn't be reached, 2 of them
// undelivered, 3 remain.
int TRoutingSessions::UnreachedPeople() const {
  return CountPeople(
      [](const TRoutingSession &session) { return session.Npai ? *session.Npai - session.Undelivered : 0; });
}

int TRoutingSessions::WaitingPeople() const {
  return CountPeople([](const TRoutingSession &session) { return session.Waiting; });
}

// True as long as the folder keeps the people of a session. That keeps the rounds going even when
// nobody looks at the sessions, since the answers decide who is freed.
bool TRoutingSessions::OwesAnswer() const {
  return session_.Campaign.IsOpen() && TSessionPeople::AreAny(session_.Campaign.Folder);
}

std::vector<std::string> TRoutingSessions::Ids() const {
  return ParseTokens(CleanUpRoutIDs(session_.Campaign.Preferences.Routing.Ids), ";");
}

std::vector<std::string> TRoutingSessions::Servers() const {
  const bool overridden = cheats_.Activated && !cheats_.RoutPolling.empty();
  return RoutingServers(session_.Account, overridden ? cheats_.RoutPolling : session_.Account.RoutServers);
}

// Asking

void TRoutingSessions::SetShown(bool shown) {
  // A repeated call changes nothing; otherwise it would restart the clock and ask again. Hiding
  // stops the clock alone: the refresh timer runs on, and Refresh decides whether to ask.
  if (shown == isShown_) return;
  isShown_ = shown;
  if (!shown) return clock_.stop();
  clock_.start(second);
  Refresh();
}

void TRoutingSessions::Refresh() {
  if (isShown_ || OwesAnswer()) Ask();
}

void TRoutingSessions::Ask() {
  // One round at a time: answered_, unknown_ and pending_ belong to the round and would be mixed
  // up by a second one.
  if (pending_ > 0 || !session_.Campaign.IsOpen()) return;
  // During a send, its own upload may be among those in doubt, and a verdict would take it back.
  // An inquiry that already runs isn't replaced either.
  if (!session_.Flags.GetAppFlag(AppFlag::Sending) && !finding_.Running() && !resolving_.Running())
    ResolveUploads([] {});
  const std::vector<std::string> ids = Ids();
  std::erase_if(items_, [&](const TRoutingSession &item) { return !Contains(ids, item.Id); });
  answered_.clear();
  unknown_.clear();
  serverFailed_ = false;
  std::vector<std::string> asked;
  // Finished sessions are shown from their records and not asked for again. If nothing else is
  // left, EndRound still runs, because it announces the change and sets the timer.
  for (const std::string &id : ids) {
    if (const TFinishedRoutingID *record = records_.IsFinishedID(id)) TakeFinished(*record);
    else asked.push_back(id);
  }
  const std::vector<std::string> servers = Servers();
  if (asked.empty()) return EndRound();
  if (servers.empty()) { // the account service names them
    failure_ = session_.Account.Failure;
    serverFailed_ = !failure_.empty();
    return EndRound();
  }
  // Only the last mostIds are asked about: of 13 the first 3 are left out of this round.
  asked.erase(asked.begin(), asked.end() - static_cast<ptrdiff_t>(std::min(asked.size(), mostIds)));
  pending_ = servers.size();
  counters_.CollectNumbers(
      {.Servers = servers,
       .Ids = Joined(asked, '+'),
       .TimeOut = session_.Options.TimeOut_Com,
       .Proxy = TProxyAuthenticate::InitProxyAuthenticate(session_.Folders.ApplicationData()).Authenticate(),
       .Secret = tracking_.Secret()},
      [this](const TNumbersAnswer &answer) { Answered(answer); });
}

void TRoutingSessions::Answered(const TNumbersAnswer &answer) {
  // Failed answers count too, so the round ends when the last server has been heard, whatever it
  // said.
  --pending_;
  if (answer.Status == 200) {
    const TIni sections(answer.Answer);
    const std::string server = answer.Server + "/";
    const auto time = [&](const std::string &id, const char *key) {
      return DecodeDateISO8601(sections.ReadString(id, key), true);
    };
    // The ids are read anew, as the setting may have changed since the question. Of an unknown
    // session the age counts, not the time told: unknown since 10:00 when the platform's clock
    // shows 10:20 means 20 minutes before now on this computer.
    for (const std::string &id : Ids()) {
      if (records_.IsFinishedID(id)) continue; // another server was quicker
      // Its clock isn't this one's: somebody who has the message would be free again.
      if (const TDateTime since = time(id, "unknownsince"), now = time(id, "now"); since)
        unknown_[id] = now ? IncSecond(TDateTime::Now(), -SecondsBetween(since, now)) : UTCToLocal(since);
      else if (sections.HasSection(id)) Try([&] { Take(id, server, sections); });
    }
  } else {
    // One failed server is enough to keep EndRound from giving up a session as lost, since that
    // server may be the one that has it.
    serverFailed_ = true;
    failure_ = IsServiceRefusal(answer.Status) ? ServiceFailure(answer.Status) : "";
  }
  if (pending_ == 0) EndRound();
}

void TRoutingSessions::EndRound() {
  // What was known of the session stays on display; only its state and problem change.
  const auto beSilent = [&](const std::string &id) {
    const TRoutingSession *known = Find(id);
    TRoutingSession silent = known ? *known : TRoutingSession{.Id = id};
    silent.State = RoutingState::NoAnswer;
    silent.Problem = failure_;
    Put(std::move(silent));
  };
  if (serverFailed_) {
    for (const std::string &id : Ids())
      if (!answered_.contains(id)) beSilent(id);
  } else {
    // Here each server has answered. A session that one of them doesn't know is lost only if no
    // other told of it in this round and it isn't kept by another service.
    for (const auto &[id, since] : unknown_)
      if (!answered_.contains(id))
        IsElsewhere(id) ? beSilent(id) : Try([&, &id = id, &since = since] { Lose(id, since); });
  }
  emit Changed();
  const bool isSoon = std::ranges::any_of(items_, [this](const TRoutingSession &item) { // it begins, or ends
    return item.State == RoutingState::Waiting ||
           (item.State == RoutingState::Sending && item.Percent >= 100 && HasRefused(item));
  });
  // The short interval is for a person who is looking. Rounds in the background, for people still
  // owed an answer, keep the long one, and without either no timer is set.
  if (isShown_ || OwesAnswer()) refresh_.start(isShown_ && isSoon ? soonInterval : refreshInterval);
}

/// The platform that has it may still deliver it, and isn't the one that we ask now.
bool TRoutingSessions::IsElsewhere(const std::string &id) const {
  const TServiceMemory memory(session_.Folders.ApplicationData());
  const std::string known = memory.Service().Id, &present = session_.Account.Service;
  // Two services differ only when both ids are known: an empty one on either side proves nothing.
  return memory.Elsewhere().Has(id) || (!known.empty() && !present.empty() && known != present);
}

/// As the platform would have told it.
std::string TRoutingSessions::DateOfLost(const std::string &id, TDateTime planned, const TOpenSessions &open) const {
  // The date on display comes first, then the planned one, then the start noted among the open
  // sessions. Start is in seconds, hence the 1000. Without any of them the date stays empty.
  if (const TRoutingSession *known = Find(id); known && !known->Date.empty()) return known->Date;
  TDateTime date = planned;
  for (const TOpenSession &session : open.Items())
    if (!date && session.Id == id) date = UTCToLocal(TDateTime::FromUnixTime(session.Start * 1000));
  return date ? FormatDateTime(dateFormat, date) : "";
}

// Ends a session that the platform no longer knows. If an end was noted on this side, it is
// treated like an answer that says so. Otherwise the planned time decides whether its people are
// freed or may have got it, and a finished record keeps it from being asked for again.
void TRoutingSessions::Lose(const std::string &id, TDateTime since) {
  // Nothing has been changed yet at this point, so the next round can begin again with the same
  // answer.
  if (!IsRoutingId(id) || session_.Flags.GetAppFlag(AppFlag::Sending) || IsListInUse()) return;
  const TOpenSessions open(session_.Folders.Blacklists);
  const TDelayedRoutingID *delayed = records_.GetDelayedRoutingID(id);
  const TDateTime planned = delayed ? delayed->SendDate : TDateTime();
  const std::string date = DateOfLost(id, planned, open);
  if (const auto end = open.EndOf(id)) { // this program knows more than the platform
    const bool isStopped = *end == TOpenSessions::Ended::Stopped;
    // Counted before Follow, which deletes the people of a stopped session.
    const size_t people = TSessionPeople(session_.Campaign.Folder, id).Read().size();
    const TRoutingSession session{.Id = id,
                                  .State = isStopped ? RoutingState::Stopped : RoutingState::Sending,
                                  .Date = date,
                                  .Recipients = static_cast<int>(people),
                                  .Percent = isStopped ? 0 : 100,
                                  .Reason = isStopped ? std::optional(cancelledByUser) : std::nullopt};
    answered_.insert(id);
    Put(session);
    const bool wasDirty = session_.Campaign.IsDirty();
    if (!Follow(session)) return;
    Finish(session, {});
    return SaveTold(wasDirty);
  }
  open.Close(id, TOpenSessions::Ended::Lost);
  // Planned for 12:00 and unknown since 11:00: it was gone before it could leave, so nobody has
  // it. Unknown since 13:00, it may have left. Without a planned time that can't be ruled out
  // either.
  const bool hasNotLeft = planned && planned > since;
  const TSessionPeople people(session_.Campaign.Folder, id);
  const std::vector<std::string> addresses = people.Read();
  // People of an upload in doubt were never added to the send count; Confirm does that. Taking
  // them off here would make the count too low.
  const bool wasCounted = !people.AreInDoubt(), wasDirty = session_.Campaign.IsDirty();
  if (hasNotLeft && !Free(addresses)) return;
  if (hasNotLeft && wasCounted) CountSent(-static_cast<int>(addresses.size()));
  WriteHistory(id,
               LocFormat(hasNotLeft ? "qsSessionLost" : "qsSessionInterrupted", InterfaceDateTime(TDateTime::Now())));
  // The list goes only after the people have been freed. If Free refuses, the method has returned
  // before this and the list is still there for another try.
  people.Delete();
  NoteSessionEnd(session_.Campaign.RecordPlaces(), id, hasNotLeft ? SessionEnd::Never : SessionEnd::Told);
  if (records_.DeleteDelayedRoutingID(id)) SaveDelayed();
  const TFinishedRoutingID record{.Id = id,
                                  .Date = date,
                                  .State = static_cast<int>(RoutingState::Stopped),
                                  .Recipients = static_cast<int>(addresses.size()),
                                  .Reason = hasNotLeft ? lost : interrupted};
  records_.AddFinished(record);
  records_.SaveFinishedRoutingIds(session_.Campaign.Folder);
  TakeFinished(record);
  SaveTold(wasDirty);
  if (addresses.empty()) return;
  // Emitted from the event loop after this round is through, so a listener that opens a dialog
  // doesn't hold it up halfway. The list is empty when the session hadn't left, as its people are
  // free already.
  QTimer::singleShot(0, this, [=, this] { emit Lost(planned, hasNotLeft ? std::vector<std::string>() : addresses); });
}

void TRoutingSessions::FreeLost(const std::vector<std::string> &people) {
  Try([&] {
    // The count goes down only if the people were really freed.
    if (Free(people)) CountSent(-static_cast<int>(people.size()));
  });
}

// Replaces the entry with the same id and keeps the list in falling order of number: 5 put into 7,
// 4 gives 7, 5, 4.
void TRoutingSessions::Put(TRoutingSession session) {
  std::erase_if(items_, [&](const TRoutingSession &item) { return EqualNoCase(item.Id, session.Id); });
  const auto place = std::find_if(items_.begin(), items_.end(), [&](const TRoutingSession &item) {
    return NumberOf(item.Id) < NumberOf(session.Id);
  });
  items_.insert(place, std::move(session));
}

// Marks the id as answered, so that EndRound doesn't turn a finished session into a silent or lost
// one.
void TRoutingSessions::TakeFinished(const TFinishedRoutingID &record) {
  answered_.insert(record.Id);
  Put({.Id = record.Id,
       .State = static_cast<RoutingState>(record.State),
       .Date = record.Date,
       .Recipients = record.Recipients,
       .Npai = record.Npai,
       .Percent = record.Percent,
       .Reason = record.Reason,
       .LeftOut = record.LeftOut,
       .Undelivered = record.Undelivered});
}

// Takes over what one server says of one session: shows it, lets Follow act on it, and finishes it
// when the platform calls it finished. Each early return below leaves the session unfinished, so
// it is asked for again in a later round.
void TRoutingSessions::Take(const std::string &id, const std::string &server, const TIni &answer) {
  // A key that is absent or empty gives none, which differs from a 0 that the server has told.
  const auto number = [&](const char *key) -> std::optional<int> {
    const std::string text = answer.ReadString(id, key);
    if (text.empty()) return std::nullopt;
    return static_cast<int>(answer.ReadInteger(id, key));
  };
  const std::optional<int> state = number("state");
  // Without a state the section says nothing usable, and the id stays unanswered for this round.
  if (!state) return;
  answered_.insert(id);
  const std::string leftOut = answer.ReadString(id, "leftout");
  const std::vector<std::string> people = ParseTokens(leftOut, " ");
  TRoutingSession session{.Id = id,
                          .State = static_cast<RoutingState>(*state),
                          .Date = DateIn(answer, id),
                          .Recipients = number("recipients_no"),
                          .Npai = number("npai"),
                          .Percent = number("percent"),
                          .Reason = number("reason"),
                          .AuthId = answer.ReadString(id, "authid"),
                          .Server = server,
                          .Problem = answer.ReadString(id, "problem"),
                          .HeldUp = number("heldup").value_or(0),
                          .Awaited = answer.ReadString(id, "awaited"),
                          .LeftOut = static_cast<int>(people.size()),
                          .Waiting = number("waiting").value_or(0),
                          .HasForgotten = EqualNoCase(answer.ReadString(id, "forgotten"), "true")};
  // That the person stopped the rest is noted beside the session's people, so the reason is set
  // from there. It can be stopped only while its people are known, from the campaign's folder or
  // from the open sessions.
  if (session.State == RoutingState::Sending && IsRoutingId(id)) {
    const TSessionPeople people(session_.Campaign.Folder, id);
    if (people.AreStopped()) session.Reason = cancelledByUser;
    else session.MayStop = people.Exist() || TOpenSessions(session_.Folders.Blacklists).Has(id);
  }
  if (TDelayedRoutingID *delayed = records_.GetDelayedRoutingID(id)) {
    session.SendDate = delayed->SendDate;
    session.EmitDate = delayed->EmitDate;
    if (const std::optional<int> left = number("leavesin"); left && session.State == RoutingState::Scheduled)
      ShowRealTime(session, *left);
    // An answer without an authid leaves the known one alone. The file is written only when the id
    // differs from the one kept, not with each round.
    if (!session.AuthId.empty() && session.AuthId != std::exchange(delayed->AuthId, session.AuthId)) SaveDelayed();
  }
  Put(session);
  const bool wasDirty = session_.Campaign.IsDirty();
  // Whoever is to be freed must be so before nobody asks for the session any more.
  std::string &known = leftOut_[id]; // it is told again each minute
  // An unchanged list of people left out isn't worked through again.
  if (!Follow(session, leftOut == known ? std::vector<std::string>() : people)) return;
  // Noted only after Follow succeeded, so a refused attempt is repeated with the next answer. In a
  // state such as Scheduled, Follow returns before it looks at these people; noting them then
  // would mean that they are skipped once the session is sending.
  if (session.State == RoutingState::Sending) known = leftOut;
  if (!EqualNoCase(answer.ReadString(id, "finished"), "true")) return;
  const std::vector<std::string> doubtful = StringToList(answer.ReadString(id, "indoubt"), ' ');
  // Before the session is finished, it is found out who refused it, as Finish deletes the list
  // needed to free them. One inquiry per session runs at a time; until TakeRefused has its result,
  // the session stays unfinished.
  if (FindRefused && HasRefused(session)) {
    if (TJobHandle &finding = refused_[id]; !finding.Running())
      finding = FindRefused(id, [=, this](const std::optional<TRefused> &refused) {
        if (refused) Try([&] { TakeRefused(session, *refused, doubtful); }); // else the next answer comes back to it
      });
    return SaveTold(wasDirty);
  }
  Finish(session, doubtful);
  SaveTold(wasDirty);
}

std::vector<std::string> TRoutingSessions::PeopleOf(const std::string &id) const {
  const TSessionPeople known(session_.Campaign.Folder, id);
  // The folder's own list comes first. The open sessions of this computer stand in when the folder
  // has none.
  return known.Exist() ? known.Read() : TOpenSessions(session_.Folders.Blacklists).AddressesOf(id);
}

/// They still count as reached.
bool TRoutingSessions::HasRefused(const TRoutingSession &session) const {
  // Turns false once Finish has deleted the session's people, so they aren't looked up a second
  // time.
  return session.Npai.value_or(0) > 0 && IsRoutingId(session.Id) &&
         TSessionPeople(session_.Campaign.Folder, session.Id).Exist();
}

void TRoutingSessions::TakeRefused(TRoutingSession session, const TRefused &refused,
                                   const std::vector<std::string> &doubtful) {
  // The inquiry took a while: a send may have begun, the list may be in use, or another answer may
  // have finished the session. So this is checked anew.
  if (session_.Flags.GetAppFlag(AppFlag::Sending) || IsListInUse() || records_.IsFinishedID(session.Id)) return;
  const bool wasDirty = session_.Campaign.IsDirty();
  // Of several people with one address somebody may have got it. Who isn't there any more has been freed.
  std::unordered_map<std::string, int> people;
  for (const std::string &address : TSessionPeople(session_.Campaign.Folder, session.Id).Read())
    ++people[LowerText(address)];
  std::vector<std::string> undelivered = refused.Undelivered;
  std::erase_if(undelivered, [&](const std::string &address) { return people[LowerText(address)] != 1; });
  // If they can't be freed now, the session isn't finished, and the next answer starts the inquiry
  // again.
  if (!FreeOf(session.Id, undelivered, "qsErrorResult")) return;
  session.Undelivered = static_cast<int>(undelivered.size());
  if (const int missing = static_cast<int>(refused.Missing.size()); missing > 0)
    WriteHistory(session.Id, LocFormat("qsReturnedResult", missing), refused.Missing);
  Finish(session, doubtful);
  SaveTold(wasDirty);
  if (!refused.Missing.empty()) emit PeopleMissing();
  emit Changed();
}

/// Nobody asks for it any more. `doubtful`: people who may not have got it; those of an interrupted one all may.
void TRoutingSessions::Finish(const TRoutingSession &session, std::vector<std::string> doubtful) {
  const std::string &id = session.Id;
  if (!doubtful.empty()) WriteHistory(id, LocFormat("qsDoubtfulResult", static_cast<int>(doubtful.size())), doubtful);
  if (session.IsInterrupted()) WriteHistory(id, LocFormat("qsSessionInterrupted", InterfaceDateTime(TDateTime::Now())));
  const TFinishedRoutingID missing;
  records_.AddFinished({.Id = id,
                        .Date = session.Date,
                        .AuthId = session.AuthId,
                        .State = static_cast<int>(session.State),
                        .Recipients = session.Recipients.value_or(0),
                        .Percent = session.Percent.value_or(0),
                        .Reason = session.Reason.value_or(missing.Reason),
                        .LeftOut = session.LeftOut,
                        .Undelivered = session.Undelivered,
                        .Npai = session.HasForgotten ? std::nullopt : session.Npai});
  records_.SaveFinishedRoutingIds(session_.Campaign.Folder);
  // AddFinished and the joining with the file both may have kept an earlier record of this id.
  // What is shown is the record that counts from now on.
  if (const TFinishedRoutingID *record = records_.IsFinishedID(id)) TakeFinished(*record); // a colleague's may be older
  if (IsRoutingId(id)) {
    const TSessionPeople people(session_.Campaign.Folder, id);
    // Read before the list is deleted below. With an interrupted session, whoever is still on it
    // may or may not have been reached.
    if (session.IsInterrupted()) doubtful = people.Read();
    // Told before an older folder came back: they have been asked about.
    if (!NoteSessionEnd(session_.Campaign.RecordPlaces(), id, SessionEnd::Told)) doubtful.clear();
    people.Delete();
    if (!doubtful.empty()) // they are asked about now, also when the disk is full
      Try([&] { TOpenSessions(session_.Folders.Blacklists).Close(id, TOpenSessions::Ended::Lost); });
  }
  // Nobody needs to be asked about the people of a test.
  if (doubtful.empty() || Contains(ParseTokens(session_.Campaign.Preferences.Routing.TestIds, ";"), id)) return;
  // Put off to the event loop, since the callers still have to save the campaign after this
  // returns.
  QTimer::singleShot(0, this, [=, this] { emit Lost({}, doubtful); });
}

// What follows from an answer

/// False when something is left for the next answer. `leftOut`: by the platform, which has heard some say no itself.
bool TRoutingSessions::Follow(const TRoutingSession &session, const std::vector<std::string> &leftOut) {
  // For other ids no people are kept here, so there is nothing to follow up and Take may finish
  // them at once.
  if (!IsRoutingId(session.Id)) return true;
  // A send that is at work looks after its session itself, and its list stays as it is.
  if (session_.Flags.GetAppFlag(AppFlag::Sending) || IsListInUse()) return false;
  const TSessionPeople people(session_.Campaign.Folder, session.Id);
  // An answer about the session, whatever its state, shows that the platform has it, so its people
  // are counted now.
  if (people.AreInDoubt()) Confirm(people);
  // In the other states, such as Scheduled or Moderated, nobody is freed yet and the delayed
  // record is still needed.
  if (session.State != RoutingState::Sending && session.State != RoutingState::Stopped) return true;
  if (people.Exist()) {
    // Those left out go first, with a history line of their own. They are then off the list and
    // aren't taken from the send count again with the rest of a stopped session.
    if (!FreeLeftOut(session.Id, leftOut)) return false;
    // Who may have got it isn't free for another send.
    if (session.State == RoutingState::Stopped && !session.IsInterrupted()) {
      // The end is noted before anybody is freed. Should the platform have forgotten the session
      // by the next round, Lose finds here that it was stopped and doesn't take it for lost.
      TOpenSessions(session_.Folders.Blacklists).Close(session.Id, TOpenSessions::Ended::Stopped);
      const std::vector<std::string> addresses = people.Read();
      if (!Free(addresses)) return false;
      Stopped(session, addresses);
      people.Delete();
    }
  }
  // It is leaving or will never leave, so it no longer belongs to those that wait for their time.
  if (records_.DeleteDelayedRoutingID(session.Id)) SaveDelayed();
  return true;
}

/// It is read, filled or saved: answers also come while a dialog waits for that.
bool TRoutingSessions::IsListInUse() const {
  return std::ranges::any_of(std::array{AppFlag::Importing, AppFlag::Loading, AppFlag::Saving},
                             [this](AppFlag flag) { return session_.Flags.GetAppFlag(flag); });
}

/// Nobody is asked to save what only the platform has told.
void TRoutingSessions::SaveTold(bool wasDirty) {
  // wasDirty must be read before the work that changed the campaign. If the person had changes of
  // his own, the campaign stays marked as changed even after this was saved.
  if (session_.Campaign.IsDirty() && SaveSending(session_.Campaign, session_.Ask) && !wasDirty)
    session_.Campaign.SetDirty(false);
}

/// False when it is left for the next answer.
bool TRoutingSessions::Free(const std::vector<std::string> &people) {
  if (IsListInUse()) return false;
  // While people are being freed, IsListInUse is true, so an answer that comes in the middle
  // leaves the list alone.
  const TFlagged saving(session_.Flags, AppFlag::Saving);
  if (!recipients_.FreePeople(people)) return false;
  // With nobody reached any more, what was noted of the first sending no longer applies.
  if (session_.Campaign.ReachedCount() == 0) session_.Campaign.ChangePreferences(ForgetFirstSending);
  return true;
}

/// People of a session who didn't get it.
bool TRoutingSessions::FreeOf(const std::string &id, const std::vector<std::string> &people, const char *why) {
  if (people.empty()) return true;
  if (!Free(people)) return false;
  // Taken off the session's list as well: when the platform names them again, FreeLeftOut doesn't
  // find them there, and they aren't deducted twice.
  TSessionPeople(session_.Campaign.Folder, id).Remove(people);
  CountSent(-static_cast<int>(people.size()));
  WriteHistory(id, LocFormat(why, static_cast<int>(people.size())), people);
  return true;
}

/// The platform has the session after all. Two answers may say so at once.
void TRoutingSessions::Confirm(const TSessionPeople &people) {
  if (!people.AreInDoubt()) return;
  // Marked as confirmed before counting, so a second call returns at the check above and 400
  // people are added once, not twice.
  people.Confirm();
  CountSent(static_cast<int>(people.Read().size()));
}

void TRoutingSessions::CountSent(int more) {
  // The count stops at 0: 3 with -5 gives 0, not -2.
  session_.Campaign.ChangePreferences(
      [&](TCampaignPreferences &settings) { settings.SendCount = std::max(settings.SendCount + more, 0); });
}

// The bookkeeping for a stopped session: send count, history and a word to the statistics service,
// whose answer is ignored. Follow has freed the people before.
void TRoutingSessions::Stopped(const TRoutingSession &session, const std::vector<std::string> &people) {
  CountSent(-static_cast<int>(people.size()));
  const bool byUser = session.Reason == cancelledByUser;
  WriteHistory(session.Id, LocFormat(byUser ? "qsUnlockUserCancelSession" : "qsUnlockModerationCancelSession",
                                     InterfaceDateTime(TDateTime::Now())));
  statistics_ =
      tracking_.TestUrl({.Url = LocUrl("~qvserviceUpdate") + "?StatID=" + UrlStr(session_.Campaign.Preferences.StatId) +
                                "&ROUTID=" + UrlStr(session.Id),
                         .ToService = true},
                        [](const TTrackingAnswer &) {});
}

/// Behind the lines of its session, which name its id.
void TRoutingSessions::WriteHistory(const std::string &id, const std::string &line,
                                    const std::vector<std::string> &details) {
  auto &nodes = session_.Campaign.History.Nodes;
  const auto find = [&] {
    return std::ranges::find_if(nodes,
                                [&](const THistoryNode &node) { return node.Text.find(id) != std::string::npos; });
  };
  // The second node made here holds the id, so the search below is sure to find one. Both go to
  // the end of today's entries.
  if (find() == nodes.end()) { // the program that sent it has ended before it could write any
    const TDateTime now = TDateTime::Now();
    const auto place = static_cast<std::ptrdiff_t>(session_.Campaign.History.EndOfDay(DateInWords(now)));
    nodes.insert(nodes.begin() + place, {{2, LocFormat("qsInterruptedSession", InterfaceDateTime(now))},
                                         {3, LocFormat("qsHistoryRoutingIDSession", id)}});
  }
  // Searched again, because the insertion may have moved the nodes and made earlier iterators
  // invalid.
  const auto named = find();
  // The line goes behind whatever is as deep as the one with the id, or deeper: with depths 2, 3
  // (the id), 4, 3, 2 it lands before the last 2, at depth 3, and its details at depth 4.
  auto end = named;
  while (end != nodes.end() && end->Depth >= named->Depth) ++end;
  std::vector<THistoryNode> added = {{named->Depth, line}};
  for (const std::string &detail : details) added.push_back({named->Depth + 1, detail});
  nodes.insert(end, added.begin(), added.end());
  session_.Campaign.SetDirty(true);
}

void TRoutingSessions::SaveDelayed() {
  Try([this] { records_.SaveDelayedRoutingIds(session_.Campaign.Folder); });
}

/// A disk that refuses its files does so each minute: that is told once.
void TRoutingSessions::Try(const std::function<void()> &work) {
  try {
    work();
  } catch (const std::exception &error) {
    // Only a message that differs from the one before is told: A, A, B, A is told as A, B, A.
    // Opening a campaign clears the memory.
    if (std::exchange(lastError_, error.what()) != error.what()) session_.Ask.Tell(error.what(), Picture::Error);
  }
}

/// Only the platform knows which of them have begun: the clocks of computers differ.
void TRoutingSessions::Clock() {
  // The span runs from the last tick up to this one, without its end, so a date falls into one
  // tick only, even when a tick comes late: ticks at 10:00:00 and 10:00:03 catch a session of
  // 10:00:01.
  const TDateTime now = TDateTime::Now(), before = std::exchange(clockTime_, now);
  if (std::ranges::any_of(records_.Delayed(), [&](const TDelayedRoutingID &session) {
        return session.SendDate >= before && session.SendDate < now;
      }))
    refresh_.start(soon);
  if (!records_.Delayed().empty()) emit TimeLeftChanged();
}

// For a send

std::shared_ptr<TRoutingPlatform> TRoutingSessions::Platform(const TAccountAnswer &account) const {
  if (MakePlatform) return MakePlatform();
  // Joined to "host:port" when both are known; RoutingServers puts the scheme before it.
  const std::string named = account.RoutHost.empty() || account.RoutPort.empty()
                                ? account.RoutHost
                                : account.RoutHost + ":" + account.RoutPort;
  const std::vector<std::string> urls =
      RoutingServers(account, cheats_.Activated && !cheats_.RoutSend.empty() ? cheats_.RoutSend : named);
  // The account names no server so far. FindPlatform takes the null as the sign to ask the account
  // service.
  if (urls.empty()) return nullptr;
  TRoutingServerAddress server{.Url = urls.front(), .TimeOut = session_.Options.TimeOut_Com};
  server.Proxy = TProxyAuthenticate::InitProxyAuthenticate(session_.Folders.ApplicationData()).Authenticate();
  server.Secret = tracking_.Secret();
  return std::make_shared<THttpRoutingPlatform>(std::move(server));
}

// Reads the records again, since colleagues may have planned sessions in the same folder. They go
// into a separate object first, so a failed read leaves the known ones. As records_ is replaced
// whole, changes to it must have been saved before. The reference holds until the records change
// again.
const std::vector<TDelayedRoutingID> &TRoutingSessions::Waiting() {
  const TCampaign &campaign = session_.Campaign;
  if (campaign.Place() && StateOfFolder(campaign) == FolderState::There)
    Try([&] {
      TRoutingRecords there;
      there.LoadFinishedRoutingIds(campaign.Folder);
      records_ = std::move(there);
    });
  return records_.Delayed();
}

bool TRoutingSessions::HasScheduled() { return IsScheduled(Waiting()); }

void TRoutingSessions::AddSession(const std::string &id, TDateTime scheduled, bool isTest, const std::string &message) {
  session_.Campaign.ChangePreferences([&](TCampaignPreferences &settings) {
    settings.Routing.Ids = CleanUpRoutIDs(settings.Routing.Ids + ";" + id);
    if (isTest) settings.Routing.TestIds = CleanUpRoutIDs(settings.Routing.TestIds + ";" + id);
    settings.Routing.LastIdDate = InterfaceDateTime(TDateTime::Now());
  });
  // A timer that already runs is left alone, as starting it anew would put off a round that is due
  // sooner.
  if (!refresh_.isActive()) refresh_.start(refreshInterval); // nobody may look when it ends
  // A session that leaves at once needs no delayed record.
  if (!scheduled) return;
  records_.AddDelayedRoutingID(id, scheduled, TDateTime::Now(), message);
  SaveDelayed();
}

// For a session that nobody gets: its end is noted as Never. The item on display goes with the
// next round, when Ask drops what isn't among the ids.
void TRoutingSessions::DeleteFromRoutIDs(const std::string &id) {
  session_.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { deletefrom(settings.Routing.Ids, id); });
  NoteSessionEnd(session_.Campaign.RecordPlaces(), id, SessionEnd::Never);
  if (records_.DeleteDelayedRoutingID(id)) SaveDelayed();
}

/// An upload that somebody makes just now isn't in doubt: asked about it, the platform would refuse it.
std::vector<std::string> TRoutingSessions::UploadsInDoubt() const {
  std::vector<std::string> ids = TSessionPeople::InDoubt(session_.Campaign.Folder);
  // In this order: what begins after the first look isn't among them.
  if (!ids.empty() && TSendRecord::IsInUse(session_.Campaign.RecordPlaces())) ids.clear();
  return ids;
}

// onEnd is called in each of three cases: at once when no upload is in doubt, after the search
// when no platform was found, and otherwise after the verdicts have been taken over. Dropping
// finding_ or resolving_ ends the chain.
void TRoutingSessions::ResolveUploads(std::function<void()> onEnd) {
  if (UploadsInDoubt().empty()) return onEnd();
  finding_ = FindPlatform([this, onEnd = std::move(onEnd)](const std::shared_ptr<TRoutingPlatform> &platform) {
    platform ? AskForVerdicts(platform, onEnd) : onEnd();
  });
}

TJobHandle TRoutingSessions::FindPlatform(std::function<void(std::shared_ptr<TRoutingPlatform>)> then) {
  // When the platform is known, `then` runs before this returns, and the handle is empty.
  // Otherwise it runs after the account has answered, perhaps with null, which the callers must
  // handle.
  if (const auto platform = Platform()) return then(platform), TJobHandle();
  // The account knows where the platform is.
  return tracking_.CheckRegister({}, [this, then = std::move(then)](const TTrackingAnswer &) { then(Platform()); });
}

void TRoutingSessions::Withdraw(const std::string &id, std::function<void(RoutingVerdict)> then) {
  withdrawing_ = FindPlatform([this, id, then = std::move(then)](const std::shared_ptr<TRoutingPlatform> &platform) {
    // Stays NoAnswer when no platform was found, so `then` is told in that case too.
    RoutingVerdict verdict = RoutingVerdict::NoAnswer;
    if (platform)
      session_.Ask.RunWithProgress(Loc("qsWaitingSessionWithdraw"), false, [&](TProgress &) {
        verdict = platform->Withdraw(id, TRoutingPlatform::TakeBack::NotBegun, {});
      });
    // Refused is the success here: nobody gets the session. That is noted among the open sessions
    // before the caller goes on.
    if (verdict == RoutingVerdict::Refused)
      Try([&] { TOpenSessions(session_.Folders.Blacklists).Close(id, TOpenSessions::Ended::Stopped); });
    then(verdict);
  });
}

/// Here and not in the browser: what is done there after the program has ended a restored platform wouldn't hear again.
void TRoutingSessions::Cancel(const std::string &id) {
  const TRoutingSession *session = Find(id);
  // What has begun to leave can't be withdrawn; only those who haven't got it yet can still be
  // left out.
  if (session && session->State == RoutingState::Sending) return StopRest(id);
  if (!session || !AskAct(session_.Ask, {.text = LocFormat("qsCancelSession", session->Recipients.value_or(0)),
                                         .acts = {"qsKDW_10"},
                                         .leave = "qsCancelSessionNo"}))
    return;
  Withdraw(id, [this, id](RoutingVerdict verdict) {
    if (verdict == RoutingVerdict::Refused) Withdrawn(id);
    else session_.Ask.Tell(Loc("qsCancelSessionStays"), Picture::Stopped);
    // Asked again after either outcome, so that the list shows what the platform now says.
    Ask();
  });
}

/// Who hasn't got it yet is left out, as those are who have been blocked: the platform tells whom that concerns.
void TRoutingSessions::StopRest(const std::string &id) {
  if (!AskAct(session_.Ask, {.text = Loc("qsStopSessionText"), .acts = {"qsStopSession"}, .leave = "qsStopSessionNo"}))
    return;
  withdrawing_ = FindPlatform([this, id](const std::shared_ptr<TRoutingPlatform> &platform) {
    RoutingVerdict verdict = RoutingVerdict::NoAnswer;
    Try([&] {
      const TSessionPeople people(session_.Campaign.Folder, id);
      const std::vector<std::string> addresses = PeopleOf(id);
      if (!platform || addresses.empty()) return;
      // Set before the question, because Take and FreeLeftOut read it to give the right reason and
      // history line. It is taken back only when no answer came. The people themselves are freed
      // later, as the platform names them in its answers.
      people.SetStopped(true); // answers come meanwhile
      session_.Ask.RunWithProgress(Loc("qsStopSession"), false,
                                   [&](TProgress &) { verdict = platform->LeaveOut(id, addresses, {}); });
      if (verdict == RoutingVerdict::NoAnswer) people.SetStopped(false);
    });
    if (verdict == RoutingVerdict::NoAnswer) session_.Ask.Tell(Loc("qsStopSessionGoesOn"), Picture::Stopped);
    Ask();
  });
}

void TRoutingSessions::Withdrawn(const std::string &id) {
  Try([&] {
    const bool wasDirty = session_.Campaign.IsDirty();
    // Follow gets the answer that the platform would give for a session stopped by the person. If
    // it can't act now, the list of people stays, and a later answer frees them.
    if (Follow({.Id = id, .State = RoutingState::Stopped, .Reason = cancelledByUser})) SaveTold(wasDirty);
  });
  emit Changed();
}

bool TRoutingSessions::FreeLeftOut(const std::string &id, const std::vector<std::string> &more) {
  // Stays false when something below throws, so the caller leaves the session for the next answer.
  bool isDone = false;
  Try([&] {
    const TOpenSessions sessions(session_.Folders.Blacklists);
    const TSessionPeople people(session_.Campaign.Folder, id);
    const std::vector<std::string> told = sessions.LeftOut(id);
    std::unordered_set<std::string> leftOut(told.begin(), told.end());
    // Joins those noted among the open sessions with those whom the platform has named.
    leftOut.insert(more.begin(), more.end());
    if (leftOut.empty()) return void(isDone = true);
    std::vector<std::string> addresses = people.Read(); // the others are free already
    // Only who is on both lists is freed: with A, B, C still in the session and B, D left out,
    // that is B.
    std::erase_if(addresses, [&](const std::string &address) { return !leftOut.contains(address); });
    if (!addresses.empty()) {
      const bool wasDirty = session_.Campaign.IsDirty();
      if (!FreeOf(id, addresses, people.AreStopped() ? "qsStoppedResult" : "qsListedResult")) return;
      SaveTold(wasDirty);
      emit PeopleFreed(id, static_cast<int>(addresses.size()));
      emit Changed();
    }
    // The notes are deleted after the people are free; a refused attempt above leaves them for the
    // next time. Only those read at the start are named, so that later ones remain.
    if (!told.empty()) sessions.DeleteLeftOut(id, told);
    isDone = true;
  });
  return isDone;
}

void TRoutingSessions::AskForVerdicts(const std::shared_ptr<TRoutingPlatform> &platform, std::function<void()> onEnd) {
  // The ids are collected before the job starts, and the job shares ownership of the platform. The
  // worker only gathers verdicts; the campaign is changed in OnEnd. Taking back what is
  // unconfirmed settles the matter in one step: either the platform has confirmed it, or nobody
  // gets it.
  resolving_ = session_.Jobs.Start<TVerdicts>(
      [ids = UploadsInDoubt(), platform](TJob &job, TVerdicts &verdicts) {
        for (const std::string &id : ids)
          verdicts.Items.emplace_back(id, platform->Withdraw(id, TRoutingPlatform::TakeBack::Unconfirmed, job.Stop()));
      },
      {.OnEnd = [this, onEnd = std::move(onEnd)](const TVerdicts &verdicts) {
        TakeVerdicts(verdicts);
        onEnd();
      }});
}

void TRoutingSessions::TakeVerdicts(const TVerdicts &verdicts) {
  const bool wasDirty = session_.Campaign.IsDirty();
  // Each id has its own Try, so a failure with one doesn't keep the others from being settled.
  for (const auto &[id, verdict] : verdicts.Items)
    Try([this, &id = id, verdict = verdict] {
      const TSessionPeople people(session_.Campaign.Folder, id);
      if (verdict == RoutingVerdict::Confirmed) Confirm(people);
      // Refused means that nobody gets it, so its people are freed and the id is forgotten. The
      // send count stays, as an upload in doubt was never added to it. With any other verdict, or
      // when the list is in use, the people remain noted and are asked about again.
      if (verdict != RoutingVerdict::Refused || !Free(people.Read())) return;
      people.Delete();
      DeleteFromRoutIDs(id);
    });
  SaveTold(wasDirty);
}
