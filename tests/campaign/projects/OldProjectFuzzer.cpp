// The first byte is the project's version; then come its texts and settings with a byte 1 between them, and at last the
// compressed bytes of its picture.
#include "MadeStore.h"
#include "base/Errors.h"
#include "campaign/projects/OldProject.h"
#include "support/FuzzedFiles.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  if (!size) return 0;
  const size_t version = data[0] % 8;
  const bool isOld = version < 2;
  std::string_view bytes = BytesOf(data + 1, size - 1);
  std::string items, index;
  uint32_t count = 0;
  const auto add = [&](const std::string &key, std::string_view item, bool isAdmin, bool isCompressed) {
    index += key + '\0' + Number(items.size()) + Number(item.size()) +
             Number((isAdmin ? 1u : 0u) | (isCompressed ? 2u : 0u));
    items += item;
    ++count;
  };
  add("Version", Number(version), true, false);
  for (const char *key : {"Html", "Objects", "Embed", "Header", "Charset", "Files", "Dest", "Url", "Text", "GlobalVars",
                          "SenderAlias", "SenderEmail", "Subject", "External", "SetupFlags", "HeaderUseCC"})
    add((isOld ? "*" : "") + std::string(key), TakePart(bytes), !isOld, false);
  add("History", TakePart(bytes), false, false);
  add("C:\\a.jpg", bytes, false, true);
  index = Number(count) + index;
  const std::string file =
      std::string("QDB\0", 4) + Number(items.size()) + items + std::string("QIX\0", 4) + Number(index.size()) + index;
  try {
    TOldProject::Read(FileWith(file, "a.mlg"));
  } catch (const ETovarelle &) {
  }
  return 0;
}
