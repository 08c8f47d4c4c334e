#include "reports/windows/ResultsUpdate.h"
#include "base/Errors.h"
#include "deliverability/Blacklists.h"
#include "online/TrackingActions.h"
#include "recipients/Recipients.h"
#include "reports/ResultsDownload.h"
#include "reports/SimulatedHits.h"
#include "shared/Loc.h"
#include "ui/WaitForm.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"

namespace {

/// The files of the campaign are about to change: they must be those of this version and know all that people did.
bool PrepareCampaign(TWorkspace &workspace, const char *ifOld) {
  TCampaign &campaign = workspace.Campaign;
  if (campaign.Preferences.Version < TCampaignPreferences::CurrentVersion) {
    workspace.Ask.Tell(Loc(ifOld), Picture::Stopped);
    return false;
  }
  emit campaign.FlushEdits();
  const bool isSample = campaign.Preferences.CampaignId == TCampaignPreferences::SampleId; // saved as another one
  return (!campaign.IsDirty() && !isSample) || workspace.Campaigns.SaveCampaign();
}

void Tell(TWorkspace &workspace, const TDownloadReport &report) {
  workspace.Ask.Tell(report.Text, report.Success ? Picture::Information : Picture::Error);
}

TDownloadTrackingResult RunDownload(TWorkspace &workspace) {
  TDownloadTrackingResult result;
  TWaitForm(Loc("qsCheckTrackingRights"), true).Run([&](TJobProgress onProgress, std::function<void()> onEnd) {
    return StartDownloadTrackingResults(workspace.Jobs, DownloadOfOpenCampaign(workspace, workspace.Tracking),
                                        {.OnEnd =
                                             [&result, onEnd = std::move(onEnd)](TDownloadTrackingResult &ended) {
                                               result = std::move(ended);
                                               onEnd();
                                             },
                                         .OnProgress = std::move(onProgress)});
  });
  return result;
}

/// The files of the campaign may know more than the program does. False when they couldn't be read.
bool ReadMergedResults(TWorkspace &workspace) {
  return workspace.Watch.Look(TCampaignWatch::Purpose::Results) != TCampaignWatch::Found::Undecided;
}

} // namespace

static void Download(TWorkspace &workspace, bool tellsSuccess) {
  TDownloadTrackingResult result;
  {
    const TFlagged importing(workspace.Flags, AppFlag::Importing); // nobody else watches or writes the files
    result = RunDownload(workspace);
    if (!ReadMergedResults(workspace)) return;
  }
  TDownloadReport report = ReportOf(result);
  if (result.Code == DownloadCode::NothingNew &&
      !workspace.Campaign.Content.TrackingActive) // an earlier message was, perhaps
    report.Text += "\n\n" + Loc("qsNoResultsNotTracked");
  if (tellsSuccess || !report.Success) Tell(workspace, report);
  if (workspace.Blacklists.SettleDoubts()) emit workspace.Watch.ResultsChanged(); // of who is meant
}

void DownloadResults(TWorkspace &workspace) {
  if (!PrepareCampaign(workspace, "qsDownloadOldCmpVer")) return;
  if (!WhyNoResults(workspace).empty()) return;                // it was saved as another one
  if (!workspace.Blacklists.Pool.WhyNoLists().empty()) return; // who unsubscribes has to stand somewhere
  Download(workspace, true);
}

void RenewResults(TWorkspace &workspace) {
  const TCampaign &campaign = workspace.Campaign;
  if (campaign.IsDirty() || campaign.Preferences.Tracking.Id.empty() || workspace.Tracking.IsSilent()) return;
  if (campaign.Preferences.CampaignId == TCampaignPreferences::SampleId || !WhyNoResults(workspace).empty()) return;
  if (campaign.Preferences.Version >= TCampaignPreferences::CurrentVersion) Download(workspace, false);
}

void RebuildResults(TWorkspace &workspace, const std::string *simulated) {
  if (!PrepareCampaign(workspace, "qsSaveOldCmpVer") || !workspace.Blacklists.Pool.WhyNoLists().empty()) return;
  TMergeCounters counters;
  std::string problem;
  bool isStopped = false;
  {
    const TFlagged importing(workspace.Flags, AppFlag::Importing);
    try {
      workspace.Ask.RunWithProgress(Loc("qsRebuildingResults"), true, [&](TProgress &progress) {
        const std::string &folder = workspace.Campaign.Folder;
        const TMergePlaces places{workspace.Folders.Blacklists, workspace.Folders.ApplicationData()};
        counters = simulated ? RebuildWithSimulated(folder, places, *simulated, &progress)
                             : RebuildResults(folder, places, &progress);
      });
    } catch (const EAbort &) {
      isStopped = true;
    } catch (const ETovarelle &error) {
      problem = error.what();
    }
    if (!ReadMergedResults(workspace)) return; // a file that was still to be merged may be in, even after an error
  }
  if (isStopped) return;
  if (problem.empty()) Tell(workspace, ReportOfRebuild(counters));
  else Tell(workspace, {Loc("qsRebuildFailed") + "\n" + problem, false});
}
