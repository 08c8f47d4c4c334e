// Fetches "WorkOptions.ini" from the service, once a day: the values of TOptions that the service sets. The day of the
// last success is kept in "Options.Ini" [DNL] "WorkOptions", "yyyymmdd".
#pragma once
#include "online/NetworkJobs.h"
#include "workspace/Workspace.h"

class TWorkOptionsDownload {
public:
  explicit TWorkOptionsDownload(TWorkspace &workspace) : workspace_(workspace) {}
  /// Does nothing when it was fetched today. Without an answer everything stays, and the next call tries again.
  void Start();
  bool Running() const { return job_.Running(); }

private:
  void Take(const TTestUrlResult &answer);
  TWorkspace &workspace_;
  TJobHandle job_;
};
