// What the online service has to say when the program starts: a notice for everybody, and the news of a version, once
// after each change to another one. Both come from the company; mostly there is nothing.
#pragma once
#include "jobs/Jobs.h"

class TWorkspace;

class TStartNews {
public:
  explicit TStartNews(TWorkspace &workspace) : workspace_(workspace) {}
  /// After the account service has answered. Opens dialogs, so it is called from posted code.
  void Show();

private:
  void ShowNewsOfVersion();
  TWorkspace &workspace_;
  TJobHandle request_;
};
