/*
 * Lists the campaigns of a folder with the ids from their settings, and tells when a folder was
 * born. Names are collected first, then the entries are filled in parallel, and at last the links
 * within the folder are dropped. An entry whose files can't be read stays in the list with what
 * was read until then.
 */
#include "session/CampaignFolders.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/Record.h"
#include "shared/EachAtOnce.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/StoredPaths.h"
#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>

/// File managers make links: one to another campaign of the folder is no second one.
static bool LeadsBeside(const std::filesystem::path &campaign) {
  std::error_code error;
  // Only a link whose target has the same parent folder is left out; one that leads to a campaign
  // elsewhere still counts.
  return std::filesystem::is_symlink(campaign, error) &&
         std::filesystem::equivalent(std::filesystem::canonical(campaign, error).parent_path(), campaign.parent_path(),
                                     error);
}

std::vector<TCampaignFolder> CampaignFolders(const std::string &campaignsFolder) {
  constexpr size_t threads = 16; // on a share each waits for the server: they wait together
  std::vector<TCampaignFolder> campaigns;
  for (TSubFolder &folder : GetFolders(campaignsFolder)) // hidden ones hold what the program notes about campaigns
    if (!folder.name.starts_with('.')) campaigns.push_back({.Name = std::move(folder.name)});
  // Each call writes only to its own element, and the vector keeps its size meanwhile. So an
  // unwanted entry just clears its name here and is erased after all have ended.
  EachAtOnce(campaigns.size(), threads, [&](size_t i) {
    TCampaignFolder &campaign = campaigns[i];
    if (LeadsBeside(campaignsFolder + campaign.Name)) return campaign.Name.clear();
    try {
      const TIni settings =
          TIni::FromFile(FindWhateverCase(campaignsFolder + campaign.Name + "/" + CampaignFile::Preferences));
      campaign.CampaignId = settings.ReadString("Others", "CampaignID");
      campaign.TrackingId = settings.ReadString("Tracking", "IDCMP");
      campaign.FormerMessages = settings.ReadString("Tracking", "FormerIDs");
      campaign.SignatureId = settings.ReadString("Others", "SigID");
      campaign.WebCopyId = settings.ReadString("Others", "WCID");
      campaign.SentFor = settings.ReadString("Others", "SentFor");
      campaign.RecordId = RecordIdOf(campaignsFolder + campaign.Name + "/");
      campaign.SentWords =
          ReadFileIfExists(RecordPlacesOf(campaignsFolder + "-/", campaign.RecordId).Shared + SentWordsFile)
              .value_or(settings.ReadString("Others", "SentWords"));
      // "ab12 7 9" becomes "ab12". Without a blank, find gives npos, and min keeps the whole text.
      campaign.SentWords.resize(std::min(campaign.SentWords.find(' '), campaign.SentWords.size()));
    } catch (const ETovarelle &) {
      // It is only looked at.
    }
  });
  std::erase_if(campaigns, [](const TCampaignFolder &campaign) { return campaign.Name.empty(); });
  return campaigns;
}

int64_t BirthOf(const std::string &folder) {
  struct statx info;
  // The call can succeed where the disk keeps no birth time; the mask tells whether the field was
  // filled.
  if (statx(AT_FDCWD, folder.c_str(), 0, STATX_BTIME, &info) != 0 || !(info.stx_mask & STATX_BTIME)) return 0;
  return info.stx_btime.tv_sec * 1'000'000'000 + info.stx_btime.tv_nsec;
}
