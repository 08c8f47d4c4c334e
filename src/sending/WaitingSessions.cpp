#include "sending/WaitingSessions.h"
#include "base/Files.h"
#include "routing/SessionPeople.h"
#include "sending/PlannedSend.h"
#include "sending/RecipientWalk.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include <QScopedValueRollback>

namespace {

constexpr int LookInterval = 20'000; // milliseconds: people are blocked until the last minute

struct TVerdict {
  RoutingVerdict Verdict = RoutingVerdict::NoAnswer;
};

} // namespace

TWaitingSessions::TWaitingSessions(TSession &session, TRoutingSessions &routing, TSendRooms &rooms)
    : session_(session), routing_(routing), rooms_(rooms) {
  connect(&timer_, &QTimer::timeout, this, &TWaitingSessions::LookForBlocked);
  timer_.start(LookInterval);
  connect(&session.Campaign, &TCampaign::Opened, this, [this] {
    looking_.Drop();
    telling_.Drop();
  });
  connect(&session.Campaign, &TCampaign::DirtyChanged, this, [this](bool isDirty) {
    if (!isDirty) LookAtMessage(); // it was saved
  });
}

bool TWaitingSessions::IsBusy() const {
  for (const AppFlag flag : {AppFlag::Importing, AppFlag::Loading, AppFlag::Saving, AppFlag::Sending})
    if (session_.Flags.GetAppFlag(flag)) return true;
  return !session_.Campaign.IsOpen() || routing_.Waiting().empty();
}

// People

/// Long lists are read again only when one of them was written.
std::string TWaitingSessions::SessionsAndLists() const {
  std::string text = session_.Campaign.Folder;
  for (const TDelayedRoutingID &waiting : routing_.Waiting()) text += " " + waiting.Id;
  for (const std::string &file : GetFiles(session_.Folders.Blacklists, "*.*"))
    text += " " + std::to_string(FileTime(file));
  return text;
}

void TWaitingSessions::LookForBlocked() {
  const auto read = IsBusy() || looking_.Running() || telling_.Running() ? nullptr : rooms_.ListReader();
  const std::string now = read ? SessionsAndLists() : "";
  if (now == seen_ || !read) return;
  std::vector<std::string> ids;
  for (const TDelayedRoutingID &waiting : routing_.Waiting()) ids.push_back(waiting.Id);
  looking_ = session_.Jobs.Start<TBlocked>(
      [read, ids, folder = session_.Campaign.Folder](TJob &, TBlocked &blocked) {
        const TRowlistsAnswer lists = read();
        if (!lists.Lists) return;
        for (const std::string &id : ids) {
          std::vector<std::string> addresses = TSessionPeople(folder, id).Read();
          std::erase_if(addresses,
                        [&](const std::string &address) { return MayBeWrittenTo(address, lists.Lists.get(), {}); });
          if (!addresses.empty()) blocked.Sessions.push_back({id, std::move(addresses)});
        }
      },
      {.OnEnd = [this, now](const TBlocked &blocked) {
        if (blocked.Sessions.empty()) seen_ = now;
        else LeaveOut(blocked);
      }});
}

/// A platform that doesn't answer is told the next time.
void TWaitingSessions::LeaveOut(const TBlocked &blocked) {
  routing_.FindPlatform([this, blocked](const std::shared_ptr<TRoutingPlatform> &platform) {
    if (!platform) return;
    telling_ = session_.Jobs.Start<TBlocked>(
        [blocked, platform](TJob &job, TBlocked &told) {
          for (const TBlocked::TPeople &people : blocked.Sessions)
            if (platform->LeaveOut(people.Id, people.Addresses, job.Stop()) == RoutingVerdict::Confirmed)
              told.Sessions.push_back(people);
        },
        {.OnEnd = [this](const TBlocked &told) {
          for (const auto &[id, addresses] : told.Sessions) routing_.LeftOut(id, addresses);
        }});
  });
}

// Message

void TWaitingSessions::LookAtMessage() {
  const auto isBusy = [this](AppFlag flag) { return session_.Flags.GetAppFlag(flag); };
  if (isAsking_ || isBusy(AppFlag::Sending) || isBusy(AppFlag::Loading) || routing_.Waiting().empty()) return;
  const QScopedValueRollback asking(isAsking_, true);
  const std::string message = DigestOfMessage(session_);
  const std::vector<TDelayedRoutingID> sessions = routing_.Waiting();
  for (const TDelayedRoutingID &waiting : sessions) {
    if (waiting.Message.empty() || waiting.Message == message || waiting.SendDate <= TDateTime::Now()) continue;
    if (answered_.insert(waiting.Id + message).second && MayWithdraw(waiting)) Withdraw(waiting);
  }
}

bool TWaitingSessions::MayWithdraw(const TDelayedRoutingID &waiting) const {
  return session_.Ask
             .Ask({.text = LocFormat("qsWaitingSessionChanged", DateAndTimeInWords(waiting.SendDate)),
                   .caption = Loc("qsDialogCaptionAttention"),
                   .buttons = Buttons::YesNo,
                   .picture = Picture::Question,
                   .buttonCaptions = "YesBut=qsWaitingSessionChangedYes\r\nNoBut=qsWaitingSessionChangedNo"})
             .button == Modal::Yes;
}

/// The program may end right after this save: then its next start asks for the new plan.
void TWaitingSessions::Withdraw(const TDelayedRoutingID &waiting) {
  const TCampaign &campaign = session_.Campaign;
  RememberPlannedSend(session_.Settings, {campaign.Folder, waiting.SendDate, campaign.Preferences.CampaignId});
  const auto withdraw = [id = waiting.Id](TRoutingPlatform &platform) {
    return platform.Withdraw(id, TRoutingPlatform::TakeBack::NotBegun, {});
  };
  if (const auto platform = routing_.Platform()) {
    RoutingVerdict verdict = RoutingVerdict::NoAnswer;
    session_.Ask.RunWithProgress(Loc("qsWaitingSessionWithdraw"), false,
                                 [&](TProgress &) { verdict = withdraw(*platform); });
    QTimer::singleShot(0, this, [this, waiting, verdict] { Withdrawn(waiting, verdict); }); // once the save has ended
    return;
  }
  routing_.FindPlatform([this, waiting, withdraw](const std::shared_ptr<TRoutingPlatform> &platform) {
    if (!platform) return Withdrawn(waiting, RoutingVerdict::NoAnswer);
    telling_ = session_.Jobs.Start<TVerdict>(
        [platform, withdraw](TJob &, TVerdict &answer) { answer.Verdict = withdraw(*platform); },
        {.OnEnd = [this, waiting](const TVerdict &answer) { Withdrawn(waiting, answer.Verdict); }});
  });
}

void TWaitingSessions::Withdrawn(const TDelayedRoutingID &waiting, RoutingVerdict verdict) {
  if (verdict != RoutingVerdict::Refused) {
    ForgetPlannedSend(session_.Settings);
    return session_.Ask.Tell(Loc("qsWaitingSessionStays"), Picture::Stopped);
  }
  routing_.Withdrawn(waiting.Id);
  emit PlanAnew(waiting.SendDate);
}
