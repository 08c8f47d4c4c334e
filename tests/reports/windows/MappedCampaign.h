// A campaign whose results come from towns of France and Spain, for the map.
#pragma once
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "reports/Hits.h"
#include "reports/map/MapData.h"
#include "shared/Ciphers.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include <algorithm>
#include <cstdio>

// The list of recipients and the hits both take addresses from here. A hit finds its person only
// if the two are equal.
inline std::string AddressOfPerson(int number) { return "p" + std::to_string(number) + "@example.com"; }

// Number is the person's row in the list and part of the address. Place holds five fields between
// tabs, such as FR, B9, Lyon, 45.76, 4.84; an unknown place still needs its four tabs.
struct TPersonOnMap {
  int Number;
  std::string Place; // CC to Lon
};

/// Each person has opened the message there. The campaign is open afterwards.
inline void OpenMappedCampaign(TWorkspace &workspace, const std::string &folder, std::vector<TPersonOnMap> hits,
                               int people) {
  workspace.Campaigns.NewCampaign(folder);
  workspace.Campaign.Content.SetSource("<a href=\"http://a.example/\">A</a>");
  workspace.Campaign.ChangePreferences([](TCampaignPreferences &preferences) {
    preferences.Tracking.Id = "c1";
    preferences.Tracking.HelpAsked = true;
  });
  workspace.Campaigns.SaveCampaign();
  std::string list = "Email\tName\r\n";
  for (int i = 0; i < people; ++i) list += AddressOfPerson(i) + "\tPerson " + std::to_string(i) + "\r\n";
  WriteFile(folder + CampaignFile::Recipients, list);
  // The list was written to disk behind the open campaign, so the campaign has to be loaded again
  // to have these people.
  workspace.Campaigns.LoadCampaign(folder);
  workspace.Campaigns.SaveCampaign();
  std::string results = std::string(StoredHitsHeader) + "\r\n";
  // A person is known here by the MD5 of the address in lower case, and -1 stands for an opening.
  // Four fields and the five of the place make nine columns.
  for (const TPersonOnMap &hit : hits)
    results += "202412011205\t" + lowercaseStringToMd5(AddressOfPerson(hit.Number)) + "\t-1\t\t" + hit.Place + "\r\n";
  ForcePath(folder + "Tracking/");
  WriteFile(folder + CampaignFile::TrackingResults, results);
}

/// One in `every` town of the map, more people in the first ones.
inline std::vector<TPersonOnMap> PeopleEverywhere(size_t every) {
  std::vector<TPersonOnMap> hits;
  const auto map = TMapData::Shared();
  // A value of 0 for every would never advance, so it has to be at least 1.
  for (size_t i = 0; i < map->Towns.size(); i += every) {
    const TMapData::TTown &town = map->Towns[i];
    const auto &area = map->Areas[static_cast<size_t>(town.Area)];
    char position[40];
    std::snprintf(position, sizeof position, "%.3f\t%.3f", town.Place.Latitude(), town.Place.X);
    const std::string place =
        town.Country + "\t" + map->Regions[static_cast<size_t>(area.Region)].Name + "\t" + town.Name + "\t" + position;
    // With every at 150 the first town gets 1 + 6000 / 150 = 41 people, the next 1 + 6000 / 300 =
    // 21 and the third 14. Once i exceeds 5850 the division gives 0 and one person is left.
    for (size_t person = 0; person < 1 + 40 * every / (i + every); ++person)
      hits.push_back({static_cast<int>(hits.size()), place});
  }
  return hits;
}
