// Eight bytes are the number, the rest is the code of the format.
#include "exchange/sheets/CellFormat.h"
#include "support/FuzzedFiles.h"
#include <cstring>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  double value = 0;
  if (size < sizeof value) return 0;
  std::memcpy(&value, data, sizeof value);
  const TCellFormat format(BytesOf(data, size).substr(sizeof value));
  for (const double shown : {value, 0.0, 1234.5678, 45'678.4, -3.0}) format.Text(shown, size & 1);
  return 0;
}
