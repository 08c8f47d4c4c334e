#include "launch/OldCampaigns.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignArchive.h"
#include "campaign/CampaignFiles.h"
#include "session/CampaignFolders.h"
#include "session/CampaignIds.h"
#include "shared/FileTrees.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>

namespace {

constexpr int64_t Day = int64_t{24} * 3600 * 1'000'000'000;

struct TAge {
  int64_t day, changed; // by the day: where all folders were copied to another disk, all are born on one day
  std::string name;
  auto operator<=>(const TAge &) const = default;
};

bool IsAmong(const std::vector<std::string> &texts, const std::string &text) {
  return std::ranges::any_of(texts, [&](const std::string &other) { return EqualNoCase(other, text); });
}

std::vector<TAge> ClosedCampaigns(const TOldCampaignRules &rules) {
  std::vector<TAge> campaigns;
  for (const TSubFolder &found : GetFolders(rules.Campaigns, "", true)) {
    const std::string folder = rules.Campaigns + found.name + "/";
    const bool isCampaign = FileExists(FindWhateverCase(folder + CampaignFile::Html));
    if (isCampaign && !IsAmong(rules.Open, folder))
      campaigns.push_back({std::max(found.changed, BirthOf(folder)) / Day, found.changed, found.name});
  }
  std::ranges::sort(campaigns);
  return campaigns;
}

/// "Spring (4)": "Spring" and 4; 0 without a number.
std::pair<std::string, int> SplitNumber(const std::string &name) {
  const size_t open = name.rfind(" (");
  int number = 0;
  if (open == std::string::npos || open == 0 || !name.ends_with(')')) return {name, 0};
  const char *const end = name.data() + name.size() - 1;
  const auto [rest, error] = std::from_chars(name.data() + open + 2, end, number);
  constexpr int most = 1'000'000;
  if (error != std::errc() || rest != end || number < 0 || number > most) return {name, 0};
  return {name.substr(0, open), number};
}

} // namespace

TOldCampaigns FindOldCampaigns(const TOldCampaignRules &rules) {
  TOldCampaigns old;
  const std::vector<TAge> campaigns = ClosedCampaigns(rules);
  size_t left = campaigns.size();
  for (const TAge &campaign : campaigns) {
    if (left <= static_cast<size_t>(std::max(rules.Kept, 0))) break;
    if (IsAmong(rules.Wanted, campaign.name)) continue;
    if (rules.Action == ArchiveAction::Leave &&
        FileExists(FindWhateverCase(ArchiveFor(rules.Archives, campaign.name, rules.Action)))) {
      old.Ignored.push_back(campaign.name);
      continue;
    }
    old.Names.push_back(campaign.name);
    --left;
  }
  return old;
}

ArchiveAction SafeAction(const TOldCampaignRules &rules, const std::string &name) {
  const std::string archive = FindWhateverCase(ArchiveFor(rules.Archives, name, ArchiveAction::Replace));
  if (rules.Action != ArchiveAction::Replace || !FileExists(archive)) return rules.Action;
  try {
    const std::string settings = FindWhateverCase(rules.Campaigns + name + "/" + CampaignFile::Preferences);
    if (IdOfArchive(archive) == ReadCampaignDateFromINI(settings)) return ArchiveAction::Replace;
  } catch (const ETovarelle &) {
    // Nobody knows what it is.
  }
  return ArchiveAction::Number;
}

std::string ArchiveFor(const std::string &archivesFolder, const std::string &name, ArchiveAction action) {
  constexpr const char *extension = ".tvz";
  std::string path = archivesFolder + name + extension;
  if (action != ArchiveAction::Number) return path;
  auto [base, number] = SplitNumber(name);
  while (FileExists(FindWhateverCase(path)))
    path = archivesFolder + base + " (" + std::to_string(++number) + ")" + extension;
  return path;
}
