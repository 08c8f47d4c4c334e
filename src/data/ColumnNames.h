// Free captions for new columns, and the captions that people see for the columns of sending and tracking.
// A column is also a placeholder of the message, {caption}: so each caption stands for one column. Letter case
// doesn't tell captions apart.
#pragma once
#include "data/CustomDataList.h"
#include <string>
#include <unordered_map>
#include <unordered_set>

bool CanMakeColWithCaption(std::string_view caption, const TCustomDataList &table);
inline bool ExistColumnWithThisName(const TCustomDataList &table, std::string_view caption) {
  return !CanMakeColWithCaption(caption, table);
}

/// For many new columns at once: finding each of their captions in the table would take the third power of their number.
class TTakenCaptions {
public:
  TTakenCaptions() = default;
  explicit TTakenCaptions(const TCustomDataList &table);
  /// False when another column has it.
  bool Take(std::string_view caption);
  /// The first "<caption>_<n>" from `first` on that is free; it is taken then.
  std::string TakeNumbered(const std::string &caption, int first = 1);

private:
  std::unordered_set<std::string> taken_;
  std::unordered_map<std::string, int> next_; // numbers below are taken
};

/// The first "Champ_<n>" that is free.
std::string GetNewColCaption(const TCustomDataList &table);
/// The caption itself, or the first free "<caption>_<n>". Empty for an empty one.
std::string GetNextFreeColumnNameFrom(const TCustomDataList &table, std::string_view caption);

/// What a tracked link is among the links of its campaign.
struct TLinkRole {
  bool Unsubscribes = false;
  int Position = 0; // among the tracked links, from 1
};
using TLinkRoles = std::function<TLinkRole(std::string_view linkId)>;

/// The header that a grid or an exported file shows for a column.
std::string GetColCaption(const TCustomDataList &table, int field, const TLinkRoles &links);
/// "12" from "FirstDate[12]"; empty for other captions.
std::string_view LinkIdOfDateCaption(std::string_view caption);
