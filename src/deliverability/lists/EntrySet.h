// Addresses or domains to be looked up: letter case, accents and blanks around them don't count. Several threads may
// ask one at a time when nobody adds to it.
#pragma once
#include "engine/hashing/HashTab.h"
#include <string_view>

class TEntrySet {
public:
  /// False when it is there already, and for an empty one.
  bool Add(std::string_view entry) { return keys_.Insert(Folded(entry), 0); }
  bool Has(std::string_view entry) const { return HasFolded(Folded(entry)); }
  int Count() const { return keys_.Count(); }
  void Reserve(int more) { keys_.SetCapacity(keys_.Count() + more); }

  /// The form in which entries are compared, for who asks several sets. Lives until the thread's next call.
  static std::string_view Folded(std::string_view entry);
  bool HasFolded(std::string_view folded) const { return !folded.empty() && keys_.Exists(folded); }

private:
  THashTab keys_{THashTab::ExactKeys};
};
