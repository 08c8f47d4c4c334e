#include "crm/CampaignHits.h"
#include "campaign/FirstSending.h"
#include "reports/CampaignResults.h"
#include "shared/Dates.h"
#include <algorithm>

void TCampaignHits::Load(const std::string &campaignFolder, const TUnsubscribeJudge &judge, const std::string &zone) {
  hits_.clear();
  zone_ = zone;
  TCampaignResults results;
  results.Load(campaignFolder, judge);
  for (std::string_view rest = results.Hits(); !rest.empty();)
    if (const auto hit = ReadStoredHit(TakeLine(rest))) hits_.push_back({hit->Recipient, hit->Minute, hit->Link});
}

std::span<const TCampaignHits::TPersonHit> TCampaignHits::Of(std::string_view key) const {
  const auto recipient = TRecipientKey::From(key);
  if (!recipient) return {};
  const auto [begin, end] = std::ranges::equal_range(hits_, *recipient, {}, &TPersonHit::Recipient);
  return {begin, end};
}

const std::string &TCampaignHits::Stamp(const TPersonHit &hit) {
  std::string &stamp = stamps_[hit.Minute];
  if (stamp.empty()) stamp = FormatDateTime("yyyymmddhhnn", ByClockOf(zone_, HitTime(hit.Minute)));
  return stamp;
}
