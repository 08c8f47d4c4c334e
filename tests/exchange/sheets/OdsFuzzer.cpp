// The input is a whole file, or its "content.xml" alone.
#include "exchange/sheets/OdsFile.h"
#include "exchange/sheets/SheetFuzzer.h"
#include "shared/Archive.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string_view bytes = BytesOf(data, size);
  if (bytes.starts_with("PK")) {
    ReadAll<TOdsFile>(FileWith(bytes, "a.ods"));
    return 0;
  }
  const std::string path = FileWith("", "b.ods");
  CompressStreams(path, {{.name = "content.xml", .content = std::string(bytes)}}, {}, nullptr);
  ReadAll<TOdsFile>(path);
  return 0;
}
