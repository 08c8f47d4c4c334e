// The file of a contact of Windows.
#include "exchange/sheets/Contacts.h"
#include "support/FuzzedFiles.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  ListOfContacts({VistaReadContactInfos(BytesOf(data, size))}, "a");
  return 0;
}
