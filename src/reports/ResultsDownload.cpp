/*
 * Runs a download as a job: one TDownload goes through its steps in a fixed order, and a step that
 * can't go on throws TEnd, whose code the job's function puts into the result. The right to follow
 * the campaign is asked for first, because that answer brings the addresses for the later commands
 * and downloads. Hits pass through a file in the campaign's folder, so that a merge which fails
 * can be made up for by the next run. The result fills step by step and keeps what was reached
 * when a later step fails. The functions behind the class make requests from a session or a
 * campaign's files and turn results into words.
 */
#include "reports/ResultsDownload.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "campaign/CampaignFiles.h"
#include "online/NetworkJobs.h"
#include "online/ProxyAuthenticate.h"
#include "online/TrackingActions.h"
#include "reports/SentMessages.h"
#include "reports/Unsubscribed.h"
#include "session/Session.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/ServiceSecret.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <fmt/format.h>

namespace {

/// Ends the download with a code.
struct TEnd {
  DownloadCode Code;
};

// One run. Job and result are only referred to and must outlive it; the request is a copy, because
// TakeMessageOfNow may change its message.
class TDownload {
public:
  TDownload(TJob &job, const TDownloadTrackingJob &request, TDownloadTrackingResult &result)
      : job_(job), request_(request), result_(result) {}

  void Run() {
    // This merge names no message, so the file is taken whatever message the campaign has now. The
    // deletion that it leaves owed is made by the next run, before that one asks for hits.
    if (FileExists(request_.CampaignFolder + ResultsFile::Delivered)) return Merge();
    // Before the rights, because already that query names the message.
    TakeMessageOfNow();
    AskRights();
    if (!DirectoryExists(request_.CampaignFolder)) throw TEnd{DownloadCode::NoCampaignFolder};
    job_.StepNumber = 1003;
    job_.Say(Loc("qsCheckTrackingConnect"));
    // Added, not assigned: three steps contribute to this number, and Merge adds up what stood
    // there before it.
    if (request_.WithOthers) result_.Counters.Unsubscribed += AskWhoUnsubscribed(request_, job_.Stop()).Unsubscribed;
    // Before the test for an empty id: a campaign that has only former messages still gets their
    // unsubscriptions and then ends with NothingNew, whose report tells their number.
    for (const TFormerMessage &message : request_.Former) TakeUnsubscriptions(message);
    if (request_.CampaignId.empty()) throw TEnd{DownloadCode::NothingNew};
    // When this deletion fails, it throws and no hits are asked for. Otherwise the service would
    // hand out again what the results already have.
    if (FileExists(request_.CampaignFolder + CampaignFile::OwedDeletion)) DeleteDelivered();
    // Before the hits are asked for: whatever is heard now is among them.
    const std::string heard = HeardUnsubscriptions(request_.CampaignId, request_.Places.Blacklists);
    const std::string hits = PrepareHits();
    MakeFolderIn(request_.CampaignFolder, CampaignFolder::Tracking);
    if (!hits.empty()) Download(hits);
    // DeliverForgotten stands first in the condition because it must run also when hits came: the
    // other way round it would be skipped then. It comes after the download because it looks into
    // that file and appends to it. If it adds lines although the service had no hits, there is
    // something to merge after all.
    if (!DeliverForgotten(request_.CampaignFolder, heard) && hits.empty()) throw TEnd{DownloadCode::NothingNew};
    Merge(request_.CampaignId);
    // The merge has written what is owed together with the results. A failure here still leaves
    // IsMerged set, and ReportOf then speaks of success.
    if (FileExists(request_.CampaignFolder + CampaignFile::OwedDeletion)) DeleteDelivered();
    job_.StepNumber = 1007;
    if (result_.Counters.Hits > 0) PostStatistics();
    job_.StepNumber = 1008;
  }

private:
  /// A colleague may have sent another one since the person was asked.
  void TakeMessageOfNow() {
    const std::string file = FindWhateverCase(request_.CampaignFolder + CampaignFile::Preferences);
    if (!FileExists(file)) return;
    const TIni settings = TIni::FromFile(file);
    const std::string id = settings.ReadString("Tracking", "IDCMP");
    // With the same id the request's own former messages stay; with another one they are read
    // anew, too, as both belong together.
    if (id == request_.CampaignId) return;
    request_.CampaignId = id;
    request_.Former = ReadFormerMessages(settings.ReadString("Tracking", "FormerIDs"));
  }

  /// The answer's body, which goes into the file if there is one.
  std::string Ask(const TUrlParts &address, const std::string &path, DownloadCode failure, const std::string &file = "",
                  const std::string &headers = "") {
    TRequestHttpParams params;
    params.Headers = headers;
    params.SetAddress(address);
    params.Path = path;
    params.Timeout = request_.TimeOut;
    params.Proxy = request_.Proxy;
    params.ServiceSecret = request_.Secret;
    params.FileName = file;
    ConnectToJob(params, job_);
    // After ConnectToJob, so that it has the last word: only a download into a file shows its
    // progress.
    if (file.empty()) params.OnProgress = nullptr;
    const int status = RequestHttp(params, request_.Silent.get());
    // Before the status is looked at, so that a request broken off by the user ends as Stopped and
    // not as a failure of the server.
    if (job_.Stop().stop_requested()) throw TEnd{DownloadCode::Stopped};
    CheckFiltered(params, job_);
    if (status == 200) return params.Content;
    if (status >= HttpResult::NotExchanged) result_.NoAnswer = params.ErrorText;
    // Whole division: 500 to 599 give 5. For these the text about the status replaces what the
    // line before may have set.
    result_.IsServiceFailing = status / 100 == 5;
    if (result_.IsServiceFailing) result_.NoAnswer = ServiceFailure(status);
    if (IsServiceRefusal(status)) result_.ErrorText = ServiceFailure(status);
    else if (failure == DownloadCode::NoResultsAnswer) result_.ErrorText = "Status = " + std::to_string(status);
    // Status 103 wins over the code that the caller has given for its step.
    throw TEnd{status == 103 ? DownloadCode::ServiceRefused : failure};
  }

  // Fills account_, without which Command, Download and TakeUnsubscriptions have no address.
  // Without a present message the query names the last of the former ones. An answer that can't be
  // read ends like a refusal, with NotAllowed.
  void AskRights() {
    job_.StepNumber = 1001;
    job_.Say(Loc("qsCheckTrackingRights"));
    const TUrlParts service = TServiceInfos::Load().Account;
    const std::string query =
        AccountQuery({.KindOfRequest = KindOfRequest::Results,
                      .CampaignID = request_.CampaignId.empty() && !request_.Former.empty() ? request_.Former.back().Id
                                                                                            : request_.CampaignId,
                      .TotalDest = request_.TotalDest,
                      .CallTime = request_.CallTime},
                     InterfaceLanguage());
    const std::string answer = Ask(service, service.Path + "?" + query, DownloadCode::NoRightsAnswer);
    job_.StepNumber = 1002;
    if (!ReadAccountAnswer(answer, account_) || !account_.CanTrack) throw TEnd{DownloadCode::NotAllowed};
  }

  /// The lines of the answer to GetResults or DelResults.
  std::vector<std::string> Command(const std::string &name, DownloadCode failure) {
    return Command(name, request_.CampaignId, failure);
  }
  std::vector<std::string> Command(const std::string &name, const std::string &id, DownloadCode failure,
                                   const std::string &headers = "") {
    const TUrlParts server = ParseURL(account_.GetUrl);
    // The three fields are separated by tabs and encoded together; the result is appended directly
    // to the path of the address.
    const std::string command = EncodeURLBase64("01\t" + name + "\t" + id, true);
    // Carriage returns go, so that the lines can be compared as a whole: "DelResults : OK.\r\n"
    // becomes one line without an end.
    return StringToList(Replace(Trim(Ask(server, server.Path + command, failure, "", headers)), "\r", ""), '\n');
  }

  /// The name of the file with the hits; empty without any.
  static std::string FileOfHits(const std::vector<std::string> &answer) {
    // From "Hits = 12" the first seven characters are skipped and 12 is left. A shorter line is
    // sorted out before substr, and "Hits = 0" gives no name although the answer has three lines.
    constexpr size_t CountAt = 7; // behind "Hits = "
    if (answer.size() == 3 &&
        (EqualNoCase(answer[0], "GetResults : OK.") || EqualNoCase(answer[0], "GetResults : Already Exists.")) &&
        answer[1].size() > CountAt && converttoint(answer[1].substr(CountAt)) > 0)
      return DecodeURLBase64(answer[2], true);
    return "";
  }

  /// As above.
  std::string PrepareHits() {
    // Three cases: the number of the last hit, 0 for a campaign without results, or nothing when
    // there are results but no number for this message. In the last case the header is left out.
    const std::optional<int64_t> known = LastKnownHit(request_.CampaignFolder, request_.CampaignId);
    const std::vector<std::string> answer = Command("GetResults", request_.CampaignId, DownloadCode::NoResultsAnswer,
                                                    known ? KnownHitHeader + (": " + std::to_string(*known)) : "");
    // Such an answer doesn't end the run. Its first line is kept as the error text, and the empty
    // name then means that there are no hits.
    if (answer.size() != 3) result_.ErrorText = answer.empty() ? "" : answer[0];
    return FileOfHits(answer);
  }

  /// Of a message that the campaign has given up. When it fails, the hits wait at the service for the next time.
  void TakeUnsubscriptions(const TFormerMessage &message) {
    try {
      const std::string name = FileOfHits(Command("GetResults", message.Id, DownloadCode::NoResultsAnswer));
      if (name.empty()) return;
      const TUrlParts server = ParseURL(account_.DnlUrl);
      // Without a file name the hits come back as text: they never become the campaign's delivered
      // file, which would count them in its results.
      const std::string hits = Ask(server, server.Path + name, DownloadCode::NotDownloaded);
      result_.Counters.Unsubscribed +=
          MergeUnsubscriptions(UnsubscribeRulesOf(request_.CampaignFolder), request_.Places, hits, message);
      // Only after the unsubscriptions are merged, as the service gives the hits up with this.
      Command("DelResults", message.Id, DownloadCode::NoDeletionAnswer);
    } catch (const TEnd &end) {
      // Only a stop ends the whole run. After any other failure the texts are cleared, so that a
      // later step's failure isn't reported with the words of this one.
      if (end.Code == DownloadCode::Stopped) throw;
      result_.ErrorText.clear();
      result_.NoAnswer.clear();
      result_.IsServiceFailing = false;
    }
  }

  // The file gets the name that Run and MergeNewResults look for, so the hits are still there when
  // the merge fails.
  void Download(const std::string &name) {
    job_.StepNumber = 1004;
    job_.Say(Loc("qsCheckTrackingDownload"));
    const TUrlParts server = ParseURL(account_.DnlUrl);
    Ask(server, server.Path + name, DownloadCode::NotDownloaded, request_.CampaignFolder + ResultsFile::Delivered);
  }

  void Merge(const std::string &message = "") {
    job_.StepNumber = 1005;
    job_.Say(Loc("qsCheckTrackingMerge"));
    // The merge returns a whole set of counters, which replaces the present one. With 2 people
    // from the steps before and 3 from the merge, 5 remain.
    const int before = result_.Counters.Unsubscribed;
    result_.Counters = MergeNewResults(request_.CampaignFolder, request_.Places, &job_, message);
    result_.Counters.Unsubscribed += before;
    result_.IsMerged = true;
    job_.StepNumber = 1006;
  }

  // Throws unless the service confirms with exactly one line. The note about the owed deletion
  // then stays, and the next run tries again.
  void DeleteDelivered() {
    // The campaign may have another message by now: the hits of that one aren't in its results yet.
    const std::string id = Trim(ReadFileIfExists(request_.CampaignFolder + CampaignFile::OwedDeletion).value_or(""));
    const std::vector<std::string> answer =
        Command("DelResults", id.empty() ? request_.CampaignId : id, DownloadCode::NoDeletionAnswer);
    if (answer.size() != 1 || !EqualNoCase(answer[0], "DelResults : OK.")) {
      result_.ErrorText = answer.empty() || answer[0].empty() ? "DelResults : No Answer" : answer[0];
      throw TEnd{DownloadCode::NotDeleted};
    }
    DeleteFile(request_.CampaignFolder + CampaignFile::OwedDeletion);
  }

  // Sends Unsubscriptions, the clicks that unsubscribe, and not Unsubscribed, the people who were
  // new to the blacklists. When it fails, NoStatisticsAnswer is still reported as success, as the
  // results are stored.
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
  TDownloadTrackingJob request_;
  TDownloadTrackingResult &result_;
  TAccountAnswer account_;
};

} // namespace

TJobHandle StartDownloadTrackingResults(TJobs &jobs, TDownloadTrackingJob request,
                                        TJobCallbacks<TDownloadTrackingResult> callbacks) {
  // The job owns the request from here on, so the caller's may go. An exception other than TEnd or
  // a stop leaves Code at its default, Failed.
  return jobs.Start<TDownloadTrackingResult>(
      [request = std::move(request)](TJob &job, TDownloadTrackingResult &result) {
        job.StepNumber = 1000;
        try {
          TDownload(job, request, result).Run();
          result.Code = DownloadCode::Done;
        } catch (const TEnd &end) {
          result.Code = end.Code;
        } catch (const EAbort &) {
          // The merge throws EAbort when its progress is refused. The exception goes on in either
          // case; only the code tells a stop from a failure.
          if (job.Stop().stop_requested()) result.Code = DownloadCode::Stopped;
          throw;
        }
      },
      std::move(callbacks));
}

TDownloadTrackingJob RequestToService(const TSession &session, const TTrackingActions &tracking) {
  return {.Places = {session.Folders.Blacklists, session.Folders.ApplicationData()},
          .TimeOut = session.Options.TimeOut_Com,
          .Proxy = TProxyAuthenticate::InitProxyAuthenticate(session.Folders.ApplicationData()).Authenticate(),
          .Secret = tracking.Secret()};
}

// Takes the ids from the open preferences. If the file on disk has another id when the job runs,
// TakeMessageOfNow prefers that one.
TDownloadTrackingJob DownloadOfOpenCampaign(const TSession &session, const TTrackingActions &tracking) {
  const TCampaignPreferences &preferences = session.Campaign.Preferences;
  TDownloadTrackingJob request = RequestToService(session, tracking);
  request.WithOthers = true;
  request.CampaignId = preferences.Tracking.Id;
  request.CampaignFolder = session.Campaign.Folder;
  request.Former = ReadFormerMessages(preferences.Tracking.FormerIds);
  request.StatId = preferences.StatId;
  return request;
}

std::optional<TDownloadTrackingJob> DownloadOfCampaign(const TSession &session, const TTrackingActions &tracking,
                                                       const std::string &campaignFolder) {
  const TIni preferences = TIni::FromFile(FindWhateverCase(campaignFolder + CampaignFile::Preferences));
  const std::string id = preferences.ReadString("Tracking", "IDCMP");
  const std::vector<TFormerMessage> former = ReadFormerMessages(preferences.ReadString("Tracking", "FormerIDs"));
  // Former messages alone are enough for a request, because their unsubscriptions can still be
  // asked for.
  if ((id.empty() || id == "-") && former.empty()) return std::nullopt; // it was never followed
  TDownloadTrackingJob request = RequestToService(session, tracking);
  request.CampaignId = id;
  request.CampaignFolder = campaignFolder;
  request.Former = former;
  request.StatId = preferences.ReadString("Others", "StatID");
  return request;
}

// A present or a former message is enough for an empty answer. Otherwise the text depends on
// whether tracking is switched on: not sent yet, or not followed.
std::string WhyNoResults(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  if (!campaign.IsOpen()) return Loc("qsNoResultsNoCampaign");
  if (!campaign.Preferences.Tracking.Id.empty() || !campaign.Preferences.Tracking.FormerIds.empty()) return "";
  return Loc(campaign.Content.TrackingActive ? "qsNoResultsNotSent" : "qsNoResultsNotTracked");
}

std::string WhyNoneWillCome(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  const bool isFollowed = campaign.Content.TrackingActive;
  if (isFollowed && campaign.Preferences.StartSendCmp.empty()) return "";
  const std::string why = WhyNoResults(session);
  return why.empty() && !isFollowed ? Loc("qsNoResultsNotTracked") : why; // a test before the send was, perhaps
}

/// Nothing for hits that didn't come.
static std::string TextOf(const TMergeCounters &counters, const char *hits) {
  std::string text;
  if (counters.Hits > 0) text += "\n\n" + LocFormat(hits, counters.Opens, counters.Clicks);
  // With 5 unsubscriptions of which 3 people were new, both numbers are told; with none new, only
  // the 5.
  if (counters.Unsubscribed > 0)
    text += "\n\n" + LocFormat("qsNewUnsubscriptions", counters.Unsubscriptions, counters.Unsubscribed);
  else if (counters.Unsubscriptions > 0) // the blocklists knew them
    text += "\n\n" + LocFormat("qsKnownUnsubscriptions", counters.Unsubscriptions);
  return text;
}

TDownloadReport ReportOfRebuild(const TMergeCounters &counters) {
  if (counters.Hits == 0) return {Loc("qsNothingToRebuild"), true};
  return {Loc("qsTrackingRebuilded") + TextOf(counters, "qsAllHits"), true};
}

TDownloadReport ReportOf(const TDownloadTrackingResult &result) {
  // A "|" in the text becomes a line break.
  const auto error = [&](const std::string &text) {
    return TDownloadReport{Replace(LocFormat("qsTrackingError", text), "|", "\n")};
  };
  // Asked first, so that neither an owed deletion that failed nor a stop after the merge hides
  // that the results are there.
  if (result.IsMerged || result.Code == DownloadCode::Done || result.Code == DownloadCode::NoStatisticsAnswer)
    return {Loc("qsTrackingDownloaded") + TextOf(result.Counters, "qsNewHits"), true};
  // Before the switch: a status such as 503 for GetResults is told in the service's own words
  // instead of as an error of that command.
  if (result.IsServiceFailing)
    return {Trim(result.NoAnswer + "\n\n" + result.ErrorText)}; // whoever looks after it wants the status
  switch (result.Code) {
  case DownloadCode::Done:
  case DownloadCode::NoStatisticsAnswer: break;
  case DownloadCode::NothingNew: return {Loc("qsTrackingEmpty") + TextOf(result.Counters, "qsNewHits"), true};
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
