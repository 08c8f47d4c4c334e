/*
 * Fills the variables in a text. FillVariables replaces fields that begin with "$" by values
 * CampaignVariable works out from the campaign and the clock, and those with "*" by the campaign's
 * own variables. Other fields stay as they are.
 */
#include "message/CampaignVariables.h"
#include "base/Paths.h"
#include "message/MailDates.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_map>

std::string CampaignVariable(SystemVariable variable, const TMessageSnapshot &campaign, const std::tm &clock) {
  const auto twoDigits = [](int number) { return (number < 10 ? "0" : "") + std::to_string(number); };
  switch (variable) {
  case SystemVariable::Date: return MailDateTime(clock);
  case SystemVariable::Day: return twoDigits(clock.tm_mday);
  case SystemVariable::Month: return twoDigits(clock.tm_mon + 1);
  case SystemVariable::Year: return std::to_string(clock.tm_year + 1900);
  // tm_wday counts from Sunday as 0, so Sunday is DayName_1.
  case SystemVariable::DayName: return Capitale(Loc("DayName_" + std::to_string(clock.tm_wday + 1)));
  case SystemVariable::MonthName: return Capitale(Loc("MonthName_" + std::to_string(clock.tm_mon + 1)));
  case SystemVariable::CampaignName: return LastFolder(campaign.CampaignFolder);
  case SystemVariable::Time: {
    if (IsDayFirstLanguage()) return twoDigits(clock.tm_hour) + ":" + twoDigits(clock.tm_min);
    // Hours 0 and 12 both show as 12: 0:05 is "12:05 AM", 13:05 is "1:05 PM".
    const int hour = clock.tm_hour % 12 == 0 ? 12 : clock.tm_hour % 12;
    return std::to_string(hour) + ":" + twoDigits(clock.tm_min) + (clock.tm_hour < 12 ? " AM" : " PM");
  }
  case SystemVariable::RoutingId: return campaign.Mode == SendMode::Routing ? campaign.RoutingId : std::string();
  case SystemVariable::TimeHMS:
    return twoDigits(clock.tm_hour) + ":" + twoDigits(clock.tm_min) + ":" + twoDigits(clock.tm_sec);
  case SystemVariable::DateYMD:
    return std::to_string(clock.tm_year + 1900) + "-" + twoDigits(clock.tm_mon + 1) + "-" + twoDigits(clock.tm_mday);
  case SystemVariable::RecipientCount: return std::to_string(campaign.RecipientCount);
  default: return {};
  }
}

std::string FillVariables(std::string_view text, const TMessageSnapshot &campaign, const std::tm &clock) {
  std::unordered_map<std::string, std::string_view> variables;
  // Where names differ only in letter case, the first wins.
  for (const auto &[name, value] : campaign.GlobalVariables) variables.try_emplace(LowerText(name), value);
  std::string filled;
  for (const std::string_view field : FieldsOf(text)) { // fields are views of the text
    if (field.size() < 2 || (field[0] != '$' && field[0] != '*')) continue;
    // Where the field's opening mark stands in what is left of the text. For a field of 4
    // characters at place 5, this is 4: 4 characters are copied, and 4 + 4 + 2 = 10 dropped, the
    // marks included. Dropping moves the view alone, so the later fields still point into the same
    // characters.
    const size_t at = static_cast<size_t>(field.data() - text.data()) - 1;
    const std::string_view name = TrimView(field.substr(1));
    filled += text.substr(0, at);
    if (field[0] == '$') filled += CampaignVariable(SystemVariableNamed(name), campaign, clock);
    else if (const auto own = variables.find(LowerText(name)); own != variables.end()) filled += own->second;
    text.remove_prefix(at + field.size() + 2);
  }
  return filled.append(text);
}
