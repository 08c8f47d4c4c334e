// The campaigns of a folder, as they are offered for opening, copying and deleting.
#pragma once
#include "shared/Dates.h"
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

class TAsk;

struct TCampaignEntry {
  std::string Name;
  TDateTime Date; // when it was made; none when its id doesn't tell
};

/// Sorted by name, without the campaign in the excluded folder.
std::vector<TCampaignEntry> GetCampaigns(const std::string &campaignsFolder, const std::string &excludedFolder = "");
/// The same for who shows them: the person sees that a slow share is being read.
std::vector<TCampaignEntry> GetCampaigns(TAsk &ask, const std::string &campaignsFolder);

/// Of a folder that can't be written to, as a colleague's may be: says what doesn't go there. False when there is nothing to see,
/// as where a disk is away.
bool MayLookAtCampaigns(TAsk &ask, const std::string &campaignsFolder);
/// Whoever may only look at the campaigns needs no more of the folders that belong to them.
bool MayLookInto(const std::string &folder);

/// The archived ones, by the names of their files without ".tvz".
std::vector<TCampaignEntry> GetArchives(const std::string &archivesFolder);
bool isThereArchives(const std::string &archivesFolder);

/// What a list tells of the chosen campaign. Nothing but the size is known of one without settings.
struct TCampaignSummary {
  int64_t Size = 0; // bytes
  std::optional<int> DestCount, SendCount;
  TDateTime FirstSend, Planned; // the one or the other
  bool Tracked = false;
};
/// Of a folder or an archive. Belongs on a worker: who was reached is counted.
TCampaignSummary SummaryOf(const std::string &campaign);
/// The same as the summary tells, at once.
bool IsTracked(const std::string &campaign);
