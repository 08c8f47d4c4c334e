// Collects the complaints that came since the last time from the online service into the list of complaints.
//
// The service answers with a tag, which the next request brings back, and a line for each complaint. The tag is kept
// only when the list is saved: what got lost on the way is asked for again.
#pragma once
#include "deliverability/BounceCollection.h"

struct TAbusesRequest {
  std::string ApplicationData, BlacklistsFolder;
  std::string Account; // who asks
  int TimeOut = 15000; // milliseconds
  TCredentials Proxy = {};
  std::string Secret = {}; // of the online service
  std::shared_ptr<TSilentServers> Silent = {};
};

/// Found counts new rows, Examined the complaints received.
using TAbusesResults = TBouncesResults;

/// Blocks. Throws ETovarelle when the list can't be written, EAbort when it was stopped.
TAbusesResults AskForAbuses(const TAbusesRequest &request, std::stop_token stop = {});
[[nodiscard]] TJobHandle DownloadAbuses(TJobs &jobs, TAbusesRequest request, TJobCallbacks<TAbusesResults> callbacks);
