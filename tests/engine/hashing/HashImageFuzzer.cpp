// Loads any bytes as the image of a hash file. What is accepted must work like a table made by hand.
#include "engine/hashing/HashFile.h"
#include <cstdlib>

namespace {

// Aborts by itself instead of using assert, so the checks also hold in builds with NDEBUG.
void Check(bool holds) {
  if (!holds) std::abort();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string_view image(reinterpret_cast<const char *>(data), size);
  THashFile table;
  if (!table.LoadFromBuf(image)) {
    // A refused image must not leave entries behind.
    Check(table.Count() == 0);
    return 0;
  }
  TBlock prefix;
  table.FindPrefix(image, prefix);
  int32_t entries = 0;
  for (int32_t index = table.First(); index >= 0; table.Next(index)) {
    ++entries;
    std::string key;
    table.getStr(index, key);
    table.FindKey(key);
    int steps = 0;
    // Entries of equal key can't outnumber the slots; a longer walk means that NextSame goes round
    // in circles.
    for (int32_t same = index; same >= 0; table.NextSame(same)) Check(++steps <= table.TableSize());
    // The copy reads the whole record, so a memory checker notices one that reaches past its
    // buffer.
    if (const char *record = table.GetRecord(index))
      Check(std::string(record, static_cast<size_t>(table.RecSize())).size() > 0);
  }
  Check(entries == table.Count());

  std::string saved;
  table.SaveToStream(saved);
  THashFile again;
  // What was accepted must also be accepted after saving, with the same count.
  Check(again.LoadFromBuf(saved));
  Check(again.Count() == table.Count());

  int32_t index;
  const bool added = table.NewKey("a new key", index);
  // NewKey may refuse, but a key it reports as added must be found.
  Check(table.Exists("a new key") || !added);
  table.Delete(index);
  table.Compress();
  Check(table.Count() <= table.Capacity());
  return 0;
}
