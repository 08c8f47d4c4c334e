// "Journal.Log" of a campaign, to which each send adds a line for what became of every message.
#pragma once
#include <string>
#include <string_view>

class TSendJournal {
public:
  /// `campaignFolder`: where it is now, if anywhere.
  void Write(const std::string &campaignFolder, std::string_view people, std::string_view subject,
             std::string_view result);

private:
  bool hasBegun_ = false;
};
