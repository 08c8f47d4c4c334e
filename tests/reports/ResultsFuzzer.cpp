// Delivered and stored results with a byte 1 between them are merged, and then read by those who show them.
#include "base/Errors.h"
#include "reports/CampaignResults.h"
#include "reports/ClickedCampaign.h"
#include "reports/HitIndex.h"
#include "reports/PlacedHits.h"
#include "reports/ResultsMerge.h"
#include "support/FuzzedFiles.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  static const TClickedCampaign campaign;
  const std::string results = campaign.campaign + "Tracking/Results.txt";
  std::string_view stored = BytesOf(data, size);
  WriteFile(campaign.campaign + "Tracking/Results.last", TakePart(stored));
  WriteFile(results, stored);
  try {
    MergeNewResults(campaign.campaign, {campaign.lists});
    TCampaignResults shown;
    shown.Load(campaign.campaign);
    shown.GetFirstDateofHit();
    TPlacedHits(TMapData::Shared()).AddResults(shown.Hits(), {});
    std::string_view rest = shown.Hits();
    for (int i = 0; i < 3 && !rest.empty(); ++i) {
      const auto hit = ReadStoredHit(TakeLine(rest));
      Expect(hit.has_value(), "a line of the results is no hit");
      shown.GetHistoryHitOnLink(hit->Key, hit->Link, {.Places = true});
      THitIndex(campaign.campaign).ForEach(hit->Recipient, [](const THit &) {});
    }
  } catch (const ETovarelle &) {
  }
  std::filesystem::remove_all(campaign.campaign + "Tracking/DNL");
  return 0;
}
