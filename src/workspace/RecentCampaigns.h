// The campaigns that were open lately, the latest first. "Campaigns.ini" of the application-data folder:
// [RecentCampaigns] 0=folder, 1=folder ...
#pragma once
#include <string>
#include <vector>

class TRecentCampaigns {
public:
  /// Folders that are gone are left out.
  void MruCampaignsLoad(const std::string &applicationData);
  const std::vector<std::string> &Folders() const { return folders_; }

  // Each change is stored at once; while the application-data folder can't be written nothing is.
  void MruCampaignsAdd(const std::string &folder);
  void MruCampaignsDelete(const std::string &folder);
  /// The campaigns folder is another now: those that moved with it are followed.
  void MruUpdateFolders(const std::string &oldRoot, const std::string &newRoot);

private:
  void MruCampaignsSave() const;
  std::string applicationData_;
  std::vector<std::string> folders_;
};
