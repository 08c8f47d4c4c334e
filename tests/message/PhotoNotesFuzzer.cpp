// Any file, taken for a photo.
#include "message/PhotoNotes.h"
#include "support/FuzzedFiles.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string once = WithoutPhotoNotes(BytesOf(data, size));
  Expect(once.size() <= 2 * size + 64, "a photo grows");
  return 0;
}
