// The exchanges with servers that the program starts as jobs: a post, the upload of a file, the test of an
// address. Each takes its request by value and answers through its callbacks on the interface thread.
#pragma once
#include "jobs/Jobs.h"
#include "online/HttpClient.h"

/// The status or an HttpResult, and the body.
struct THttpAnswer {
  int Status = 0;
  std::string Answer;
};

/// The job's own callbacks and Stop replace those of the request.
[[nodiscard]] TJobHandle HttpPost(TJobs &jobs, TPostHttpParams request, TJobCallbacks<THttpAnswer> callbacks);

struct TTestUrlJob {
  std::string Url = {};
  int TimeOut = 5000;
  TCredentials Proxy = {};
  std::string Secret = {};                        // of the online service, when the address is one of it
  std::optional<TLocalServers> LocalServers = {}; // as in THttpParams
  bool NoHeaders = true;                          // else the answer begins with the headers and an empty line
  bool FollowRedirects = true;
  bool UseCache = false;
};

struct TTestUrlResult {
  int Status = 0;
  std::string ErrorText; // for a status above 1000
  int ErrorNumber = 0;
  std::string Answer;   // its lines end with CR LF
  std::string Url;      // the one that was asked for
  std::string Redirect; // where the server sends to
};

[[nodiscard]] TJobHandle TestUrl(TJobs &jobs, TTestUrlJob request, TJobCallbacks<TTestUrlResult> callbacks);

/// What every job does with its request: progress, questions and the stop go through the job.
void ConnectToJob(THttpParams &request, TJob &job);
void ConnectToJob(TRequestHttpParams &request, TJob &job);
/// Ends the job with a message when a web filter answered instead of the server.
void CheckFiltered(const THttpParams &request, TJob &job);
/// Every LF becomes CR LF in a text that has none yet.
std::string WithCrLf(const std::string &text);
