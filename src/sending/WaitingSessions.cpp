#include "sending/WaitingSessions.h"
#include "sending/DoubtfulPeople.h"
#include "sending/PlannedSend.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include <QScopedValueRollback>

namespace {

struct TVerdict {
  RoutingVerdict Verdict = RoutingVerdict::NoAnswer;
};

} // namespace

TWaitingSessions::TWaitingSessions(TSession &session, TRoutingSessions &routing)
    : session_(session), routing_(routing) {
  connect(&session.Campaign, &TCampaign::Opened, this, [this] {
    finding_.Drop();
    telling_.Drop();
  });
  connect(&routing, &TRoutingSessions::Lost, this, &TWaitingSessions::Lost);
  connect(&session.Campaign, &TCampaign::DirtyChanged, this, [this](bool isDirty) {
    if (!isDirty) LookAtMessage(); // it was saved
  });
}

void TWaitingSessions::Lost(TDateTime planned, const std::vector<std::string> &people) {
  if (!people.empty()) {
    if (AskWhetherToRepeat(session_.Ask, people)) routing_.FreeLost(people);
    return;
  }
  const std::string text = LocFormat("qsWaitingSessionLost", DateAndTimeInWords(planned));
  if (planned <= TDateTime::Now()) return session_.Ask.Tell(text, Picture::Stopped);
  if (AskAct(session_.Ask, {.text = text + "||" + Loc("qsWaitingSessionLostQuestion"),
                            .caption = Loc("qsDialogCaptionAttention"),
                            .acts = {"qsWaitingSessionLostYes"},
                            .leave = "qsWaitingSessionLostNo"}))
    emit PlanAnew(planned);
}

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
  return AskAct(session_.Ask, {.text = LocFormat("qsWaitingSessionChanged", DateAndTimeInWords(waiting.SendDate)),
                               .caption = Loc("qsDialogCaptionAttention"),
                               .acts = {"qsWaitingSessionChangedYes"},
                               .leave = "qsWaitingSessionChangedNo"})
      .has_value();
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
  finding_ = routing_.FindPlatform([this, waiting, withdraw](const std::shared_ptr<TRoutingPlatform> &platform) {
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
