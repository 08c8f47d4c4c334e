#include "deliverability/lists/EntrySet.h"
#include "data/Folding.h"
#include "shared/Strings.h"

std::string_view TEntrySet::Folded(std::string_view entry) {
  thread_local TFolder fold;
  return fold(TrimView(entry));
}
