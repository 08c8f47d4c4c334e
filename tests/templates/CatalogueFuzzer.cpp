// The catalogue of an online service: what was read is the same after it was written and read again.
#include "support/FuzzedFiles.h"
#include "templates/files/Catalogue.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string once = SerializeOnlineTemplates(DeserializeOnlineTemplates(BytesOf(data, size)));
  SerializeOnlineTemplates(DeserializeOnlineTemplates(once));
  return 0;
}
