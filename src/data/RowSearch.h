// Finds the rows that a search asks for. Letter case and accents don't count, except in patterns.
#pragma once
#include "data/Folding.h"
#include "data/RowList.h"
#include "data/SearchOptions.h"
#include "data/TextPattern.h"
#include <optional>

class TRowSearch {
public:
  /// Throws ERegExpr for a faulty pattern.
  explicit TRowSearch(const TSearchOptions &options);
  bool Matches(const TRow &row) const;
  /// Of one field alone.
  bool Matches(std::string_view text) const;

private:
  bool MatchesAsWritten(std::string_view text) const;
  const TSearchOptions options_;
  std::string sought_;
  std::optional<TTextPattern> pattern_;
};
