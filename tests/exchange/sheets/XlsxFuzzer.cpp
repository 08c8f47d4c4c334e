// The input is a whole file, or its rows, texts, styles and properties as XML, with a byte 1 between them.
#include "exchange/sheets/SheetFuzzer.h"
#include "exchange/sheets/Workbook.h"
#include "exchange/sheets/XlsxFile.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  std::string_view bytes = BytesOf(data, size);
  if (bytes.starts_with("PK")) {
    ReadAll<TXlsxFile>(FileWith(bytes, "a.xlsx"));
    return 0;
  }
  const std::string path = FileWith("", "b.xlsx"), rows(TakePart(bytes)), texts(TakePart(bytes)),
                    styles(TakePart(bytes));
  WriteWorkbook(path, {{"A", rows}}, texts, styles, std::string(bytes));
  ReadAll<TXlsxFile>(path);
  return 0;
}
