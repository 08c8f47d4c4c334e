/*
 * Finds stored campaigns whose folders now say more than the store does. The states known to the
 * store are read first, then each folder's settings and results are checked, and a TResultsState
 * made from them is compared with the known one. Keep writes the state that later comparisons go
 * by.
 */
#include "crm/LaterHits.h"
#include "base/Errors.h"
#include "base/FileStamp.h"
#include "campaign/CampaignFiles.h"
#include "campaign/CampaignPreferences.h"
#include "campaign/MessageContent.h"
#include "crm/CRM.h"
#include "reports/Unsubscribed.h"
#include "shared/Ini.h"
#include "shared/StoredPaths.h"

TResultsState TResultsState::Of(const std::string &campaignFolder, const TUnsubscribeJudge &judge) {
  TResultsState state{.Size = TFileStamp::Of(campaignFolder + CampaignFile::TrackingResults).Size, .Doubtful = {}};
  const std::vector<TRecipientKey> people = judge.Unconfirmed ? judge.Unconfirmed() : std::vector<TRecipientKey>();
  // The sum is the same in whatever order the people come, so the text changes only with the
  // people themselves. Three people whose First is 10, 20 and 5 give "3-35". The sum is unsigned
  // and simply wraps when it overflows.
  uint64_t sum = 0;
  for (const TRecipientKey &person : people) sum += person.First;
  if (!people.empty()) state.Doubtful = std::to_string(people.size()) + "-" + std::to_string(sum);
  return state;
}

void TResultsState::Keep(TDatabase &database, int64_t campaign) const {
  database.Prepare("INSERT OR REPLACE INTO RELEVE(IDCa, Taille, Doutes) VALUES(?, ?, ?)").Run(campaign, Size, Doubtful);
}

/// Whether the folder still holds the results of this sending, and more of them.
static bool HasLaterHits(const std::string &folder, const std::string &id, const std::string &sent,
                         const TResultsState &known, const std::string &blacklistsFolder) {
  try {
    TCampaignPreferences settings;
    TMessageContent content;
    settings.LoadPreferencesIni(TIni::FromFile(FindWhateverCase(folder + CampaignFile::Preferences)), content);
    // A folder may have been used for another campaign or sent again since, so both the id and the
    // start must fit. The stored date may be a shorter form of the start, hence starts_with; for
    // NeverSent the id alone decides.
    if (settings.CampaignId != id || (sent != TCRM::NeverSent && !settings.StartSendCmp.starts_with(sent)))
      return false;
    const auto unconfirmed = [&] { return UnconfirmedPeople(settings.Letter(), blacklistsFolder); };
    // Of looks only at Unconfirmed, so the clicks can stay empty.
    return TResultsState::Of(folder, {.Clicks = {{}, {}, false}, .Unconfirmed = unconfirmed}).IsLaterThan(known);
  } catch (const ETovarelle &) {
    return false; // deleted, or on a disk that is missing just now
  }
}

std::vector<std::string> FoldersWithLaterHits(TCRM &crm,
                                              const std::function<std::string(const std::string &id)> &folderOf,
                                              const std::string &blacklistsFolder) {
  struct TStored {
    std::string Id, Sent;
    TResultsState Known;
  };
  std::vector<TStored> campaigns; // first, so that colleagues can write while the folders are read
  crm.Succeeds([&] {
    // The LEFT JOIN keeps campaigns that have no row in RELEVE.
    TStatement all = crm.Database().Prepare(
        "SELECT CampagneID, DateEnvoi, Taille, Doutes FROM CAMPAGNE LEFT JOIN RELEVE USING(IDCa)");
    for (bool more = all.Run(); more; more = all.Next())
      campaigns.push_back(
          {std::string(all.Text(0)), std::string(all.Text(1)), {all.Number(2), std::string(all.Text(3))}});
  });
  std::vector<std::string> folders;
  for (const auto &[id, sent, known] : campaigns)
    if (const std::string folder = folderOf(id); HasLaterHits(folder, id, sent, known, blacklistsFolder))
      folders.push_back(folder);
  return folders;
}
