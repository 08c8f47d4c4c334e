// Fetches a data file that the online service renews, when it has changed there. What came is only data in memory:
// whoever asked for it checks it before it becomes a file.
#pragma once
#include "jobs/Jobs.h"
#include "online/HttpClient.h"

struct TDownloadAddonJob {
  std::string Url = {};
  TDateTime IfModifiedSince = {}; // UTC, as LastModified told it; none: whatever the server has
  int TimeOut = 5000;
  TCredentials Proxy = {};
  std::string Secret = {}; // of the service
};

struct TDownloadAddonResult {
  int Status = 0;         // 304: it hasn't changed
  std::string Body;       // with status 200
  TDateTime LastModified; // UTC, with status 200
};

[[nodiscard]] TJobHandle DownloadAddon(TJobs &jobs, TDownloadAddonJob request,
                                       TJobCallbacks<TDownloadAddonResult> callbacks);
