#include "online/NetworkJobs.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "shared/Loc.h"
#include "shared/Strings.h"

void ConnectToJob(THttpParams &request, TJob &job) {
  request.Stop = job.Stop();
  request.OnProgress = [&job](int64_t done, int64_t total, std::string_view marker, bool &cancel) {
    if (!marker.empty()) job.Say(marker);
    cancel = !job.Step(done, total);
  };
}

void ConnectToJob(TRequestHttpParams &request, TJob &job) {
  ConnectToJob(static_cast<THttpParams &>(request), job);
  request.OnCredentials = [&job](TCredentials &login, bool) { return job.AskCredentials(login); };
}

void CheckFiltered(const THttpParams &request, TJob &job) {
  if (request.Filtered) job.Fail(Loc(request.Content));
}

std::string WithCrLf(const std::string &text) {
  return text.find("\r\n") == std::string::npos ? Replace(text, "\n", "\r\n") : text;
}

namespace {

/// `post` moves the step on, up to `lastStep` when the exchange was carried out.
template <class TParams>
void PostInJob(TJob &job, TParams &request, THttpAnswer &answer, int firstStep, int lastStep,
               int (*post)(TParams &, int &)) {
  job.StepNumber = firstStep;
  ConnectToJob(request, job);
  answer.Status = post(request, job.StepNumber);
  CheckFiltered(request, job);
  if (job.StepNumber != lastStep) throw ETovarelle("PostError");
  answer.Answer = request.Content;
}

} // namespace

TJobHandle HttpPost(TJobs &jobs, TPostHttpParams request, TJobCallbacks<THttpAnswer> callbacks) {
  return jobs.Start<THttpAnswer>(
      [request = std::move(request)](TJob &job, THttpAnswer &answer) mutable {
        PostInJob(job, request, answer, 4001, 4200, &PostHttp);
      },
      std::move(callbacks));
}

TJobHandle TestUrl(TJobs &jobs, TTestUrlJob request, TJobCallbacks<TTestUrlResult> callbacks) {
  return jobs.Start<TTestUrlResult>(
      [request = std::move(request)](TJob &job, TTestUrlResult &result) {
        job.StepNumber = 6000;
        result.Url = request.Url;
        TRequestHttpParams params;
        params.SetAddress(ParseURL(request.Url));
        params.Timeout = request.TimeOut;
        params.Proxy = request.Proxy;
        params.ServiceSecret = request.Secret;
        params.LocalServers = request.LocalServers;
        params.FollowRedirects = request.FollowRedirects;
        params.UseCache = request.UseCache;
        ConnectToJob(params, job);
        job.StepNumber = 6002;
        result.Status = RequestHttp(params);
        job.StepNumber = 6003;
        result.Redirect = params.Location;
        if (result.Status > 1000) {
          result.ErrorNumber = params.ErrorNumber;
          result.ErrorText = params.ErrorText;
          return;
        }
        result.Answer = WithCrLf(params.Content);
        if (!request.NoHeaders) result.Answer = params.ResponseHeaders + result.Answer;
        CheckFiltered(params, job);
      },
      std::move(callbacks));
}
