#include "reports/ResultsDownload.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "online/NetworkJobs.h"
#include "online/ProxyAuthenticate.h"
#include "online/TrackingActions.h"
#include "session/Session.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <fmt/format.h>

namespace {

/// Ends the download with a code.
struct TEnd {
  DownloadCode Code;
};

class TDownload {
public:
  TDownload(TJob &job, const TDownloadTrackingJob &request, TDownloadTrackingResult &result)
      : job_(job), request_(request), result_(result) {}

  void Run() {
    if (FileExists(request_.CampaignFolder + ResultsFile::Delivered)) return Merge();
    AskRights();
    if (!DirectoryExists(request_.CampaignFolder)) throw TEnd{DownloadCode::NoCampaignFolder};
    job_.StepNumber = 1003;
    job_.Say(Loc("qsCheckTrackingConnect"));
    if (FileExists(request_.CampaignFolder + ResultsFile::OwedDeletion)) DeleteDelivered();
    Download(PrepareHits());
    Merge();
    DeleteDelivered();
    job_.StepNumber = 1007;
    if (result_.Counters.Hits > 0) PostStatistics();
    job_.StepNumber = 1008;
  }

private:
  /// The answer's body, which goes into the file if there is one.
  std::string Ask(const TUrlParts &address, const std::string &path, DownloadCode failure,
                  const std::string &file = "") {
    TRequestHttpParams params;
    params.SetAddress(address);
    params.Path = path;
    params.Timeout = request_.TimeOut;
    params.Proxy = request_.Proxy;
    params.ServiceSecret = request_.Secret;
    params.FileName = file;
    ConnectToJob(params, job_);
    if (file.empty()) params.OnProgress = nullptr;
    const int status = RequestHttp(params);
    if (job_.Stop().stop_requested()) throw TEnd{DownloadCode::Stopped};
    CheckFiltered(params, job_);
    if (status == 200) return params.Content;
    if (status == 403) result_.ErrorText = Loc("qsServiceSecretUnknown");
    else if (failure == DownloadCode::NoResultsAnswer) result_.ErrorText = "Status = " + std::to_string(status);
    throw TEnd{status == 103 ? DownloadCode::ServiceRefused : failure};
  }

  void AskRights() {
    job_.StepNumber = 1001;
    job_.Say(Loc("qsCheckTrackingRights"));
    const TUrlParts service = TServiceInfos::Load().Account;
    const std::string query = AccountQuery({.KindOfRequest = KindOfRequest::Results,
                                            .CampaignID = request_.CampaignId,
                                            .TotalDest = request_.TotalDest,
                                            .CallTime = request_.CallTime},
                                           InterfaceLanguage());
    const std::string answer = Ask(service, service.Path + "?" + query, DownloadCode::NoRightsAnswer);
    job_.StepNumber = 1002;
    if (!ReadAccountAnswer(answer, account_) || !account_.CanTrack) throw TEnd{DownloadCode::NotAllowed};
  }

  /// The lines of the answer to GetResults or DelResults.
  std::vector<std::string> Command(const std::string &name, DownloadCode failure) {
    const TUrlParts server = ParseURL(account_.GetUrl);
    const std::string command = EncodeURLBase64("01\t" + name + "\t" + request_.CampaignId, true);
    return StringToList(Replace(Trim(Ask(server, server.Path + command, failure)), "\r", ""), '\n');
  }

  /// The name of the file with the hits.
  std::string PrepareHits() {
    const std::vector<std::string> answer = Command("GetResults", DownloadCode::NoResultsAnswer);
    constexpr size_t CountAt = 7; // behind "Hits = "
    if (answer.size() != 3) result_.ErrorText = answer.empty() ? "" : answer[0];
    else if ((EqualNoCase(answer[0], "GetResults : OK.") || EqualNoCase(answer[0], "GetResults : Already Exists.")) &&
             answer[1].size() > CountAt && converttoint(answer[1].substr(CountAt)) > 0)
      return DecodeURLBase64(answer[2], true);
    throw TEnd{DownloadCode::NothingNew};
  }

  void Download(const std::string &name) {
    job_.StepNumber = 1004;
    job_.Say(Loc("qsCheckTrackingDownload"));
    ForcePath(request_.CampaignFolder + "Tracking/");
    const TUrlParts server = ParseURL(account_.DnlUrl);
    Ask(server, server.Path + name, DownloadCode::NotDownloaded, request_.CampaignFolder + ResultsFile::Delivered);
  }

  void Merge() {
    job_.StepNumber = 1005;
    job_.Say(Loc("qsCheckTrackingMerge"));
    result_.Counters = MergeNewResults(request_.CampaignFolder, request_.BlacklistsFolder, &job_);
    job_.StepNumber = 1006;
  }

  void DeleteDelivered() {
    const std::vector<std::string> answer = Command("DelResults", DownloadCode::NoDeletionAnswer);
    if (answer.size() != 1 || !EqualNoCase(answer[0], "DelResults : OK.")) {
      result_.ErrorText = answer.empty() || answer[0].empty() ? "DelResults : No Answer" : answer[0];
      throw TEnd{DownloadCode::NotDeleted};
    }
    DeleteFile(request_.CampaignFolder + ResultsFile::OwedDeletion);
  }

  void PostStatistics() {
    const TUrlParts service = TServiceInfos::Load().Statistics;
    const TMergeCounters &counters = result_.Counters;
    Ask(service,
        fmt::format("{}?CampaignID={}&Hits={}&Dest=0&Clics={}&Ouvert={}&Desins={}&npai=0&statid={}", service.Path,
                    EncodeURLBase64(request_.CampaignId, true), counters.Hits, counters.Clicks, counters.Opens,
                    counters.Unsubscriptions, HTTPEncode(request_.StatId)),
        DownloadCode::NoStatisticsAnswer);
  }

  TJob &job_;
  const TDownloadTrackingJob &request_;
  TDownloadTrackingResult &result_;
  TAccountAnswer account_;
};

} // namespace

TJobHandle StartDownloadTrackingResults(TJobs &jobs, TDownloadTrackingJob request,
                                        TJobCallbacks<TDownloadTrackingResult> callbacks) {
  return jobs.Start<TDownloadTrackingResult>(
      [request = std::move(request)](TJob &job, TDownloadTrackingResult &result) {
        job.StepNumber = 1000;
        try {
          TDownload(job, request, result).Run();
          result.Code = DownloadCode::Done;
        } catch (const TEnd &end) {
          result.Code = end.Code;
        } catch (const EAbort &) {
          if (job.Stop().stop_requested()) result.Code = DownloadCode::Stopped;
          throw;
        }
      },
      std::move(callbacks));
}

TDownloadTrackingJob DownloadOfOpenCampaign(const TSession &session, const TTrackingActions &tracking) {
  const TCampaignPreferences &preferences = session.Campaign.Preferences;
  return {.CampaignId = preferences.Tracking.Id,
          .CampaignFolder = session.Campaign.Folder,
          .BlacklistsFolder = session.Folders.Blacklists,
          .StatId = preferences.StatId,
          .TimeOut = session.Options.TimeOut_Com,
          .Proxy = TProxyAuthenticate::InitProxyAuthenticate(session.Folders.ApplicationData()).Authenticate(),
          .Secret = tracking.Secret()};
}

std::string WhyNoResults(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  if (!campaign.IsOpen()) return Loc("qsNoResultsNoCampaign");
  if (!campaign.Preferences.Tracking.Id.empty()) return "";
  return Loc(campaign.Content.TrackingActive ? "qsNoResultsNotSent" : "qsNoResultsNotTracked");
}

/// Nothing for hits that didn't come.
static std::string TextOf(const TMergeCounters &counters) {
  std::string text;
  if (counters.Hits > 0) text += "\n\n" + LocFormat("qsNewHits", counters.Opens, counters.Clicks);
  if (counters.Unsubscriptions > 0) text += "\n\n" + LocFormat("qsNewUnsubscriptions", counters.Unsubscriptions);
  return text;
}

TDownloadReport ReportOfRebuild(const TMergeCounters &counters) {
  if (counters.Hits == 0) return {Loc("qsNothingToRebuild"), true};
  return {Loc("qsTrackingRebuilded") + TextOf(counters), true};
}

TDownloadReport ReportOf(const TDownloadTrackingResult &result) {
  const auto error = [&](const std::string &text) {
    return TDownloadReport{Replace(LocFormat("qsTrackingError", text), "|", "\n")};
  };
  switch (result.Code) {
  case DownloadCode::Done:
  case DownloadCode::NoStatisticsAnswer: return {Loc("qsTrackingDownloaded") + TextOf(result.Counters), true};
  case DownloadCode::NothingNew: return {Loc("qsTrackingEmpty"), true};
  case DownloadCode::Stopped: return {Loc("qsTrackingStopped")};
  case DownloadCode::NoRightsAnswer: return {result.ErrorText.empty() ? Loc("qsUpdateUnreachable") : result.ErrorText};
  case DownloadCode::NotAllowed: return {Loc("qsTrackingNoResultsAccess")};
  case DownloadCode::ServiceRefused:
  case DownloadCode::NoCampaignsFolder:
  case DownloadCode::NoCampaignFolder: return {Loc("qsResultsAccessError")};
  case DownloadCode::NoResultsAnswer: return error("GetResults : " + result.ErrorText);
  case DownloadCode::NoDeletionAnswer:
  case DownloadCode::NotDeleted: return error("DelResults : " + result.ErrorText);
  case DownloadCode::NotDownloaded: return error(Loc("qsTrackingErrorDownload"));
  case DownloadCode::Failed: break;
  }
  return {Loc("qsTrackingFailed")};
}
