// Brings "GeoTrackingActions.dat" of the application-data folder, which tells what people did with the program, to the
// online service, together with the ids of the open campaign. The file goes when the service has it; else the next start
// tries again.
#pragma once
#include "online/NetworkJobs.h"
#include "workspace/Workspace.h"

class TUsageUpload {
public:
  explicit TUsageUpload(TWorkspace &workspace) : workspace_(workspace) {}
  /// Does nothing without such a file, or when the account service hasn't told where to bring it.
  void UploadActionsIfNecessary();
  bool Running() const { return job_.Running(); }

private:
  TWorkspace &workspace_;
  TJobHandle job_;
};
