#include "sending/PlannedSend.h"
#include "shared/Settings.h"

namespace {
// In UTC: the next start may be in another time zone.
constexpr std::string_view Key = "\\PlannedSend", Campaign = "Campaign", Time = "Time";
} // namespace

void RememberPlannedSend(TSettings &settings, const TPlannedSend &planned) {
  settings.BeginUpdate();
  settings.Write(Key, Campaign, planned.CampaignFolder);
  settings.Write(Key, Time, EncodeDateISO8601(LocalToUTC(planned.Time), true));
  settings.EndUpdate();
}

void ForgetPlannedSend(TSettings &settings) {
  if (settings.Has(Key, Campaign)) settings.EraseKey(Key);
}

std::optional<TPlannedSend> FindPlannedSend(const TSettings &settings) {
  const TPlannedSend planned{settings.ReadString(Key, Campaign),
                             UTCToLocal(DecodeDateISO8601(settings.ReadString(Key, Time), true))};
  return planned.CampaignFolder.empty() || !planned.Time ? std::nullopt : std::optional(planned);
}
