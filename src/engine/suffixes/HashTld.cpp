/*
 * Serves the suffix table built into the program, loaded at the first call of Suffixes and then
 * kept.
 */
#include "engine/suffixes/HashTld.h"
#include "HashTldData.h"

namespace HashTld {

std::string_view GetData() { return {reinterpret_cast<const char *>(HashTldData), sizeof HashTldData}; }

const THashFile &Suffixes() {
  static const struct TTable : THashFile {
    TTable() { LoadFromConstBuf(HashTld::GetData()); }
  } suffixes;
  return suffixes;
}

} // namespace HashTld
