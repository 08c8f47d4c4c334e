// "Journal.Log" of a campaign, to which each send adds a line for what became of every message.
#pragma once
#include <string>
#include <string_view>
#include <utility>

class TSendJournal {
public:
  explicit TSendJournal(std::string campaignFolder) : folder_(std::move(campaignFolder)) {}
  void Write(std::string_view people, std::string_view subject, std::string_view result);

private:
  const std::string folder_;
  bool hasBegun_ = false;
};
