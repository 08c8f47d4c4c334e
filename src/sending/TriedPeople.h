// Whom earlier sessions of a campaign have tried in vain, in "Recipients/Tried.txt": an address a line, in small letters, with " -"
// behind it when the server refused it. The next session begins with those whom nobody has tried yet, so that people who can't be
// reached hold up nobody. Once all were tried, those come first who were only put off.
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
  std::shared_ptr<const TAddresses> RefusedBefore() const { return refusedBefore_; }
  /// All who are left were tried. The next session begins with whom this one doesn't come to: several refused in a row end it.
  void BeginRound() { now_.clear(); }
  void Failed(std::string_view address, bool isRefused);
  void Reached(std::string_view address);
  /// What can't be written only changes an order.
  void Save() const;

private:
  void Note(const std::string &address, bool isRefused);
  std::string LineOf(const std::string &address) const;

  const std::string path_;
  std::shared_ptr<const TAddresses> before_, refusedBefore_;
  TAddresses now_, refused_;
};
