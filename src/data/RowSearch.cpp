/*
 * Folds the sought text once and then tests rows or single values against it. A row passes through
 * a cheap look at its whole line before its fields are split and tested one by one. Each value is
 * tested as written and, if it holds a coded address, in its readable form as well.
 */
#include "data/RowSearch.h"
#include "data/CustomDataList.h"
#include "shared/Emails.h"
#include <algorithm>

/// "eva@xn--mller-kva.example" is shown as "eva@müller.example", and found by both.
static bool HasReadableForm(std::string_view text) { return text.find("xn--") != std::string_view::npos; }

TRowSearch::TRowSearch(const TSearchOptions &options) : options_(options) {
  // Folded for a pattern too, because an empty `sought_` is how the test of a row knows that
  // nothing is sought.
  AppendFolded(sought_, options.Text);
  if (options.Match == SearchMatch::Pattern && !options.Text.empty()) pattern_.emplace(options.Text);
}

bool TRowSearch::Matches(const TRow &row) const {
  if (sought_.empty()) return false;
  if (options_.Scope == SearchScope::OneField) return Matches(row.GetField(options_.Field));
  thread_local TFolder fold;
  // Most rows lack the text altogether.
  if (!pattern_ && fold(row.TabLine()).find(sought_) == std::string_view::npos && !HasReadableForm(row.TabLine()))
    return false;
  // A hit in the whole line isn't enough: it may lie in a column that isn't searched, or in the
  // middle of a value that has to be equal.
  if (!options_.Fields.empty())
    return std::any_of(options_.Fields.begin(), options_.Fields.end(),
                       [&](int field) { return Matches(row.GetField(field)); });
  thread_local std::vector<std::string_view> fields;
  row.GetFields(fields);
  return std::any_of(fields.begin(), fields.end(), [this](std::string_view field) { return Matches(field); });
}

bool TRowSearch::Matches(std::string_view text) const {
  return MatchesAsWritten(text) || (HasReadableForm(text) && MatchesAsWritten(ReadableEmail(text)));
}

bool TRowSearch::MatchesAsWritten(std::string_view text) const {
  if (pattern_) return pattern_->Matches(text);
  thread_local TFolder fold;
  const std::string_view folded = fold(text);
  switch (options_.Match) {
  case SearchMatch::Equal: return folded == sought_;
  case SearchMatch::Begins: return folded.starts_with(sought_);
  case SearchMatch::Ends: return folded.ends_with(sought_);
  default: return folded.find(sought_) != std::string_view::npos;
  }
}
