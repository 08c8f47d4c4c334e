// A search over the rows of a table, as the search bars of the grids ask for it.
#pragma once
#include <string>
#include <vector>

enum class SearchScope { AllFields = 0, OneField = 2 };
enum class SearchMatch { Equal = 0, Begins = 1, Ends = 2, Contains = 3, Pattern = 4 };
enum class SearchAction { Select = 0, Mark = 1, AddMark = 2 };

struct TSearchOptions {
  std::string Text;
  SearchScope Scope = SearchScope::AllFields;
  int Field = -1;               // for OneField
  std::vector<int> Fields = {}; // for AllFields: those that the person sees; none for every one
  SearchMatch Match = SearchMatch::Contains;
  bool ShownOnly = false;  // only rows that pass the filters
  bool Continue = false;   // start after the current row
  bool ClearMarks = false; // first
  SearchAction Action = SearchAction::Select;
};
