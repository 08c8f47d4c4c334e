// A home after three years: 400 campaigns, a million contacts with two million openings, one list of a million people,
// 300,000 bounces.
#pragma once
#include <string>

struct TYears {
  explicit TYears(const std::string &home);

  static constexpr int Campaigns = 400, People = 1'000'000, Bounces = 300'000;
  const std::string Home, CampaignsFolder, Blacklists, Contacts;
  /// "Campaign 1" to "Campaign 399", and the one with the million people.
  std::string Small(int number) const { return CampaignsFolder + "Campaign " + std::to_string(number) + "/"; }
  const std::string Large = CampaignsFolder + "Everybody/";
  /// Another million people, to be imported.
  const std::string List = Home + "list.txt";

  /// Makes them with the program's own functions; takes a minute.
  void Make() const;
};
