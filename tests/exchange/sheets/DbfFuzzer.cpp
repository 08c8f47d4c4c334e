// The first two bytes tell how long the file with the notes is that follows, and of which kind; then comes the table.
#include "exchange/sheets/DbfFile.h"
#include "exchange/sheets/SheetFuzzer.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  if (size < 2) return 0;
  std::string_view bytes = BytesOf(data, size);
  const size_t length = std::min<size_t>((data[0] & 0x7F) * 256u + data[1], size - 2);
  bytes.remove_prefix(2);
  FileWith(data[0] & 0x80 ? bytes.substr(0, length) : "", "a.fpt");
  FileWith(data[0] & 0x80 ? "" : bytes.substr(0, length), "b.dbt");
  ReadAll<TDbfFile>(FileWith(bytes.substr(length), data[0] & 0x80 ? "a.dbf" : "b.dbf"));
  return 0;
}
