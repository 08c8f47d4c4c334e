// The criteria as one SQL query for the ids of contacts. Values are bound, never part of its text.
#pragma once
#include "crm/Filters.h"
#include <variant>

class TFilterQuery {
public:
  /// Only the active ones count. Throws ETovarelle for a criterion that has no meaning.
  explicit TFilterQuery(const std::vector<TFilterOption> &filters);
  std::vector<int64_t> Run(TDatabase &database) const;

private:
  using TValue = std::variant<int64_t, std::string>;
  std::string Of(const TFilterOption &filter);
  std::string OfGroup(int64_t group);
  std::string OfCampaign(const TFilterOption &filter);
  std::string OfDate(const TFilterOption &filter);
  std::string OfHits(const TFilterOption &filter);
  std::string OfText(const TFilterOption &filter);
  std::string Bind(TValue value); // gives its place, "?3"
  std::string sql_;
  std::vector<TValue> values_;
};
