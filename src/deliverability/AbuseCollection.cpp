/*
 * Sends one request with the account and the latest tag, adds the complaints of the answer to the
 * list and stores the new tag. Collect does this for both entries: AskForAbuses calls it directly
 * and lets its exceptions out, while DownloadAbuses runs it as a job and turns a stop into a text
 * in Error.
 */
#include "deliverability/AbuseCollection.h"
#include "base/Errors.h"
#include "deliverability/RoutingIdTable.h"
#include "deliverability/lists/CollectedRows.h"
#include "online/NetworkJobs.h"
#include "routing/RoutingServer.h"
#include "shared/Loc.h"
#include "shared/OptionsIni.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

namespace {

/// A web page of somebody in between is no answer of the service, though it comes with status 200.
bool IsTag(std::string_view line) { return !line.empty() && line.find_first_of(" \t<") == line.npos; }

void Merge(const TAbusesRequest &request, const std::string &answer, const TCampaignOfRouting &campaignOf,
           TAbusesResults &results) {
  const size_t end = answer.find('\n');
  const std::string tag = Trim(answer.substr(0, end));
  // Checked before the list or the tag changes, so a foreign page leaves both as they were.
  if (!IsTag(tag)) throw ETovarelle(Loc("qsAbusesUnreadable"));
  // An answer without a line break is a tag alone: no complaints, and the list isn't touched.
  const std::vector<std::string> lines =
      end == std::string::npos ? std::vector<std::string>() : ParseTokens(std::string_view(answer).substr(end), "\r\n");
  if (!lines.empty()) results.Found = AddAbusesToList(request.BlacklistsFolder, lines, campaignOf);
  results.Examined = static_cast<int>(lines.size());
  // Has to follow AddAbusesToList, whose exception skips it and leaves the old tag in force.
  SetLatestAbusesTag(request.ApplicationData, tag);
}

/// `params` say how the request is stopped.
void Collect(TRequestHttpParams &params, const TAbusesRequest &request, TAbusesResults &results) {
  TAbusesIDSQlite table;
  table.CreateDBFile(request.ApplicationData + TAbusesIDSQlite::FileName);
  // Holds `table` by reference and so mustn't outlive this call.
  const auto campaignOf = [&table](std::string_view routingId) { return table.GetIDTovarelle(routingId); };
  if (HaveToMakeJob(request.ApplicationData, DatedJob::RoutingIds)) {
    ConvertRoutingIds(request.BlacklistsFolder, campaignOf);
    // Noted after the conversion, so one that throws is due again at the next request.
    MemJobMade(request.ApplicationData, DatedJob::RoutingIds);
  }

  params.SetAddress(ParseURL(
      LocFormat("~abuseswebservice", UrlStr(request.Account), UrlStr(GetLatestAbusesTag(request.ApplicationData)))));
  params.Headers = "Accept-Encoding: gzip";
  params.Timeout = request.TimeOut;
  params.Proxy = request.Proxy;
  params.ServiceSecret = request.Secret;
  const int status = RequestHttp(params, request.Silent.get());
  // Comes before the status is judged, so that a stop isn't reported as a failed request.
  if (params.Stop.stop_requested()) throw EAbort();
  // For a filtered answer Content holds the key of a text, not the service's words.
  if (params.Filtered) results.Error = Loc(params.Content);
  else if (status == 200) Merge(request, params.Content, campaignOf, results);
  else results.Error = FailureText(status, params);
}

} // namespace

TAbusesResults AskForAbuses(const TAbusesRequest &request, std::stop_token stop) {
  TRequestHttpParams params;
  params.Stop = std::move(stop);
  TAbusesResults results;
  Collect(params, request, results);
  return results;
}

TJobHandle DownloadAbuses(TJobs &jobs, TAbusesRequest request, TJobCallbacks<TAbusesResults> callbacks) {
  return jobs.Start<TAbusesResults>(
      [request = std::move(request)](TJob &job, TAbusesResults &results) {
        try {
          TRequestHttpParams params;
          ConnectToJob(params, job);
          job.Say(Loc("qsAbusesRoutingInit"));
          Collect(params, request, results);
        } catch (const EAbort &) {
          results.Error = Loc("qsAbusesUserAbort");
        } catch (const ETovarelle &error) {
          if (job.StepNumber < 0) throw; // a message for the person
          results.Error = error.what();
        }
      },
      std::move(callbacks));
}
