/*
 * Makes up delivered hits and sends them through the rebuild of a campaign's results.
 * GenerateTracking only returns text; nothing on disk changes until RebuildWithSimulated stores it
 * in the archive and rebuilds. Every draw comes from the caller's generator, so the same seed and
 * input give the same lines.
 */
#include "reports/SimulatedHits.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "campaign/ReachedPeople.h"
#include <algorithm>

namespace {

std::string PlaceOf(const TDataList &places, std::mt19937 &random) {
  if (places.GetCount() == 0) return "";
  const TRow row = places.Get(std::uniform_int_distribution(0, places.GetCount() - 1)(random));
  std::string place;
  // The table has city, region, country, but a line wants country, region, city: hence 2, 1, 0.
  for (const int column : {2, 1, 0, 3, 4}) (place += '\t') += row.GetField(column);
  return place;
}

} // namespace

std::string GenerateTracking(const TDataList &recipients, const TDataList &places, const TSimulation &simulation,
                             std::mt19937 &random) {
  const int email = recipients.GetFieldByContent(ContentKind::Email);
  // The distribution needs a lower bound that isn't above the upper one, hence the max.
  std::uniform_int_distribution hits(simulation.MinHits, std::max(simulation.MinHits, simulation.MaxHits));
  std::uniform_int_distribution minutes(0, 24 * 60 - 1);
  std::string lines;
  for (int row = 0; row < std::min(simulation.Recipients, recipients.GetCount()); ++row) {
    const std::string key = KeyOfAddress(recipients.Get(row).GetField(email), recipients);
    // The count is drawn once for person and link and holds for each day: 4 over 30 days gives 120
    // lines.
    for (const int32_t link : simulation.Links)
      for (int day = 0, count = hits(random); day < simulation.Days; ++day)
        for (int hit = 0; hit < count; ++hit) {
          const TDateTime time = IncMinute(IncDay(simulation.Start, day), minutes(random));
          lines += FormatDateTime("yyyymmddhhnn", time) + "\t" + key + "\t" + std::to_string(link) +
                   PlaceOf(places, random) + "\r\n";
        }
  }
  return lines;
}

TMergeCounters RebuildWithSimulated(const std::string &campaignFolder, const TMergePlaces &places,
                                    const std::string &lines, TProgress *progress) {
  MakeFolderIn(campaignFolder, ResultsFile::Archive);
  WriteFile(campaignFolder + ResultsFile::Simulated, lines);
  return RebuildResults(campaignFolder, places, progress);
}
