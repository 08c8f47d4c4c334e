// A dictionary delivered with the program: a row table in the folder of dictionaries, read only.
#pragma once
#include "data/DataList.h"

class TDico : public TDataList {
public:
  /// Loads the rows of "Dico/<name>.dico", or of the file when the name is a whole path. A missing file leaves the
  /// dictionary empty. "\" in a name is read as "/".
  explicit TDico(const std::string &name);
  /// -1 for a column that the file lacks.
  int FindColumn(std::string_view name) const { return Fields().FindByCaption(name); }
};
