// A store from a stranger gives its items or an error, and a project in it too. Whatever can be opened is the same after it was
// written again.
#include "base/Files.h"
#include "campaign/projects/OldProject.h"
#include "campaign/projects/QDB.h"
#include "support/TemporaryFolder.h"
#include <cstdint>
#include <cstdio>
#include <cstdlib>

namespace {

/// All items with their keys; none when the file can't be opened.
std::optional<std::map<std::string, std::string>> ItemsOf(const std::string &path, bool write) {
  std::map<std::string, std::string> items;
  TQDB store;
  store.ReadOnly = !write;
  try {
    store.SetFileName(path);
  } catch (const ETovarelle &) {
    return std::nullopt;
  }
  for (int i = 0; i < store.GetCount(); ++i) {
    store.SetItemIndex(i);
    std::string &item = items[store.CurrentKey()];
    try {
      item = store.Get();
    } catch (const ETovarelle &) {
      item = "damaged";
    }
  }
  store.CloseQDB();
  return items;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  static const TTemporaryFolder disk(MemoryDisk());
  const std::string path = disk / "a.mlg";
  std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char *>(data), static_cast<std::streamsize>(size));
  try {
    TOldProject::Read(path);
  } catch (const ETovarelle &) {
  }
  const auto items = ItemsOf(path, true);
  if (items && ItemsOf(path, false) != items) {
    std::fprintf(stderr, "a store changes when it is written again\n");
    std::abort();
  }
  return 0;
}
