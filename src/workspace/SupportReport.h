// What the support needs to know of this program and its campaign, sent under a code that the support gave the person.
#pragma once
#include "workspace/Workspace.h"

class TSupportReport {
public:
  explicit TSupportReport(TWorkspace &workspace) : workspace_(workspace) {}
  /// Asks for the code, and tells whether the report has arrived. May run again while the former one is on its way.
  void SendWithCode();

private:
  std::string Query(const std::string &code) const;
  TWorkspace &workspace_;
  TJobHandle request_;
};
