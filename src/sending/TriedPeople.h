// Whom earlier sessions of a campaign have tried in vain, in "Recipients/Tried.txt": an address a line, in small letters.
// The next session begins with those whom nobody has tried yet, so that people who can't be reached hold up nobody.
#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <unordered_set>

class TTriedPeople {
public:
  using TAddresses = std::unordered_set<std::string>;
  explicit TTriedPeople(const std::string &campaignFolder);
  /// As they were at the start.
  std::shared_ptr<const TAddresses> Before() const { return before_; }
  void Failed(std::string_view address);
  void Reached(std::string_view address);
  /// What can't be written only changes an order.
  void Save() const;

private:
  const std::string path_;
  std::shared_ptr<const TAddresses> before_;
  TAddresses now_;
};
