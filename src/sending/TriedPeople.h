// Whom earlier sessions of a campaign have tried in vain, in "Recipients/Tried.txt": an address a line, in small letters, with " -"
// behind it when the server refused it. The next session begins with those whom nobody has tried yet; then come those who were put
// off, and last who was refused: so people who can't be reached hold up nobody.
#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>

class TTriedPeople {
public:
  enum Turn { First, PutOff, Refused };
  using TTurns = std::unordered_map<std::string, Turn>; // of all but the first, by address in small letters
  static Turn TurnOf(const std::string &address, const TTurns &turns) {
    const auto found = turns.find(address);
    return found == turns.end() ? First : found->second;
  }
  explicit TTriedPeople(const std::string &campaignFolder);
  /// As they were at the start.
  std::shared_ptr<const TTurns> Before() const { return before_; }
  /// All who are left were tried: those who were put off begin anew, in the order of the list.
  void BeginRound();
  void Failed(std::string_view address, bool isRefused);
  void Reached(std::string_view address);
  /// What can't be written only changes an order.
  void Save() const;

private:
  const std::string path_;
  TTurns now_;
  std::shared_ptr<const TTurns> before_;
};
