// What people read for the values of bounces and complaints, on the screen and in exported files.
#pragma once
#include "data/ContentKind.h"
#include "deliverability/lists/BounceCauses.h"
#include <functional>
#include <span>
#include <string>
#include <string_view>

/// What people call a list that the program keeps in this file.
std::string NameOfList(std::string_view path);
/// The first ones, each on a line of its own.
std::string FirstOf(std::span<const std::string> lines);

class TListTexts {
public:
  /// Gives the name that people know a campaign by, for its id.
  using TCampaignName = std::function<std::string(std::string_view id)>;
  TListTexts(const TBounceCauses &causes, TCampaignName campaignName)
      : causes_(causes), campaignName_(std::move(campaignName)) {}

  /// Of a column by its kind. Empty for other kinds, and for a date that is none.
  std::string CalculateBounceField(ContentKind kind, std::string_view value) const;
  std::string CalculateAbusesField(ContentKind kind, std::string_view value) const;

private:
  const TBounceCauses &causes_;
  TCampaignName campaignName_;
};
