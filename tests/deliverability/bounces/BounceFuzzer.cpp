// A returned mail, or one that looks so.
#include "deliverability/bounces/BounceReader.h"
#include "support/FuzzedFiles.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string_view mail = BytesOf(data, size);
  ReadReturnedMail(mail);
  ReadReturnedMail(mail, [](std::string_view address) { return address.size() % 2 == 0; });
  return 0;
}
