// Old campaigns go into the archive by themselves, so that people keep as many in sight as they want.
#pragma once
#include "shared/Ask.h"
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

/// When there is an archive of the campaign's name already. As "AutoSaveAction" counts them.
enum class ArchiveAction { Replace = 0, Number = 1, Leave = 2 };

struct TOldCampaignRules {
  std::string Campaigns, Archives; // folders
  int Kept = 0;                    // campaigns that stay, beside the open ones
  ArchiveAction Action = ArchiveAction::Leave;
  std::vector<std::string> Open;   // folders of campaigns that are open, or about to be: they neither go nor count
  std::vector<std::string> Wanted; // names of those whose results people have chosen to follow: they stay, and count
};

struct TOldCampaigns {
  std::vector<std::string> Names;   // the oldest first
  std::vector<std::string> Ignored; // those that ArchiveAction::Leave keeps here
};
/// A campaign is as old as its newest file; one that came back from the archive, as its return.
TOldCampaigns FindOldCampaigns(const TOldCampaignRules &rules);

/// The file for a campaign. A number at the end of its name is counted on: "Spring (4)" becomes "Spring (5)".
std::string ArchiveFor(const std::string &archivesFolder, const std::string &name, ArchiveAction action);

/// Another campaign's archive of that name is never replaced: then the new one gets a number.
ArchiveAction SafeAction(const TOldCampaignRules &rules, const std::string &name);
