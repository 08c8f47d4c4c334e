// Which campaign bears which id. Results, blacklists and archives name a campaign by its id; people know its folder.
//
// "CampaignIDs.ini" of the application-data folder: [CID] id=folder name.
#pragma once
#include "shared/Dates.h"
#include "shared/Ini.h"
#include <string>
#include <string_view>

/// Of a signature or a web copy: the minute, and letters that no colleague's has. Campaigns travel between computers, and
/// each of them has signatures of its own.
std::string NewItemId();

/// [Others] "CampaignID" of a campaign's "Preferences.ini"; empty without one.
std::string ReadCampaignDateFromINI(const std::string &settingsFile);

class TCampaignIds {
public:
  /// Reads the file and adds the campaigns of the folder, which may have come from elsewhere.
  void GenCIDDatabase(const std::string &applicationData, const std::string &campaignsFolder);

  /// A new id for a campaign.
  std::string GetCampaignID(TDateTime now = TDateTime::Now()) const;
  /// Records the pair, and writes the file when it is new.
  void AddCIDIfNeeded(std::string_view id, const std::string &campaignFolder);
  /// The id itself when nobody knows it.
  std::string GetCampaignNameFromCampaignID(std::string_view id) const;

private:
  std::string file_, campaignsFolder_;
  TIni ini_;
};
