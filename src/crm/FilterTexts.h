// A criterion as a sentence: "Last name begins with "M"".
#pragma once
#include "crm/CampaignViews.h"
#include "crm/Filters.h"
#include "crm/Groups.h"

/// A criterion without values, which takes no part, gives the name of its kind.
std::string TextOfFilter(const TFilterOption &filter, const TCrmGroups &groups, TCampaignViews &campaigns);
/// "Group...", "Campaign" ..., in the order of the kinds.
std::vector<std::string> GetListOfOptionFilter();
/// "January" for 1.
std::string MonthName(int64_t month);
