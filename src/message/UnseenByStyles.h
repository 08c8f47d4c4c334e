// Elements that a page doesn't show: "display:none" in their own style, or in the page's for their class, id or name. Rules for
// some screens only don't count, nor do those that look at the elements around.
#pragma once
#include <map>
#include <string>
#include <string_view>
#include <tuple>

/// A few pixels at most, as an attribute or a style says it.
bool IsTinySize(std::string_view size);
/// Its own style lets nobody see what is in an element, or a picture.
bool IsUnseen(std::string_view style, bool isPicture);

class TUnseenByStyles {
public:
  /// What stands between "<style>" and "</style>".
  void Read(std::string_view styles);
  bool Hide(std::string_view name, std::string_view tag) const;

private:
  struct TRule {
    std::tuple<bool, int, size_t> Rank; // important, kind of selector, place
    bool Hides;
  };
  void AddRule(std::string_view selectors, std::string_view looks);

  std::map<std::string, TRule, std::less<>> rules_; // "p", ".hint", "p.hint", "#hint"
  size_t count_ = 0;
};
