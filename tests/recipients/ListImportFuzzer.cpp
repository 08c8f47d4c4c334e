// A text file that somebody takes for a list of people: a list or an error.
#include "base/Errors.h"
#include "recipients/ListImport.h"
#include "support/FuzzedFiles.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  static TSilentAsk ask;
  try {
    TImportedList list = RecipientsFileImport(FileWith(BytesOf(data, size), "a.txt"), ask);
  } catch (const ETovarelle &) {
  }
  return 0;
}
