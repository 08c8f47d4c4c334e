#include "crm/FilterTexts.h"
#include "crm/GreetingCodes.h"
#include "shared/Dates.h"
#include "shared/Loc.h"

namespace {

/// The keys of a kind's texts, before their number.
std::string KeyOf(FilterKind kind) {
  constexpr const char *names[FilterKindCount] = {
      "qsCRMOptGroup",   "qsCRMOptCampaign", "qsCRMOptCampaignDate", "qsCRMOptOpen",      "qsCRMOptLink",
      "qsCRMOptCompany", "qsCRMOptCivility", "qsCRMOptName",         "qsCRMOptFirstname", "qsCRMOptAdress",
      "qsCRMOptCP",      "qsCRMOptCity",     "qsCRMOptCountry",      "qsCRMOptTel",       "qsCRMOptFax",
      "qsCRMOptMobile",  "qsCRMOptEmail",    "qsCRMOptNaissMonth",   "qsCRMOptNaissYear"};
  return names[static_cast<size_t>(kind)];
}

std::string TextOfHits(const TFilterOption &filter, const std::string &key, TCampaignViews &campaigns) {
  const auto info = campaigns.GetInfoCampaignByIDCa(filter.Number(1));
  const bool isEvery = filter.Kind == FilterKind::Opening && filter.Number(1) == TFilterOption::EveryCampaign;
  const std::string campaign = info ? info->Label() : isEvery ? Loc("qsCRMEveryCampaign") : "";
  const int least = static_cast<int>(filter.Number(2)), most = static_cast<int>(filter.Number(3));
  if (filter.Kind == FilterKind::Opening) {
    if (!filter.HasMost()) return LocFormat(key + "5", least, campaign);
    if (least != most) return LocFormat(key + "2", campaign, least, most);
    return most ? LocFormat(key + "3", least, campaign) : LocFormat(key + "4", campaign);
  }
  if (filter.Number(0) == TFilterOption::AnyLink) return LocFormat(key + "5", campaign);
  const std::string link = campaigns.LinkOf(filter.Number(1), filter.Number(0)).Text;
  if (!filter.HasMost()) return LocFormat(key + "6", least, link, campaign);
  if (least != most) return LocFormat(key + "2", least, most, link, campaign);
  return most ? LocFormat(key + "3", least, link, campaign) : LocFormat(key + "4", link, campaign);
}

std::string TextOfDate(const TFilterOption &filter, const std::string &key) {
  if (filter.Number(0) == 1) return Loc(key + "2");
  const std::string first = InterfaceDate(ReadStamp(filter.Values[1])),
                    last = InterfaceDate(ReadStamp(filter.Values[2]));
  return first == last ? LocFormat(key + "3", first) : LocFormat(key + "4", first, last);
}

} // namespace

std::vector<std::string> GetListOfOptionFilter() {
  std::vector<std::string> names;
  for (int kind = 0; kind < FilterKindCount; ++kind) names.push_back(Loc(KeyOf(static_cast<FilterKind>(kind)) + "1"));
  names[static_cast<size_t>(FilterKind::Group)] += "...";
  names[static_cast<size_t>(FilterKind::Greeting)] += "...";
  return names;
}

std::string MonthName(int64_t month) {
  return Loc("qsCRMOptNaissMonth" + std::to_string(month >= 1 && month <= 12 ? month + 1 : 13));
}

std::string TextOfFilter(const TFilterOption &filter, const TCrmGroups &groups, TCampaignViews &campaigns) {
  const std::string key = KeyOf(filter.Kind);
  constexpr size_t valueCounts[] = {1, 1, 3, 4, 4};
  const auto kind = static_cast<size_t>(filter.Kind);
  if (!filter.Active || (kind < std::size(valueCounts) && filter.Values.size() < valueCounts[kind]))
    return Loc(key + "1");
  if (filter.ComparesText()) return LocFormat(key + std::to_string(static_cast<int>(filter.Operator) + 2), filter.Text);
  switch (filter.Kind) {
  case FilterKind::Group:
    if (filter.Number(0) == TCRM::NoGroup) return LocFormat(key + "3", "");
    if (!groups.GetNodeByIDGr(filter.Number(0))) return Loc(key + "4");
    return LocFormat(key + "2", groups.GetGroupNameByIDGrInTree(filter.Number(0)));
  case FilterKind::Campaign: {
    if (filter.Number(0) == TFilterOption::AnyCampaign) return Loc(key + "3");
    const auto campaign = campaigns.GetInfoCampaignByIDCa(filter.Number(0));
    return LocFormat(key + "2", campaign ? campaign->Label() : "");
  }
  case FilterKind::CampaignDate: return TextOfDate(filter, key);
  case FilterKind::Greeting: {
    const Greeting greeting = GetTCiviliteWithCodeGreeting(filter.Values.empty() ? "" : filter.Values[0]);
    return greeting == Greeting::None ? Loc(key + "3") : LocFormat(key + "2", GetGreetingLabel(greeting));
  }
  case FilterKind::BirthMonth: return LocFormat(key + "14", MonthName(filter.Number(0)));
  case FilterKind::BirthYear: return LocFormat(key + "2", filter.Values.empty() ? "" : filter.Values[0]);
  default: return TextOfHits(filter, key, campaigns);
  }
}
