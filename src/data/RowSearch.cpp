#include "data/RowSearch.h"
#include "data/CustomDataList.h"
#include <algorithm>

TRowSearch::TRowSearch(const TSearchOptions &options) : options_(options) {
  AppendFolded(sought_, options.Text);
  if (options.Match == SearchMatch::Pattern && !options.Text.empty()) pattern_.emplace(options.Text);
}

bool TRowSearch::Matches(const TRow &row) const {
  if (sought_.empty()) return false;
  const bool isAll = options_.Scope == SearchScope::AllFields;
  const std::string_view text = isAll ? row.TabLine() : row.GetField(options_.Field);
  if (pattern_ && !isAll) return pattern_->Matches(text);
  thread_local std::vector<std::string_view> fields;
  if (pattern_) {
    row.GetFields(fields);
    return std::any_of(fields.begin(), fields.end(), [this](std::string_view field) { return pattern_->Matches(field); });
  }
  thread_local TFolder fold;
  std::string_view folded = fold(text); // tabs stay tabs
  if (!isAll || options_.Match == SearchMatch::Contains) return MatchesFolded(folded);
  for (size_t stop; (stop = folded.find('\t')) != std::string_view::npos; folded.remove_prefix(stop + 1))
    if (MatchesFolded(folded.substr(0, stop))) return true;
  return MatchesFolded(folded);
}

bool TRowSearch::MatchesFolded(std::string_view text) const {
  switch (options_.Match) {
    case SearchMatch::Equal: return text == sought_;
    case SearchMatch::Begins: return text.starts_with(sought_);
    case SearchMatch::Ends: return text.ends_with(sought_);
    default: return text.find(sought_) != std::string_view::npos;
  }
}

int FullSearch(const TRowList &rows, const TSearchOptions &options, int current) {
  const TRowSearch search(options);
  const auto isSought = [&](const TRow &row) { return (!options.ShownOnly || row.GetFlag(RowFlag::Shown)) && search.Matches(row); };
  if (options.Action == SearchAction::Select) {
    for (int i = options.Continue ? current + 1 : 0; i < rows.GetCount(); ++i)
      if (isSought(rows[i])) return i + 1;
    return 0;
  }
  TCustomDataList &table = rows.Table();
  table.BeginUpdate();
  if (options.ClearMarks) table.SetFlagOfAll(RowFlag::Marked, false);
  int found = 0;
  for (const TRow row : rows)
    if (isSought(row)) {
      row.SetFlag(RowFlag::Marked, true);
      ++found;
    }
  table.EndUpdate();
  return found;
}
