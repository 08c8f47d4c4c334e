// Which campaign a routing id belongs to. The routing platform knows a campaign by one id for each of its sessions.
//
// "Tovarelle 3.db" of the application-data folder, an SQLite file, table IdKdwToIdTovarelle: idKDW, the routing id, and
// idTovarelle, the campaign's. A routing id belongs to one campaign for ever.
#pragma once
#include "shared/Database.h"
#include <memory>
#include <string>
#include <string_view>

class TAbusesIDSQlite {
public:
  static constexpr const char *FileName = "Tovarelle 3.db";

  /// Opens or makes it. No call throws: without a database nothing is found.
  bool CreateDBFile(const std::string &path);
  /// False when the routing id is there already.
  bool AddEntry(std::string_view routingId, std::string_view campaignId);
  /// The routing id itself when nobody knows its campaign.
  std::string GetIDTovarelle(std::string_view routingId) const;
  bool HasEntries() const;

private:
  std::unique_ptr<TDatabase> database_;
};

/// Records the campaign's routing ids, separated by ";". Returns how many were new.
int AppendIDsToDB(const std::string &applicationData, std::string_view campaignId, std::string_view ids);
/// The same with those in "HistoKDW.ini" of the campaign, whose sections they name.
int AppendIDsHistoKDWToDB(const std::string &applicationData, std::string_view campaignId,
                          const std::string &campaignFolder);
/// Both for every campaign below the folder, with what their settings say. True when something was ever sent by the
/// platform.
bool AppendIDsOfAllToDB(const std::string &applicationData, const std::string &campaignsFolder);
