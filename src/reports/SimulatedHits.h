// Made-up hits for developers, to try pages and reports without a real campaign: as the online service would deliver
// them.
#pragma once
#include "data/DataList.h"
#include "reports/ResultsMerge.h"
#include "shared/Dates.h"
#include <cstdint>
#include <random>
#include <string>
#include <vector>

struct TSimulation {
  int Recipients = 0; // the first ones of the list
  int Days = 30;
  int MinHits = 0, MaxHits = 10; // a day, for each person and link
  std::vector<int32_t> Links = {};
  TDateTime Start = {}; // UTC
};

/// `places` is a table of city, region, country, latitude and longitude; without rows the hits have no place.
std::string GenerateTracking(const TDataList &recipients, const TDataList &places, const TSimulation &simulation,
                             std::mt19937 &random);

/// Puts the lines into the campaign's archive in the place of earlier made-up ones, and rebuilds its results.
TMergeCounters RebuildWithSimulated(const std::string &campaignFolder, const TMergePlaces &places,
                                    const std::string &lines, TProgress *progress = nullptr);
