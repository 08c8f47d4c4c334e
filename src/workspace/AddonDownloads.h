// Keeps two data files of the application-data folder as new as the online service has them, asking once a day:
//
//   BouncesDef.dat              what the codes of bounces mean; the answer ends with "|COK"
//   ModerationRejectCauses.dat  why the platform refused a campaign: a section a language, texts by number
//
// Only an answer that can be read as such a file replaces the one that is there. "Options.Ini" [AddonsDownload] keeps,
// under "BouncesDef2" and "ModerationRejectCauses", when the service changed the file (UTC) and the day of the last
// check: "yyyymmddhhnnss¤yyyymmdd". Older versions wrote days since 1899 with a decimal point, "40210.5¤40211.0", and
// "BouncesDef".
#pragma once
#include "online/AddonDownload.h"
#include "workspace/Workspace.h"
#include <vector>

/// Reads a value of [AddonsDownload]. No dates for what is none.
void GetAddonLastDates(std::string_view value, TDateTime &fileDate, TDateTime &checkDate);

/// The causes of bounces in the application-data folder are those that the company's own service hands out.
bool HasCausesOfService(const std::string &applicationData);

class TAddonDownloads {
public:
  explicit TAddonDownloads(TWorkspace &workspace) : workspace_(workspace) {}
  /// Does nothing before the account service has told where the files are, and while a check runs.
  void DownloadAddons();
  bool Running() const { return !addons_.empty(); }

private:
  struct TDownloadAddonInfos {
    std::string AddonName;
    TDateTime FileDate = {}, CheckDate = {};
    bool Done = false;
    TJobHandle Job = {};
  };
  void AddDownload(const TIni &options, const std::string &name);
  void LaunchDownloadIfNecessary(TDownloadAddonInfos &addon);
  void DownloadAddonEndJob(TDownloadAddonInfos &addon, const TDownloadAddonResult &result);
  /// False when it is no such file, or can't be written: the next check asks for it again.
  bool Store(const std::string &name, std::string_view body);
  bool AllAddonsDownloaded() const;
  void WriteDownloadAddonDates();
  void EndCheck();

  TWorkspace &workspace_;
  std::vector<TDownloadAddonInfos> addons_; // of the check that runs
};
