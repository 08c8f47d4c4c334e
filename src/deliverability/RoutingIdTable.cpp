/*
 * Keeps an SQLite table that leads from a routing id to its campaign, and fills it from given ids
 * or from the campaigns' files. CreateDBFile has to come first: until it succeeds, the other
 * methods answer as if the table were empty. AppendIDsToDB records the ids of one campaign, while
 * AppendIDsOfAllToDB first reads the files of all campaigns on several threads and then writes to
 * the table on one.
 */
#include "deliverability/RoutingIdTable.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "shared/EachAtOnce.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"

bool TAbusesIDSQlite::CreateDBFile(const std::string &path) try {
  database_ = std::make_unique<TDatabase>(path, 2000);
  if (database_->Prepare("SELECT 1 FROM sqlite_master WHERE type='table' AND name='IdKdwToIdTovarelle'").Run())
    return true;
  database_->Execute("CREATE TABLE IdKdwToIdTovarelle (idKDW VARCHAR(10) NOT NULL ON CONFLICT FAIL,idTovarelle "
                     "VARCHAR(12) NOT NULL ON CONFLICT FAIL,CONSTRAINT [] PRIMARY KEY (idKDW));");
  return true;
} catch (const ETovarelle &) {
  // Without the reset a database that opened but couldn't get its table would stay in use. The
  // other methods test this pointer.
  database_.reset();
  return false;
}

bool TAbusesIDSQlite::AddEntry(std::string_view routingId, std::string_view campaignId) try {
  if (!database_) return false;
  // The primary key on idKDW makes a second insert of the same routing id fail, so the campaign
  // recorded first keeps it.
  database_->Prepare("INSERT INTO IdKdwToIdTovarelle (idKDW, idTovarelle) VALUES (?, ?)").Run(routingId, campaignId);
  return true;
} catch (const ETovarelle &) { // it is there already
  return false;
}

std::string TAbusesIDSQlite::GetIDTovarelle(std::string_view routingId) const try {
  if (database_) {
    TStatement find = database_->Prepare("SELECT idTovarelle FROM IdKdwToIdTovarelle WHERE idKDW = ?");
    if (find.Run(routingId)) return std::string(find.Text(0));
  }
  return std::string(routingId);
} catch (const ETovarelle &) {
  return std::string(routingId);
}

bool TAbusesIDSQlite::HasEntries() const try {
  return database_ && database_->Prepare("SELECT 1 FROM IdKdwToIdTovarelle").Run();
} catch (const ETovarelle &) {
  return false;
}

int AppendIDsToDB(const std::string &applicationData, std::string_view campaignId, std::string_view ids) {
  TAbusesIDSQlite table;
  if (!table.CreateDBFile(applicationData + TAbusesIDSQlite::FileName)) return 0;
  int added = 0;
  // AddEntry gives true or false, added as 1 or 0: an id that is known already, or comes twice in
  // the list, doesn't count again.
  for (const std::string &id : ParseTokens(ids, ";")) added += table.AddEntry(id, campaignId);
  return added;
}

/// Joined by ";".
static std::string IdsOfSessions(const std::string &campaignFolder) {
  const std::string sessions = FindWhateverCase(campaignFolder + CampaignFile::FinishedSessions);
  std::string ids;
  for (const std::string &id : TIni::FromFile(sessions).Sections()) ids += id + ";";
  return ids;
}

int AppendIDsHistoKDWToDB(const std::string &applicationData, std::string_view campaignId,
                          const std::string &campaignFolder) {
  const std::string ids = IdsOfSessions(campaignFolder);
  return ids.empty() ? 0 : AppendIDsToDB(applicationData, campaignId, ids);
}

bool AppendIDsOfAllToDB(const std::string &applicationData, const std::string &campaignsFolder) {
  TAbusesIDSQlite table;
  if (!table.CreateDBFile(applicationData + TAbusesIDSQlite::FileName)) return false;
  constexpr size_t threads = 16; // on a share each waits for the server: they wait together
  const std::vector<TSubFolder> campaigns = GetFolders(campaignsFolder);
  std::vector<std::pair<std::string, std::string>> found(
      campaigns.size()); // the campaign's id, and those of its sessions
  // Each call writes only to its own element of `found`, which has its full size beforehand, so no
  // lock is needed. The table isn't touched here.
  EachAtOnce(campaigns.size(), threads, [&](size_t i) {
    const std::string folder = campaignsFolder + campaigns[i].name + "/";
    try {
      const TIni preferences = TIni::FromFile(FindWhateverCase(folder + CampaignFile::Preferences));
      std::string ids = preferences.ReadString("Routing", "IDs") + ";" + IdsOfSessions(folder);
      found[i] = {preferences.ReadString("Others", "CampaignID"), std::move(ids)};
    } catch (const ETovarelle &) {
      // The others are known all the same.
    }
  });
  bool wasRouted = table.HasEntries();
  for (const auto &[campaignId, ids] : found)
    for (const std::string &id : ParseTokens(ids, ";")) {
      wasRouted = true;
      // GetIDTovarelle gives back the id itself when it has no campaign, so equality means that it
      // is still free. An id without a campaign's id isn't recorded but still counts as routed.
      if (!campaignId.empty() && table.GetIDTovarelle(id) == id) table.AddEntry(id, campaignId);
    }
  return wasRouted;
}
