/*
 * Appends one line of three quoted fields to a campaign's journal, and does nothing when the
 * folder is missing.
 */
#include "sending/SendJournal.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "shared/Logs.h"
#include "shared/Strings.h"
#include <utility>

void TSendJournal::Write(const std::string &campaignFolder, std::string_view people, std::string_view subject,
                         std::string_view result) {
  const std::string file = campaignFolder + CampaignFile::Journal;
  if (campaignFolder.empty() || !DirectoryExists(campaignFolder)) return;
  // The first call that finds the folder may create the file. After that, a missing file stays
  // missing.
  if (std::exchange(hasBegun_, true) && !FileExists(file)) return; // nobody makes a deleted campaign anew
  const auto quoted = [](std::string_view text) { return "\"" + Replace(text, "\"", "'") + "\""; };
  WriteLog(file, quoted(people) + "," + quoted(subject) + "," + quoted(result));
}
