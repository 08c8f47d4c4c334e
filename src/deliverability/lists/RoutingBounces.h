// Only who surely isn't there any more stays a bounce for good. Whatever else the routing platform or the mail says, known or not,
// says nothing certain of the person, who is written to again after some time. "Options.Ini" of the application-data folder has
// the days for each cause:
//
//   [BouncesCauses]
//   rc_MailboxFull=1¤30      1: expires, after 30 days; 0: never
//
// Earlier versions let nothing expire of itself, and wrote "0¤1" for each cause that nobody had touched.
#pragma once
#include "data/CustomDataList.h"
#include "deliverability/lists/BounceCauses.h"
#include "shared/Dates.h"
#include "shared/Ini.h"
#include <climits>
#include <string>
#include <string_view>
#include <vector>

struct TRoutingCauseSetting {
  std::string Cause;
  bool Active = false;
  int Days = 1;
};
using TRoutingCauseSettings = std::vector<TRoutingCauseSetting>;

/// One setting for each cause; what the file doesn't say, or says wrongly, is the default.
TRoutingCauseSettings LoadRoutingBouncesConfig(const TIni &options, const TBounceCauses &causes);
void SaveRoutingBouncesConfig(TIni &options, const TRoutingCauseSettings &settings);

constexpr int NeverExpires = INT_MAX;
/// Days after which a bounce of the cause expires.
int DelayForRoutingCause(std::string_view cause, const TRoutingCauseSettings &settings);

/// Where the columns of a list of bounces stand, or of one of complaints, whose cause is the type. -1 for none.
struct TBounceColumns {
  explicit TBounceColumns(const TCustomDataList &list);
  bool IsComplete() const { return Source >= 0 && Cause >= 0; }
  int Email, Source, Cause, Date;
};
/// The routing platform reported it: it has a cause, or names a campaign. Others were found in mail, read from a file
/// or typed.
bool IsRoutingRow(const TRow &bounce, const TBounceColumns &columns);

/// Removes the bounces that have expired, and routing bounces without a date. One whose date can't be read stays.
/// True when there were any.
bool DeleteRoutingBounceExpired(TCustomDataList &bounces, const TBounceCauses &causes,
                                const TRoutingCauseSettings &settings, TDateTime now = TDateTime::Now());
