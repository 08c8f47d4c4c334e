#include "deliverability/RoutingIdTable.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <initializer_list>
#include <sqlite3.h>

namespace {

/// Runs one statement with its values bound. `first` gets the first column of the first row. The result is SQLite's.
int Run(sqlite3 *database, const char *sql, std::initializer_list<std::string_view> values,
        std::string *first = nullptr) {
  sqlite3_stmt *statement = nullptr;
  if (sqlite3_prepare_v2(database, sql, -1, &statement, nullptr) != SQLITE_OK) return SQLITE_ERROR;
  int place = 0;
  for (const std::string_view value : values)
    sqlite3_bind_text(statement, ++place, value.data(), static_cast<int>(value.size()), SQLITE_TRANSIENT);
  const int result = sqlite3_step(statement);
  if (result == SQLITE_ROW && first)
    if (const auto text = reinterpret_cast<const char *>(sqlite3_column_text(statement, 0))) *first = text;
  sqlite3_finalize(statement);
  return result;
}

} // namespace

void TAbusesIDSQlite::TClose::operator()(sqlite3 *database) const { sqlite3_close(database); }

bool TAbusesIDSQlite::CreateDBFile(const std::string &path) {
  sqlite3 *opened = nullptr;
  const int result = sqlite3_open(path.c_str(), &opened);
  database_.reset(opened);
  if (result != SQLITE_OK) {
    database_.reset();
    return false;
  }
  sqlite3_busy_timeout(opened, 2000);
  if (Run(opened, "SELECT 1 FROM sqlite_master WHERE type='table' AND name='IdKdwToIdTovarelle'", {}) == SQLITE_ROW)
    return true;
  return Run(opened,
             "CREATE TABLE IdKdwToIdTovarelle (idKDW VARCHAR(10) NOT NULL ON CONFLICT FAIL,idTovarelle VARCHAR(12) NOT "
             "NULL ON CONFLICT FAIL,CONSTRAINT [] PRIMARY KEY (idKDW));",
             {}) == SQLITE_DONE;
}

bool TAbusesIDSQlite::AddEntry(std::string_view routingId, std::string_view campaignId) {
  return database_ && Run(database_.get(), "INSERT INTO IdKdwToIdTovarelle (idKDW, idTovarelle) VALUES (?, ?)",
                          {routingId, campaignId}) == SQLITE_DONE;
}

std::string TAbusesIDSQlite::GetIDTovarelle(std::string_view routingId) const {
  std::string campaign(routingId);
  if (database_)
    Run(database_.get(), "SELECT idTovarelle FROM IdKdwToIdTovarelle WHERE idKDW = ?", {routingId}, &campaign);
  return campaign;
}

int AppendIDsToDB(const std::string &applicationData, std::string_view campaignId, std::string_view ids) {
  TAbusesIDSQlite table;
  if (!table.CreateDBFile(applicationData + TAbusesIDSQlite::FileName)) return 0;
  int added = 0;
  for (const std::string &id : ParseTokens(ids, ";")) added += table.AddEntry(id, campaignId);
  return added;
}

int AppendIDsHistoKDWToDB(const std::string &applicationData, std::string_view campaignId,
                          const std::string &campaignFolder) {
  const std::string sessions = campaignFolder + CampaignFile::FinishedSessions;
  if (!FileExists(sessions)) return 0;
  std::string ids;
  for (const std::string &id : TIni::FromFile(sessions).Sections()) ids += id + ";";
  return AppendIDsToDB(applicationData, campaignId, ids);
}
