// Variables such as "{$date}" that are the same for every recipient, for texts that stand beside the message, too.
#pragma once
#include "message/MergeFields.h"
#include <ctime>
#include <string>
#include <string_view>

/// At the moment that the clock shows. Empty for variables of recipients.
std::string CampaignVariable(SystemVariable variable, const TMessageSnapshot &campaign, const std::tm &clock);
/// The text with these and the campaign's own variables filled in. Other fields stay.
std::string FillVariables(std::string_view text, const TMessageSnapshot &campaign, const std::tm &clock);
