#include "online/AddonDownload.h"
#include "message/MailDates.h"
#include "online/AnswerText.h"
#include "online/NetworkJobs.h"
#include <curl/curl.h>

namespace {

constexpr int64_t LargestAddon = 4 << 20;

/// What the server's clock said: in local time an hour of each autumn exists twice.
TDateTime ModifiedUtc(const std::string &headers) {
  const std::string date = HeaderValue(headers, "Last-Modified");
  const std::time_t seconds = date.empty() ? 0 : curl_getdate(date.c_str(), nullptr);
  return seconds > 0 ? TDateTime::FromUnixTime(int64_t{seconds} * 1000) : TDateTime();
}

} // namespace

TJobHandle DownloadAddon(TJobs &jobs, TDownloadAddonJob request, TJobCallbacks<TDownloadAddonResult> callbacks) {
  return jobs.Start<TDownloadAddonResult>(
      [request = std::move(request)](TJob &job, TDownloadAddonResult &result) {
        job.StepNumber = 2000;
        TRequestHttpParams params;
        params.SetAddress(ParseURL(request.Url));
        params.Timeout = request.TimeOut;
        params.Proxy = request.Proxy;
        params.ServiceSecret = request.Secret;
        params.LargestAnswer = LargestAddon;
        if (request.IfModifiedSince)
          params.Headers = "If-Modified-Since: " + HttpDateTime(request.IfModifiedSince.Milliseconds() / 1000);
        ConnectToJob(params, job);
        result.Status = RequestHttp(params);
        CheckFiltered(params, job);
        if (result.Status != 200) return;
        result.Body = std::move(params.Content);
        result.LastModified = ModifiedUtc(params.ResponseHeaders);
      },
      std::move(callbacks));
}
