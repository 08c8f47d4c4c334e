#include "workspace/WhoSaysNo.h"
#include "base/Errors.h"
#include "deliverability/Blacklists.h"
#include "deliverability/Collections.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "exchange/sql/SqlImport.h"
#include "online/SilentServers.h"
#include "online/TrackingActions.h"
#include "reports/SentMessages.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Services.h"
#include "workspace/Workspace.h"

namespace {

constexpr int longestSilence = 10'000; // milliseconds that a run may be held up

/// What the service is asked.
struct TServiceNews {
  TDownloadTrackingJob Unsubscribed;
  std::optional<TAbusesRequest> Complaints; // the platform knows them

  TServiceNews(const TWorkspace &workspace, int patience)
      : Unsubscribed(RequestToService(workspace, workspace.Tracking)) {
    Unsubscribed.TimeOut = std::min(Unsubscribed.TimeOut, patience);
    if (!workspace.Blacklists.HasPlatform()) return;
    Complaints = workspace.Collections.AbusesRequest();
    Complaints->TimeOut = Unsubscribed.TimeOut;
  }

  /// Why there is no answer; empty when there is one. `silent` is new each time.
  std::string Ask(std::stop_token stop, std::shared_ptr<TSilentServers> silent) const {
    TDownloadTrackingJob unsubscribed = Unsubscribed;
    unsubscribed.Silent = std::move(silent);
    const THeard heard = AskWhoUnsubscribed(unsubscribed, stop);
    if (!Complaints || !heard.NoAnswer.empty()) return heard.NoAnswer;
    TAbusesRequest complaints = *Complaints;
    complaints.Silent = unsubscribed.Silent;
    return AskForAbuses(complaints, stop).Error;
  }
};

} // namespace

void HearWhoSaysNo(TWorkspace &workspace) {
  const TServiceNews service(workspace, workspace.Options.TimeOut_Com);
  const auto silent = std::make_shared<TSilentServers>();
  std::string noAnswer;
  workspace.Ask.RunWithProgress(Loc("qsAskingUnsubscribed"), true, [&](TProgress &progress) {
    noAnswer = service.Ask(progress.Stop(), silent);
    if (progress.Stop().stop_requested()) throw EAbort();
  });
  if (noAnswer.empty() || workspace.Flags.GetAppFlag(AppFlag::ScheduledSend)) return;
  const bool isAway = !silent->Why(ServerOf(TServiceInfos::Load().Account)).empty();
  // What the platform delivers can't begin without it. Others may leave, later also without tracking.
  if (isAway && workspace.Campaign.Preferences.Routing.Use) throw ETovarelle(ServiceSilent());
  const TActQuestion question{.text = LocFormat("qsUnsubscribedUnknown", isAway ? ServiceSilent() : noAnswer),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsSendAnyway"},
                              .enterLeaves = true};
  if (!AskAct(workspace.Ask, question)) throw EAbort();
}

std::function<TSendRooms::TLatest()> LatestForPlanned(TWorkspace &workspace) {
  return [&recipients = workspace.Recipients, service = TServiceNews(workspace, longestSilence),
          fetch = workspace.SqlImports.FetchOfRecipients()] {
    TSendRooms::TLatest latest;
    if (const std::string noAnswer = service.Ask({}, std::make_shared<TSilentServers>()); !noAnswer.empty())
      latest.Failures.push_back(LocFormat("qsPlannedServiceSilent", noAnswer));
    TSqlImports::TFetched fetched = fetch();
    if (!fetched.Error.empty()) latest.Failures.push_back(LocFormat("qsPlannedNotRefreshed", fetched.Error));
    if (!fetched.Tables.empty())
      latest.TakePeople = [&recipients, tables = std::make_shared<const std::vector<TFetchedTable>>(
                                            std::move(fetched.Tables))] { recipients.RefreshAndSave(*tables); };
    return latest;
  };
}

std::function<TRowlistsAnswer()> ReaderOfLists(TWorkspace &workspace) {
  const TBlacklistPool &pool = workspace.Blacklists.Pool;
  RememberMessages({&workspace.Campaign.Folder, 1}, pool.Folder());
  return [folder = pool.Folder(), selection = WithBlockedElsewhere(pool.Selection(), workspace.Campaign.Folder),
          service = TServiceNews(workspace, longestSilence),
          renew = workspace.SqlImports.Renewal(workspace.Blacklists.RenewedInUse())] {
    try {
      service.Ask({}, std::make_shared<TSilentServers>());
      renew();
    } catch (const ETovarelle &) { // the lists say what is known without them
    }
    return ReadRowlists(folder, selection, {}, Doubtful::Wait);
  };
}
