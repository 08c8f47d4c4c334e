/*
 * Fetches results, bounces and complaints, one campaign or mailbox at a time. For the first two,
 * an Update method keeps the caller's `end`, fills a queue and queues its Next method, which takes
 * one entry and either settles it at once or starts a job whose callback comes back to Next. An
 * empty queue leads to End, which writes the collected lines and calls `end`. Complaints need no
 * queue but two jobs in a row. All of them share end_ and job_, so one Update must be over before
 * another starts.
 */
#include "launch/LaunchDownloads.h"
#include "base/Errors.h"
#include "base/FolderLock.h"
#include "campaign/CampaignFiles.h"
#include "campaign/OpenFolder.h"
#include "deliverability/Collections.h"
#include "deliverability/RoutingIdTable.h"
#include "launch/LaunchLog.h"
#include "reports/ResultsDownload.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/OptionsFile.h"
#include "shared/OptionsIni.h"
#include "shared/Services.h"
#include "shared/StoredPaths.h"
#include "workspace/CampaignList.h"
#include "workspace/SentFromHere.h"
#include "workspace/Workspace.h"
#include <QTimer>
#include <utility>

namespace {

/// What became of one campaign, for its line.
std::string TextOf(const TDownloadTrackingResult &result) {
  if (!result.NoAnswer.empty()) return result.NoAnswer;
  switch (result.Code) {
  case DownloadCode::Done: return LocFormat("qsLaunchTrkDone", result.Counters.Hits, result.Counters.Unsubscriptions);
  case DownloadCode::NoCampaignsFolder:
  case DownloadCode::NoCampaignFolder: return Loc("qsLaunchTrkCmpPath");
  case DownloadCode::ServiceRefused:
  case DownloadCode::NoRightsAnswer: return result.ErrorText.empty() ? Loc("qsLaunchTrkIdAuth") : result.ErrorText;
  case DownloadCode::NotAllowed: return Loc("qsTrackingNoResultsAccess");
  case DownloadCode::NoResultsAnswer: return Loc("qsLaunchTrkGetResult");
  case DownloadCode::NothingNew: return Loc("qsLaunchTrkGetEmpty");
  case DownloadCode::NotDownloaded: return Loc("qsLaunchTrkDownload");
  case DownloadCode::NoDeletionAnswer: return Loc("qsLaunchTrkDelResult");
  case DownloadCode::NotDeleted: return Loc("qsLaunchTrkDelResultAnswer");
  case DownloadCode::NoStatisticsAnswer: return Loc("qsLaunchTrkConfirmHits");
  case DownloadCode::Stopped:
  case DownloadCode::Failed: break;
  }
  return ""; // the message of the error stands there already
}

std::string CountText(const char *none, const char *one, const char *several, int count) {
  return count == 0 ? Loc(none) : count == 1 ? Loc(one) : LocFormat(several, count);
}

std::string BouncesText(int count) {
  return CountText("qsBounceReportNoneLaunch", "qsBounceReportOneLaunch", "qsBounceReportLaunch", count);
}

} // namespace

std::vector<std::string> TLaunchDownloads::Chosen(const char *section) const {
  return CleanIniSectionListIdx(TOptionsFile(w_.Folders.ApplicationData()).Read().Lines(section));
}

static std::vector<std::string> AllCampaigns(const std::string &folder) {
  std::vector<std::string> names;
  for (const TCampaignEntry &campaign : GetCampaigns(folder)) names.push_back(campaign.Name);
  return names;
}

// ArchiveCampaigns asks this too, so a change here also changes which campaigns the archive step
// is given.
std::vector<std::string> TLaunchDownloads::TrackedCampaigns() const {
  return w_.Options.UseAllCmpOnLaunch ? AllCampaigns(w_.Folders.Campaigns) : Chosen("AutoUpdCampaign");
}

std::vector<std::string> TLaunchDownloads::RoutedCampaigns() const {
  return w_.Options.UseAllCmpOnLaunchKDW ? AllCampaigns(w_.Folders.Campaigns) : Chosen("AutoUpdCampaignKDW");
}

// Goes through the event loop, so a long row of skipped campaigns neither nests calls nor holds up
// the windows. With jobs_ as the context, Qt drops the call once jobs_ is gone.
void TLaunchDownloads::Later(void (TLaunchDownloads::*next)()) {
  QTimer::singleShot(0, &jobs_, [this, next] { (this->*next)(); });
}

TJobProgress TLaunchDownloads::Progress() const {
  return [this](int64_t done, int64_t total, const std::string &text, bool &) { log_.Doing(done, total, text); };
}

// end_ is emptied before the call, so that clearing it can't wipe out a new one set meanwhile, and
// a second End calls nothing.
void TLaunchDownloads::End() {
  TellTogether();
  if (const TEnd end = std::exchange(end_, nullptr)) end();
}

// Doesn't call end_ itself. With the queues empty, the callback of the cancelled job or a Next
// already queued finds nothing more to do and ends in the usual way, so the caller hears of it
// once.
void TLaunchDownloads::Leave() {
  isLeft_ = true;
  campaigns_.clear();
  mailboxes_.clear();
  job_.Cancel();
}

// The queue must not be empty, which both callers check first. campaign_ stays set while the job
// runs, because Tell files the result under that name.
std::string TLaunchDownloads::TakeCampaign() {
  campaign_ = campaigns_.front();
  campaigns_.pop_front();
  log_.Doing(0, 0, campaign_);
  return w_.Folders.Campaigns + campaign_ + "/";
}

/// Who goes on without waiting has broken it off: that is no failure.
void TLaunchDownloads::TellFailure(const std::string &text) { isLeft_ ? log_.Detail(text) : log_.Failure(text); }

void TLaunchDownloads::Tell(Outcome outcome, const std::string &text) {
  // Gathered by outcome and wording: 200 campaigns with the same fault become one entry with 200
  // names, which TellTogether writes as a number and one text.
  if (outcome != Outcome::News) return together_[{outcome, text}].push_back(campaign_);
  log_.Line(campaign_);
  log_.News(text);
}

void TLaunchDownloads::TellTogether() {
  for (const auto &[what, names] : std::exchange(together_, {})) {
    const int count = static_cast<int>(names.size());
    log_.Line(count == 1 ? names[0] : LocFormat("qsLaunchCampaigns", count));
    what.first == Outcome::Failure ? TellFailure(what.second) : log_.Detail(what.second);
  }
}

// Results

void TLaunchDownloads::UpdateTrackedCampaigns(TEnd end) {
  end_ = std::move(end);
  const std::vector<std::string> campaigns = TrackedCampaigns();
  campaigns_.assign(campaigns.begin(), campaigns.end());
  Later(&TLaunchDownloads::NextTrk);
}

void TLaunchDownloads::NextTrk() {
  if (campaigns_.empty()) return End();
  const std::string folder = TakeCampaign();
  try {
    const bool isOwn = !IsFromElsewhere(folder, w_.Folders.ApplicationData());
    auto request = isOwn ? DownloadOfCampaign(w_, w_.Tracking, folder) : std::nullopt;
    const std::string why = request ? WhyNoAccount() : "";
    // No request means nothing to fetch, either because the campaign is from elsewhere or because
    // DownloadOfCampaign gave none. A silent account settles it only when no merge is due;
    // otherwise the folder goes on to the checks below.
    if (!request) Tell(Outcome::Quiet, Loc("qsLaunchTracking"));
    else if (!why.empty() && !IsMergeDue(folder)) Tell(Outcome::Failure, why);   // with no further look at its files
    else if (IsOpenSomewhere(folder)) log_.Detail(Loc("qsLaunchOpenElsewhere")); // who has it open fetches them
    else {
      PrepareCampaignFolder(folder); // an interrupted save comes first
      request->Silent = silent_;
      job_ = StartDownloadTrackingResults(
          jobs_, std::move(*request),
          {.OnEnd = [this](const TDownloadTrackingResult &result) { EndTrk(result); }, .OnProgress = Progress()});
      return;
    }
  } catch (const ETovarelle &error) {
    Tell(Outcome::Failure, error.what());
  }
  Later(&TLaunchDownloads::NextTrk);
}

// Each code but Done and NothingNew counts as a failure, a stopped download too. After Leave,
// TellFailure turns that into a plain detail.
void TLaunchDownloads::EndTrk(const TDownloadTrackingResult &result) {
  Tell(result.Code == DownloadCode::Done         ? Outcome::News
       : result.Code == DownloadCode::NothingNew ? Outcome::Quiet
                                                 : Outcome::Failure,
       TextOf(result));
  NextTrk();
}

// Bounces

std::string TLaunchDownloads::WhyNoAccount() const { return silent_->Why(ServerOf(TServiceInfos::Load().Account)); }

void TLaunchDownloads::UpdateBouncedCampaigns(TEnd end) {
  end_ = std::move(end);
  const std::vector<std::string> campaigns = RoutedCampaigns();
  campaigns_.assign(campaigns.begin(), campaigns.end());
  Later(&TLaunchDownloads::NextBounce);
}

// The first check that applies decides which reason people read: with routing off, a silent
// account isn't mentioned. Only a started job returns early, and EndBounces then goes on with the
// queue.
void TLaunchDownloads::NextBounce() {
  if (campaigns_.empty()) return End();
  const std::string folder = TakeCampaign();
  try {
    const TIni preferences = TIni::FromFile(FindWhateverCase(folder + CampaignFile::Preferences));
    const bool isOwn = !IsFromElsewhere(folder, w_.Folders.ApplicationData());
    // A campaign from elsewhere is treated as one without IDs, so it never gets as far as a
    // download.
    const std::string ids = isOwn ? preferences.ReadString("Routing", "IDs") : "";
    const auto request = [&] {
      return w_.Collections.RoutingRequestOf(preferences.ReadString("Others", "CampaignID"), ids, folder);
    };
    if (!preferences.ReadBool("Routing", "UseRouting")) Tell(Outcome::Quiet, Loc("qsLaunchBouncesRouting"));
    else if (const std::string why = WhyNoAccount(); !why.empty()) Tell(Outcome::Failure, why);
    else if (TBouncesRequest bounces = request(); bounces.Routing.Servers.empty())
      Tell(Outcome::Quiet, Loc("qsLaunchBouncesNoRouting"));
    else if (ids.empty()) Tell(Outcome::Quiet, BouncesText(0));
    else {
      bounces.Silent = silent_;
      job_ = DownloadBounces(jobs_, std::move(bounces),
                             {.OnEnd = [this, folder](const TBouncesResults &results) { EndBounces(folder, results); },
                              .OnProgress = Progress()});
      return;
    }
  } catch (const ETovarelle &error) {
    Tell(Outcome::Failure, error.what());
  }
  Later(&TLaunchDownloads::NextBounce);
}

void TLaunchDownloads::EndBounces(const std::string &campaignFolder, const TBouncesResults &results) {
  if (!results.Error.empty()) Tell(Outcome::Failure, results.Error);
  // An error doesn't rule out results: with 3 bounces found before it, both the failure and the 3
  // are told. With none found, the failure stands alone.
  if (results.Error.empty() || results.Found > 0)
    Tell(results.Found > 0 ? Outcome::News : Outcome::Quiet, BouncesText(results.Found));
  if (results.Found > 0) try {
      // The file is read anew under the lock, because it may have changed during the download, and
      // the number is added to: 12 stored and 3 found give 15. If the file can't be used, that is
      // told and the next campaign still gets its turn.
      const TFolderLock lock(campaignFolder); // a colleague may save it just now
      const std::string path = FindWhateverCase(campaignFolder + CampaignFile::Preferences);
      TIni preferences = TIni::FromFile(path);
      preferences.WriteInteger("Routing", "NbBounces", preferences.ReadInteger("Routing", "NbBounces") + results.Found);
      preferences.SaveTo(path);
    } catch (const EFileError &error) {
      Tell(Outcome::Failure, error.what());
    }
  NextBounce();
}

// Mail accounts

void TLaunchDownloads::UpdatePOPBounces(TEnd end) {
  end_ = std::move(end);
  mailboxes_.clear();
  for (auto &mailbox : w_.Collections.MailboxRequests()) mailboxes_.push_back(std::move(mailbox));
  Later(&TLaunchDownloads::NextPOPBounce);
}

void TLaunchDownloads::NextPOPBounce() {
  if (mailboxes_.empty()) return End();
  auto [name, request] = std::move(mailboxes_.front());
  mailboxes_.pop_front();
  log_.Line(name);
  request.Silent = silent_;
  // The mailbox has its own line already, so the results go straight to the log. Tell would file
  // them under campaign_, which is no mailbox.
  job_ = DownloadBounces(jobs_, std::move(request),
                         {.OnEnd =
                              [this](const TBouncesResults &results) {
                                if (!results.Error.empty()) TellFailure(results.Error);
                                if (results.Error.empty() || results.Found > 0) log_.Detail(BouncesText(results.Found));
                                if (const std::string people = UnsubscribedReport(results); !people.empty())
                                  log_.News(people);
                                if (results.Unproven > 0)
                                  log_.Detail(LocFormat("qsLaunchBouncesUnproven", results.Unproven));
                                if (results.Unread > 0) log_.Detail(LocFormat("qsLaunchBouncesUnread", results.Unread));
                                NextPOPBounce();
                              },
                          .OnProgress = Progress()});
}

// Complaints

void TLaunchDownloads::UpdateAbuses(TEnd end) {
  // The first of two jobs. wasRouted starts as false and stays so if the work throws, and
  // DownloadAbuses then reports a silent account as no complaints instead of a failure.
  end_ = std::move(end);
  log_.Detail(Loc("qsAbusesLocalCollecting"));
  // They name sessions of the routing platform.
  job_ = jobs_.Start<bool>([data = w_.Folders.ApplicationData(), campaigns = w_.Folders.Campaigns](
                               TJob &, bool &wasRouted) { wasRouted = AppendIDsOfAllToDB(data, campaigns); },
                           {.OnEnd = [this](bool &wasRouted) { DownloadAbuses(wasRouted); }});
}

void TLaunchDownloads::DownloadAbuses(bool wasRouted) {
  // Each way out goes through `report` or straight to End, so the step ends once. An empty Error
  // with 0 found gives the line for none.
  const auto report = [this](const TAbusesResults &results) {
    if (!results.Error.empty()) TellFailure(results.Error);
    else
      log_.Detail(
          CountText("qsAbusesReportNoneLaunch", "qsAbusesReportOneLaunch", "qsAbusesReportLaunch", results.Found));
    End();
  };
  if (isLeft_) return End();
  // Who has never sent by the platform misses nothing, and perhaps has no account.
  if (const std::string why = WhyNoAccount(); !why.empty()) return report({.Error = wasRouted ? why : ""});
  if (w_.Account.RoutID.empty()) return report({});
  TAbusesRequest request;
  // This runs in a job's callback, outside the Try of TLaunchActions, so an error has to become a
  // report here or the next step would never come.
  try {
    request = w_.Collections.AbusesRequest();
  } catch (const ETovarelle &error) {
    return report({.Error = error.what()});
  }
  request.Silent = silent_;
  job_ = ::DownloadAbuses(jobs_, std::move(request), {.OnEnd = report, .OnProgress = Progress()});
}
