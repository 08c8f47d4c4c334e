// Where a followed link leads. Only addresses that a campaign has registered are ever followed: the fields in
// braces of such an address take the values that the sent address carries, in their order.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct TLinkTarget {
  std::string Url;
  /// False when a value, which anybody could have written, names the site: the person is shown where it leads.
  bool Registered = true;
};

/// `registered` with its fields filled; a missing value leaves its place empty.
TLinkTarget FillTarget(std::string_view registered, const std::vector<std::string> &fields);
/// The values by which `url` comes from `registered`; none when it doesn't.
std::optional<std::vector<std::string>> MatchTarget(std::string_view registered, std::string_view url);
