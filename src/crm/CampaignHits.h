// The openings and clicks of a campaign, person by person in any order, in 24 bytes each.
#pragma once
#include "reports/Hits.h"
#include "reports/ProgramClicks.h"
#include <map>
#include <span>
#include <string>
#include <vector>

class TCampaignHits {
public:
  struct TPersonHit {
    TRecipientKey Recipient;
    int32_t Minute = 0, Link = 0;
  };
  /// As the results page counts them. Throws EFileError. A campaign without results has no hits.
  void Load(const std::string &campaignFolder, const TUnsubscribeJudge &judge, const std::string &zone);
  const std::vector<TPersonHit> &All() const { return hits_; }
  /// `key` is that of the person's address.
  std::span<const TPersonHit> Of(std::string_view key) const;
  /// By the clock that the campaign was sent by, see TCRM. Many hits share a minute.
  const std::string &Stamp(const TPersonHit &hit);

private:
  std::vector<TPersonHit> hits_;
  std::string zone_;
  std::map<int32_t, std::string> stamps_;
};
